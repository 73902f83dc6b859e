import type { TextRef } from '../../src/services/editor/manifest.ts'
import type { SubtitleRow, TextPart, TextSide } from '../../src/services/editor/project.ts'

const WORD = /[\p{L}\p{N}]/u

const sameSlice = (a: TextPart, b: TextPart) => a.start === b.start && a.end === b.end && a.text === b.text
const clashes = (a: TextPart, b: TextPart) =>
  !sameSlice(a, b) && ((a.start < b.end && b.start < a.end) || (a.start === b.start && a.end === b.end))

/**
 * Carries one side of the saved rows into its units. Gives the new text of every unit that a row shows, and for each row
 * the slices of them.
 */
export function rewriteUnits(rows: SubtitleRow[], side: TextSide, newId: () => string) {
  const slicesByUnit = new Map<string, TextPart[]>()
  const slicesOfRows = rows.map((row) => {
    const parts = spokenParts(row[`${side}Parts`] ?? [])
    const usable =
      parts.length > 0 &&
      !parts.some((part) => slicesByUnit.get(part.id)?.some((held) => clashes(held, part)))
    const ownUnit = () => [{ id: newId(), start: 0, end: 0, text: row[`${side}Text`] }]
    return (usable ? parts : ownUnit()).map((part) => {
      const held = slicesByUnit.get(part.id) ?? []
      const known = held.find((slice) => sameSlice(slice, part))
      if (!known) slicesByUnit.set(part.id, [...held, part])
      return known ?? part
    })
  })

  const texts = new Map<string, string>()
  const refs = new Map<TextPart, TextRef>()
  for (const [entityId, slices] of slicesByUnit) {
    let text = ''
    let read = 0
    for (const slice of slices.toSorted((a, b) => a.start - b.start || a.end - b.end)) {
      // What no row shows any more is left out, or the next dubbing would say it.
      if (text && slice.start > read) text += ' '
      text += slice.text
      read = slice.end
      refs.set(slice, { entityId, charStart: text.length - slice.text.length, charEnd: text.length })
    }
    texts.set(entityId, text)
  }
  return { texts, refs: slicesOfRows.map((slices) => slices.map((slice) => refs.get(slice)!)) }
}

/** Rewriting a merged row can leave a unit with no word to say; what is left of it joins its neighbour. */
function spokenParts(parts: TextPart[]) {
  const spoken: TextPart[] = []
  let leading = ''
  for (const part of parts) {
    const previous = spoken.at(-1)
    if (WORD.test(part.text) || previous?.id === part.id) {
      spoken.push({ ...part, text: leading + part.text })
      leading = ''
    } else if (previous) previous.text += part.text
    else leading += part.text
  }
  return spoken.length > 0 ? spoken : parts
}
