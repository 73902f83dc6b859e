import {
  isSpan,
  resolveOriginalDisplayCues,
  resolveTargetDisplayCues,
  shownOriginalCues,
} from './displayCues'
import type { DisplayCue, SubtitleRow, TextSide, TimeRange } from './project'

/** One row as the writer takes it. A text may come in pieces. */
export interface SrtItem {
  originalText?: { text?: string | string[] }
  targetText?: { text?: string | string[] }
  timeRange?: TimeRange
  originalDisplayCues?: DisplayCue[] | null
  targetDisplayCues?: DisplayCue[] | null
  /** The text that `targetDisplayCues` were made for. */
  targetDisplayText?: string
}

export function srtItemOf(row: SubtitleRow, index: number, rows: SubtitleRow[]): SrtItem {
  return {
    originalText: { text: row.originalText },
    targetText: { text: row.targetText },
    timeRange: [row.bg, row.eg],
    originalDisplayCues: shownOriginalCues(row, index, rows),
    targetDisplayCues: row.targetDisplayCues,
    targetDisplayText: row.targetText,
  }
}

/** One side's subtitles as a SubRip document, in the pieces that the video shows; empty when there are none. */
export function generateSrt(items: SrtItem[], side: TextSide) {
  const entries = items.flatMap((item) => entriesOf(item, side))
  if (side === 'original') entries.sort((first, second) => first.bg - second.bg)
  return entries
    .map(({ bg, eg, lines }) => ({ bg, eg, text: withoutBlankLines(lines) }))
    .filter(({ bg, eg, text }) => text && isSpan(bg, eg))
    .map(({ bg, eg, text }, index) => `${index + 1}\n${srtTime(bg)} --> ${srtTime(eg)}\n${text}\n`)
    .join('\n')
}

function entriesOf(item: SrtItem, side: TextSide): DisplayCue[] {
  const text = [item[`${side}Text`]?.text ?? ''].flat().join('').trim()
  const [bg, eg] = item.timeRange ?? [0, 0]
  const cues =
    side === 'target'
      ? resolveTargetDisplayCues(item.targetDisplayCues, text, bg, eg, item.targetDisplayText)
      : resolveOriginalDisplayCues(item.originalDisplayCues, text)
  return cues ?? [{ bg, eg, lines: [text] }]
}

/** A blank line would end the entry for every reader of the file. */
function withoutBlankLines(lines: string[]) {
  return lines
    .flatMap((line) => line.split(/\r\n?|\n/))
    .filter((line) => line.trim())
    .join('\n')
}

function srtTime(timeMs: number) {
  const ms = Math.max(0, Math.round(timeMs))
  const clock = [ms / 3_600_000, (ms / 60_000) % 60, (ms / 1000) % 60].map((part) =>
    padded(Math.floor(part), 2),
  )
  return `${clock.join(':')},${padded(ms % 1000, 3)}`
}

const padded = (value: number, digits: number) => String(value).padStart(digits, '0')
