import type { CompositionText } from '../../compositionJob'
import type { Size } from '../timeline'
import { wrapText } from './wrapText'

export interface Box extends Size {
  x: number
  y: number
}

/** In pixels of the job's picture, before the text is turned. */
export interface TextLayout {
  /** The lines with their padding. */
  block: Box
  /** `x` is a line's left end, `y` its middle. */
  lines: { text: string; x: number; y: number; width: number }[]
  /** What the text is turned about. */
  pivot: { x: number; y: number }
}

/** The share of the free room that lies before the text. */
const LEAD: Record<string, number> = { left: 0, top: 0, right: 1, bottom: 1 }

/** Wraps a text to its frame, anchors it there and moves it inside the picture. */
export function layOutText(
  item: CompositionText,
  picture: Size,
  measure: (line: string) => number,
): TextLayout {
  const { frame, fontSize, paddingX, paddingY } = item
  const [left, top] = [frame.x * picture.width, frame.y * picture.height]
  const [frameWidth, frameHeight] = [frame.width * picture.width, frame.height * picture.height]
  const room = Math.max(fontSize, frameWidth - 2 * paddingX)
  const lines = wrapText(item.text, (line) => measure(line) <= room).map((text) => ({
    text,
    width: measure(text),
  }))

  const step = fontSize * item.lineHeight
  const widest = Math.max(...lines.map((line) => line.width))
  const [width, height] = [widest + 2 * paddingX, lines.length * step + 2 * paddingY]
  const lead = LEAD[item.alignment] ?? 0.5
  const x = inside(left + (frameWidth - width) * lead, width, picture.width)
  const y = inside(top + (frameHeight - height) * (LEAD[item.verticalAlign] ?? 0.5), height, picture.height)
  return {
    block: { x, y, width, height },
    lines: lines.map((line, index) => ({
      ...line,
      x: x + paddingX + (widest - line.width) * lead,
      y: y + paddingY + (index + 0.5) * step,
    })),
    pivot: { x: left + frameWidth / 2, y: top + frameHeight / 2 },
  }
}

function inside(start: number, length: number, room: number) {
  return length > room ? (room - length) / 2 : Math.min(Math.max(0, start), room - length)
}
