import type { CompositionText } from '../../compositionJob'
import type { Size } from '../timeline'
import { layOutText, type Box, type TextLayout } from './layOutText'
import { runsRightToLeft } from './wrapText'

/** A text as a small picture, and its place on the surface that it was painted for. All four numbers are even. */
export interface PaintedText extends Box {
  context: OffscreenCanvasRenderingContext2D
}

type Context = OffscreenCanvasRenderingContext2D

/** In shares of the font size. */
const UNDERLINE = { drop: 0.12, thickness: 0.06 }
/** How far tall marks and slanted letters may reach out of their line, in shares of the font size. */
const OVERHANG = 0.8

const isVisible = (color: string) => !color.endsWith('00')
// Kept in memory: it is painted once, and an export reads it back.
const newContext = ({ width, height }: Size) =>
  new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!

/** Paints a text of a job's picture for a surface of any size. Its lines break alike at every size. */
export function paintText(
  item: CompositionText,
  families: string,
  picture: Size,
  surface: Size,
): PaintedText {
  const ruler = newContext({ width: 1, height: 1 })
  useFont(ruler, item, families)
  const layout = layOutText(item, picture, (line) => ruler.measureText(line).width)
  const scale = surface.width / picture.width
  const { x, y } = layout.pivot
  const toSurface = new DOMMatrix()
    .scale(scale, surface.height / picture.height)
    .translate(x, y)
    .rotate(item.rotation)
    .translate(-x, -y)
  const box = reach(item, layout.block, toSurface, surface)
  const toBox = new DOMMatrix().translate(-box.x, -box.y).multiply(toSurface)

  const context = newContext(box)
  if (isVisible(item.backgroundColor)) paintBackground(context, item, layout.block, toBox)
  // Outline and fill cast one shadow together, and only for that do they need a canvas of their own.
  const letters = isVisible(item.shadowColor) ? newContext(box) : context
  letters.setTransform(toBox)
  useFont(letters, item, families)
  paintLetters(letters, item, layout)
  if (letters !== context) {
    // A canvas neither scales nor turns its shadows.
    const offset = toBox.transformPoint({ x: item.shadowX, y: item.shadowY, w: 0 })
    context.shadowColor = item.shadowColor
    context.shadowBlur = item.shadowBlur * scale
    context.shadowOffsetX = offset.x
    context.shadowOffsetY = offset.y
    context.drawImage(letters.canvas, 0, 0)
  }
  return { ...box, context }
}

function useFont(
  context: Context,
  { italic, fontWeight, fontSize, text }: CompositionText,
  families: string,
) {
  context.font = `${italic ? 'italic' : 'normal'} ${fontWeight === 'bold' ? 700 : 400} ${fontSize}px ${families}`
  context.textRendering = 'geometricPrecision'
  context.direction = runsRightToLeft(text) ? 'rtl' : 'ltr'
  context.textAlign = 'left'
}

/** The part of the surface that the text can touch. */
function reach(item: CompositionText, block: Box, toSurface: DOMMatrix, surface: Size): Box {
  const shadow = 2 * item.shadowBlur + Math.hypot(item.shadowX, item.shadowY)
  const rim = item.fontSize * OVERHANG + item.strokeWidth / 2 + shadow
  const [aside, above] = [Math.max(1, rim - item.paddingX), Math.max(1, rim - item.paddingY)]
  const corners = [block.x - aside, block.x + block.width + aside].flatMap((x) =>
    [block.y - above, block.y + block.height + above].map((y) => toSurface.transformPoint({ x, y })),
  )
  const span = (axis: 'x' | 'y', room: number) => {
    const values = corners.map((corner) => corner[axis])
    const start = 2 * Math.floor(Math.max(0, Math.min(room - 2, ...values)) / 2)
    return [start, 2 * Math.ceil(Math.min(room, Math.max(start + 2, ...values)) / 2) - start] as const
  }
  const [x, width] = span('x', surface.width)
  const [y, height] = span('y', surface.height)
  return { x, y, width, height }
}

function paintBackground(context: Context, item: CompositionText, block: Box, toBox: DOMMatrix) {
  context.setTransform(toBox)
  context.fillStyle = item.backgroundColor
  context.roundRect(block.x, block.y, block.width, block.height, Math.max(0, item.backgroundRadius))
  context.fill()
  context.resetTransform()
}

function paintLetters(context: Context, item: CompositionText, { lines }: TextLayout) {
  const { fontBoundingBoxAscent, fontBoundingBoxDescent } = context.measureText('')
  const toBaseline = (fontBoundingBoxAscent - fontBoundingBoxDescent) / 2
  const underlines = new Path2D()
  for (const { x, y, width } of item.underline ? lines : []) {
    const top = y + toBaseline + item.fontSize * UNDERLINE.drop
    if (width) underlines.rect(x, top, width, item.fontSize * UNDERLINE.thickness)
  }
  // Every outline comes first, so that none cuts into the line above.
  if (item.strokeWidth > 0) {
    context.strokeStyle = item.strokeColor
    context.lineWidth = item.strokeWidth
    context.lineJoin = 'round'
    for (const { text, x, y } of lines) context.strokeText(text, x, y + toBaseline)
    context.stroke(underlines)
  }
  context.fillStyle = item.color
  for (const { text, x, y } of lines) context.fillText(text, x, y + toBaseline)
  // oxlint-disable-next-line unicorn/no-array-fill-with-reference-type -- this fills a path, not a list
  context.fill(underlines)
}
