import { clampValue } from '@/session/clampValue'
import type { DisplayCue, SubtitleRow } from './project'

/** A piece shorter than this would only flicker. */
const SHORTEST_CUE_MS = 10

const withoutSpaces = (text: string) => text.replace(/\s/g, '')
const linesOf = (cues: DisplayCue[]) => cues.flatMap((cue) => cue.lines ?? [])
const spell = (lines: string[], text: string) => withoutSpaces(lines.join('')) === withoutSpaces(text)

/** The pieces stretched in proportion, so that they fill the window. */
export function alignDisplayCuesToWindow(cues: DisplayCue[], startMs: number, endMs: number): DisplayCue[] {
  const start = Math.max(0, startMs)
  const end = Math.max(start, endMs)
  const first = cues[0]
  const last = cues.at(-1)
  if (!first || !last || (first.bg === start && last.eg === end)) return cues
  const span = Math.max(last.eg - first.bg, 1)
  let eg = start
  return cues.map((cue) => {
    const bg = eg
    eg =
      cue === last
        ? end
        : clampValue(start + Math.round(((end - start) * (cue.eg - first.bg)) / span), bg, end)
    return { ...cue, bg, eg }
  })
}

/** The pieces of the original subtitle, while they still spell its text. An empty list hides it. */
export function resolveOriginalDisplayCues(cues: SubtitleRow['originalDisplayCues'], text: string) {
  return cues && (cues.length === 0 || spell(linesOf(cues), text)) ? cues : undefined
}

/**
 * The pieces in which a row's original is shown; without any, it is shown whole in the row's time. The pieces of a row that
 * was split or merged follow its time, and the first half of a split row shows them for both.
 */
export function shownOriginalCues(row: SubtitleRow, index: number, rows: SubtitleRow[]) {
  const { bg, originalText } = row
  if (!originalText) return []
  const cues = resolveOriginalDisplayCues(row.originalDisplayCues, originalText)
  if (!row.structureEdited || isSecondHalf(rows, index)) return cues
  const eg = shownUntil(rows, index)
  const aligned = alignDisplayCuesToWindow(cues ?? [], bg, eg)
  const sound = aligned.every(
    (cue, at) => cue.eg - cue.bg >= SHORTEST_CUE_MS && cue.bg >= (aligned[at - 1]?.eg ?? bg),
  )
  return aligned.length > 0 && sound ? aligned : [{ bg, eg, lines: [originalText] }]
}

/** It shows the same original as the row before it, and follows that row without a pause. */
function isSecondHalf(rows: SubtitleRow[], index: number) {
  const [first, second] = [rows[index - 1], rows[index]]
  if (!first?.structureEdited || !second?.structureEdited || second.originalDisplayCues?.length !== 0)
    return false
  const follows = first.bg <= second.bg && second.bg <= first.eg
  return follows && second.originalText !== '' && first.originalText.includes(second.originalText)
}

function shownUntil(rows: SubtitleRow[], index: number): number {
  const { eg } = rows[index]!
  return isSecondHalf(rows, index + 1) ? Math.max(eg, shownUntil(rows, index + 1)) : eg
}

/** The pieces of the translation within the row's times, while they are sound and still spell its text. */
export function resolveTargetDisplayCues(
  cues: SubtitleRow['targetDisplayCues'],
  text: string,
  bg: number,
  eg: number,
  expectedText: string | undefined,
): DisplayCue[] | undefined {
  if (expectedText !== text || !cues?.length || !isSpan(bg, eg) || !spell(linesOf(cues), text))
    return undefined
  const sound = cues.every(
    (cue, index) =>
      isSpan(cue.bg, cue.eg) && cue.lines?.length > 0 && cue.bg === (cues[index - 1]?.eg ?? cue.bg),
  )
  if (!sound) return undefined
  const aligned = alignDisplayCuesToWindow(cues, bg, eg)
  return aligned.some((cue) => cue.eg - cue.bg < SHORTEST_CUE_MS)
    ? [{ bg, eg, lines: linesOf(cues) }]
    : aligned
}

/** The row's line breaks, while they still spell the text. */
export function readSubtitleDisplayLines(row: SubtitleRow, text = row.targetText ?? '') {
  return [row.displayLines ?? [], linesOf(row.displayCues ?? [])]
    .find(
      (lines) => lines.length > 0 && lines.every((line) => typeof line === 'string') && spell(lines, text),
    )
    ?.slice()
}

export const isSpan = (start: number, end: number) =>
  Number.isFinite(start) && Number.isFinite(end) && end > start
