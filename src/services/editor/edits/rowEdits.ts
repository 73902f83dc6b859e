import { uuid4 } from '@/platform/uuid4'
import { clampValue } from '@/session/clampValue'
import { deepCopy } from '@/session/jsonValues'
import { pendingRows, projectRelations, trackKeysOf } from '../audio/projectRelations'
import { resolveOriginalDisplayCues } from '../displayCues'
import { sameOrAbsent } from '../groupSharedSources'
import type { DisplayCue, EditorProject, SubtitleRow, TextSide } from '../project'
import { speaksItsText } from '../rowText'
import { editTextParts, mergeTextParts, newPart, partsText, splitTextParts } from '../textParts'

const SIDES: TextSide[] = ['original', 'target']
const LINK_LISTS = [
  'sourceUnitIds',
  'translationUnitIds',
  'audioRunIds',
  'audioBindingIds',
  'relatedDestTrackS3Ids',
] as const

export function retimeRow({ rows, duration }: EditorProject, index: number, startMs: number, endMs: number) {
  const bg = Math.round(startMs)
  const eg = Math.round(endMs)
  if (!(startMs >= 0 && bg < eg && endMs <= duration)) throw new Error('EDITOR_RANGE_INVALID')
  const row = rows[index]
  if (row && (row.bg !== bg || row.eg !== eg)) Object.assign(row, { bg, eg, timingUserEdited: true })
}

/** Cuts one side's text at an offset, and the time in the same proportion. The other side stays whole in both. */
export function splitRow(project: EditorProject, index: number, position: number, side: TextSide) {
  const { rows } = project
  const first = rows[index]
  if (!first) return
  const text = first[`${side}Text`]
  if (!canCut(text, position) || first.eg - first.bg < 2)
    throw new Error('videoEditor.subtitleOps.invalidCursor')

  // Only by their parts can the halves tell later that the side they share is one text.
  for (const each of SIDES) if (first[`${each}Text`]) first[`${each}Parts`] = partsOf(first, each)
  const second = deepCopy(first)
  const dubbed = speaksItsText(project, first)
  const originalCues = originalCuesOf(first)
  const [left, right] = splitTextParts(partsOf(first, side), position)
  first[`${side}Parts`] = left
  second[`${side}Parts`] = right

  const share = Array.from(text.slice(0, position)).length / Array.from(text).length
  const cutMs = first.bg + Math.round((first.eg - first.bg) * share)
  first.eg = second.bg = clampValue(cutMs, first.bg + 1, first.eg - 1)
  second.cueId = second.subtitleEventId = `subtitle-event-${uuid4()}`

  for (const row of [first, second]) restructure(row, dubbed)
  first.originalDisplayCues = side === 'target' ? originalCues : [wholeOriginal(first)]
  second.originalDisplayCues = side === 'target' ? [] : [wholeOriginal(second)]
  rows.splice(index + 1, 0, second)
}

function canCut(text: string, position: number) {
  const insideCharacter = (text.codePointAt(position - 1) ?? 0) > 0xffff
  return (
    position > 0 && !insideCharacter && Boolean(text.slice(0, position).trim() && text.slice(position).trim())
  )
}

/** Makes one row of a row and the next. */
export function mergeRows(project: EditorProject, index: number) {
  const { rows } = project
  const first = rows[index]
  const second = rows[index + 1]
  if (!first || !second) return
  const otherVoice = first.timbre && second.timbre && String(first.timbre) !== String(second.timbre)
  if (!sameOrAbsent(first.role, second.role) || otherVoice)
    throw new Error('videoEditor.mergeDifferentSpeakers')

  const dubbed = speaksItsText(project, first) && speaksItsText(project, second)
  first.originalDisplayCues = [...originalCuesOf(first), ...originalCuesOf(second)]
  for (const side of SIDES)
    first[`${side}Parts`] = mergeTextParts(partsOf(first, side), partsOf(second, side))
  for (const list of LINK_LISTS) {
    Object.assign(first, { [list]: [...new Set([...(first[list] ?? []), ...(second[list] ?? [])])] })
  }
  first.bg = Math.min(first.bg, second.bg)
  first.eg = Math.max(first.eg, second.eg)
  restructure(first, dubbed)
  rows.splice(index + 1, 1)
}

/** Deletes a row and the voices that say what no other row shows. Rows that shared a voice with it are due for a new one. */
export function deleteRow(project: EditorProject, index: number) {
  const { rows, tracks, manifest } = project
  const graph = projectRelations(project)
  // An empty row may have a part in a voice that no longer says it.
  const isHeard = rows[index]?.targetText.trim() || pendingRows(project, () => graph).includes(index)
  // A plan tells each sentence that a voice says. Without one, a voice is known only as a whole.
  const shownBy = rows.map((row, at) =>
    manifest ? (row.targetParts ?? []).map(({ id }) => id) : trackKeysOf(project, graph, at),
  )
  rows.splice(index, 1)
  if (!isHeard) return
  const [deleted] = shownBy.splice(index, 1)
  for (const [key, { translationUnitIds }] of Object.entries(tracks)) {
    const said = manifest ? (translationUnitIds ?? []) : [key]
    if (!said.some((one) => deleted?.includes(one))) continue
    const isShown = (one: string) =>
      rows.some((row, at) => row.targetText.trim() && shownBy[at]!.includes(one))
    if (!said.every(isShown)) delete tracks[key]
    for (const [at, row] of rows.entries()) {
      if (said.some((one) => shownBy[at]!.includes(one))) row.ttsText = ''
    }
  }
}

/** The side's parts in line with its text; a new one over the whole text when it has none. */
function partsOf(row: SubtitleRow, side: TextSide) {
  const text = row[`${side}Text`]
  const parts = row[`${side}Parts`]
  return parts?.length ? editTextParts(parts, text) : [newPart(text)]
}

function restructure(row: SubtitleRow, dubbed: boolean) {
  for (const side of SIDES) {
    const parts = row[`${side}Parts`]
    if (parts?.length) row[`${side}Text`] = partsText(parts)
  }
  if (dubbed) row.ttsText = row.targetText
  // An emptied row would look dubbed.
  else if (row.targetText.trim()) row.ttsText = ''
  row.structureEdited = true
  row.timingUserEdited = true
  delete row.displayLines
  delete row.targetDisplayCues
}

const wholeOriginal = ({ bg, eg, originalText }: SubtitleRow): DisplayCue => ({
  bg,
  eg,
  lines: [originalText],
})

function originalCuesOf(row: SubtitleRow) {
  return resolveOriginalDisplayCues(row.originalDisplayCues, row.originalText) ?? [wholeOriginal(row)]
}
