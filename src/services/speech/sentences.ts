/** The emotions of speech, in the order in which they are offered. */
export const TONE_EMOTIONS = ['neutral', 'happy', 'angry', 'sad', 'surprised', 'fearful', 'calm'] as const
export type ToneEmotion = (typeof TONE_EMOTIONS)[number]

/** From `offset` on, in UTF-16 units, the text is spoken with the emotion. */
export interface ToneMarker {
  id: string
  offset: number
  emotion: ToneEmotion
}

/** A stretch of text spoken with one emotion; neutral when it names none. */
export interface ToneSpan {
  text: string
  emotion?: ToneEmotion
}

const SENTENCE_BREAK_MARKS = '。！？!?…；;，,：:'
const CLOSING_MARKS = '」』"\'”’）)】]》〉'
const isSpace = (char: string) => /\s/.test(char)

/** The position after every character from `index` on that passes the test. */
function skip(text: string, index: number, passes: (char: string) => boolean) {
  while (index < text.length && passes(text[index]!)) index++
  return index
}

const afterClosingMarks = (text: string, index: number) =>
  skip(text, index, (char) => CLOSING_MARKS.includes(char))

/** Whether the full stop at `index` ends a clause, and isn't part of a number or a word. */
export function fullStopEndsClause(text: string, index: number) {
  const next = text[afterClosingMarks(text, index + 1)]
  return next === undefined || isSpace(next)
}

/** Whether the mark at `index` is part of a number, such as 10:30 or 1,000. */
const insideNumber = (text: string, index: number) => /^\d[:：,]\d/.test(text.slice(index - 1))

/** The clauses of a text, each with its closing marks and the white space behind it. */
export function splitSentences(text: string) {
  const clauses: string[] = []
  let start = 0
  let index = 0
  while (index < text.length) {
    const char = text[index]!
    const mark = SENTENCE_BREAK_MARKS.includes(char) && !insideNumber(text, index)
    if (mark || (char === '.' && fullStopEndsClause(text, index))) {
      index = skip(text, afterClosingMarks(text, index + 1), isSpace)
      clauses.push(text.slice(start, index))
      start = index
    } else {
      index++
    }
  }
  if (start < text.length) clauses.push(text.slice(start))
  return clauses
}

/** Where each clause starts; 0 also for an empty text. */
export function sentenceStarts(text: string) {
  const starts = [0]
  let end = 0
  for (const clause of splitSentences(text)) {
    end += clause.length
    if (end < text.length) starts.push(end)
  }
  return starts
}

/** The last clause start at or before the offset. */
export function snapToSentence(text: string, offset: number) {
  return sentenceStarts(text).findLast((start) => start <= offset) ?? 0
}

let toneIds = 0

export function nextToneId() {
  return `tone-${++toneIds}`
}

/** The text cut at its markers; nothing when none lies inside it. */
export function toneSpans(text: string, base: ToneEmotion, markers: ToneMarker[]): ToneSpan[] | undefined {
  const inside = markers
    .filter(({ offset }) => offset > 0 && offset < text.length)
    .toSorted((a, b) => a.offset - b.offset)
  if (!inside.length) return undefined
  return [{ offset: 0, emotion: base }, ...inside]
    .map(({ offset, emotion }, index) => ({ text: text.slice(offset, inside[index]?.offset), emotion }))
    .filter((span) => span.text)
}

/** The spans for a voice that can change its emotion within a text. */
export function toneSpansIfSupported(
  supported: unknown,
  text: string,
  base: ToneEmotion,
  markers: ToneMarker[],
) {
  return supported === true ? toneSpans(text, base, markers) : undefined
}

/** How often the emotion is set: neighbours of one emotion count once, blank spans not at all. */
export function toneRunCount(spans: ToneSpan[]) {
  const emotions = spans.filter((span) => span.text.trim()).map((span) => span.emotion ?? 'neutral')
  return emotions.filter((emotion, index) => emotion !== emotions[index - 1]).length
}

/** The markers inside the text in order, one a place; of two at one place the later counts. */
export function normalizeToneMarkers(text: string, markers: ToneMarker[]) {
  const inside = markers.filter(({ offset }) => offset > 0 && offset < text.length)
  const byOffset = new Map(inside.map((marker) => [marker.offset, marker]))
  return [...byOffset.values()].toSorted((a, b) => a.offset - b.offset)
}
