import {
  nextToneId,
  normalizeToneMarkers,
  TONE_EMOTIONS,
  type ToneEmotion,
  type ToneMarker,
  type ToneSpan,
} from './sentences'

/** How often the emotion may be set within one script. */
export const TONE_RUN_LIMIT = 12

/** A stored emotion that this app doesn't know is neutral. */
export const knownEmotion = (value: unknown) =>
  TONE_EMOTIONS.find((emotion) => emotion === value) ?? 'neutral'

/** The message key of an emotion's name. */
export const emotionKey = (emotion: ToneEmotion) =>
  `textToSpeechPage.panelEmotion${emotion[0]!.toUpperCase()}${emotion.slice(1)}`

/** A marker at the start of every span but the first. */
export function markersAtSpans(spans: ToneSpan[]): ToneMarker[] {
  let end = 0
  return spans.flatMap(({ text, emotion }) => {
    const offset = end
    end += text.length
    return offset ? [{ id: nextToneId(), offset, emotion: knownEmotion(emotion) }] : []
  })
}

/** The first emotion of stored spans and a marker wherever it changes; nothing without spans. */
export function toneMarkersFromSpans(spans: ToneSpan[]) {
  if (!spans.length) return undefined
  const base = knownEmotion(spans[0]!.emotion)
  const changes = ({ emotion }: ToneMarker, index: number, all: ToneMarker[]) =>
    emotion !== (all[index - 1]?.emotion ?? base)
  return { base, markers: markersAtSpans(spans).filter(changes) }
}

/** The markers after an edit: those behind it move with their text, those inside it go. */
export function markersAfterEdit(before: string, after: string, markers: ToneMarker[]) {
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start]) start++
  let suffix = 0
  while (suffix < shorter - start && before.at(-1 - suffix) === after.at(-1 - suffix)) suffix++
  const end = before.length - suffix
  const growth = after.length - before.length
  const kept = markers
    .filter(({ offset }) => offset <= start || offset >= end)
    .map((marker) => (marker.offset > start ? { ...marker, offset: marker.offset + growth } : marker))
  return normalizeToneMarkers(after, kept)
}
