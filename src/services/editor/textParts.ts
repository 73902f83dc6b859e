import { clampValue } from '@/session/clampValue'
import type { TextPart } from './project'

const CLOSING_MARKS = new Set('.!?,;:…’”)]。！？、，؛؟')
const OPENING_MARKS = new Set('“‘"\'([')
const WORD_CHARACTER = /[\p{L}\p{N}]/u
const WRITTEN_WITHOUT_SPACES = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u

/** Two pieces of a subtitle as one: with a space where words would otherwise run together. */
export function joinSubtitleText(left: string, right: string) {
  const before = Array.from(left).findLast((character) => !CLOSING_MARKS.has(character)) ?? ''
  const after = Array.from(right).find((character) => !OPENING_MARKS.has(character)) ?? ''
  const both = (kind: RegExp) => kind.test(before) && kind.test(after)
  return both(WORD_CHARACTER) && !both(WRITTEN_WITHOUT_SPACES) ? `${left} ${right}` : left + right
}

/** The text that the parts show, and where in it each part begins. */
function layOut(parts: TextPart[]) {
  let text = ''
  let previous: TextPart | undefined
  const offsets = parts.map((part) => {
    if (!part.text) return text.length
    const continues = previous?.id === part.id && previous.end === part.start
    text = continues ? text + part.text : joinSubtitleText(text, part.text)
    previous = part
    return text.length - part.text.length
  })
  return { text, offsets }
}

export const partsText = (parts: TextPart[]) => layOut(parts).text

/** The parts left and right of an offset into their text. */
export function splitTextParts(parts: TextPart[], offset: number): [TextPart[], TextPart[]] {
  const { offsets } = layOut(parts)
  const left: TextPart[] = []
  const right: TextPart[] = []
  parts.forEach((part, index) => {
    const cut = clampValue(offset - offsets[index]!, 0, part.text.length)
    if (cut === 0) right.push({ ...part })
    else if (cut === part.text.length) left.push({ ...part })
    else {
      // An edited text may be longer than its slice; an empty slice on the right would lose its text in a merge.
      const edge = clampValue(part.start + cut, part.start + 1, part.end - 1)
      left.push({ ...part, end: edge, text: part.text.slice(0, cut) })
      right.push({ ...part, start: edge, end: Math.max(part.end, edge + 1), text: part.text.slice(cut) })
    }
  })
  return [left, right]
}

/** Carries a free edit of the shown text into the parts; their offsets stay. */
export function editTextParts(parts: TextPart[], newText: string): TextPart[] {
  const { text: old, offsets } = layOut(parts)
  if (old === newText) return parts.map((part) => ({ ...part }))

  const shorter = Math.min(old.length, newText.length)
  let prefix = 0
  while (prefix < shorter && old[prefix] === newText[prefix]) prefix++
  let suffix = 0
  while (suffix < shorter - prefix && old.at(-1 - suffix) === newText.at(-1 - suffix)) suffix++
  const changeEnd = old.length - suffix
  let replacement = newText.slice(prefix, newText.length - suffix)

  const edited = parts.map((part, index) => {
    const begin = offsets[index]!
    const { length } = part.text
    if (begin + length < prefix || begin > changeEnd) return { ...part }
    const kept = clampValue(prefix - begin, 0, length)
    const text =
      part.text.slice(0, kept) + replacement + part.text.slice(clampValue(changeEnd - begin, kept, length))
    replacement = ''
    return { ...part, text }
  })
  if (partsText(edited) === newText) return edited
  // The edit touched a space that only the joining had put there.
  return parts.map((part, index) => ({ ...part, text: index === 0 ? newText : '' }))
}

/** Both lists as one; slices of one unit that touch or overlap become one slice. */
export function mergeTextParts(first: TextPart[], second: TextPart[]): TextPart[] {
  const merged = first.map((part) => ({ ...part }))
  for (const part of second) {
    const kin = merged.filter(({ id }) => id === part.id)
    if (kin.some(({ start, end }) => start <= part.start && end >= part.end)) continue
    const touched = kin.find(({ start, end }) => start <= part.end && end >= part.start)
    if (touched) Object.assign(touched, unite(touched, part))
    else merged.push({ ...part })
  }
  return merged
}

function unite(held: TextPart, added: TextPart) {
  const before = added.text.slice(0, Math.max(0, held.start - added.start))
  const after = added.text.slice(Math.max(0, held.end - added.start))
  return {
    start: Math.min(held.start, added.start),
    end: Math.max(held.end, added.end),
    text: before + held.text + after,
  }
}
