import { uuid4 } from '@/platform/uuid4'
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

/** A text that belongs to no unit yet. */
export const newPart = (text: string): TextPart => ({ id: uuid4(), start: 0, end: text.length, text })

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
      const [before, after] = cutPart(part, cut)
      left.push(before)
      right.push(after)
    }
  })
  return [left, right]
}

/** An edited text may be longer than its slice. Halves that were empty or reached beyond it would lose text in a merge. */
function cutPart(part: TextPart, cut: number): [TextPart, TextPart] {
  const [before, after] = [part.text.slice(0, cut), part.text.slice(cut)]
  const room = part.end - part.start
  if (room < 2) return [{ ...part, text: before }, newPart(after)]
  const edge = part.start + (cut < room ? cut : Math.max(1, Math.floor((room * cut) / part.text.length)))
  return [
    { ...part, end: edge, text: before },
    { ...part, start: edge, text: after },
  ]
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
    const covering = kin.find(({ start, end }) => start <= part.start && end >= part.end)
    const held = covering ?? kin.find(({ start, end }) => start <= part.end && end >= part.start)
    // A continuation must not jump over what stands between the two.
    const jumps = !covering && held?.end === part.start && held !== merged.findLast(({ text }) => text)
    if (!held || jumps) {
      merged.push({ ...part })
      continue
    }
    const united = covering ?? unite(held, part)
    // Offsets know nothing of edits: what they would drop of the text stays, as a piece of its own.
    if (united.text.includes(part.text)) Object.assign(held, united)
    else merged.push(newPart(part.text))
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
