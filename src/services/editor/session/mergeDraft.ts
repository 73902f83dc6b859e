import { deepCopy } from '@/session/jsonValues'
import { projectRelations, trackKeysOf } from '../audio/projectRelations'
import type { editorConfigPayload } from '../editorConfigPayload'
import type { AudioBlocks, EditorProject, SubtitleRow, TextOverlay } from '../project'
import { rowsById } from '../projectValues'
import { editRowText } from '../rowText'
import { loadSubtitleConfig } from '../subtitleConfig'
import type { EditorDraft } from './editorDraft'
import { taskChoices } from './projectVersions'
import { sameContent } from './sameContent'

type Dubbing = Pick<EditorProject, 'rows' | 'tracks'>

/**
 * Makes a draft's edits again in a project that has changed since. What the draft did not touch stays as it is now;
 * where both changed the same thing, the draft wins.
 */
export function mergeDraft(project: EditorProject, draft: EditorDraft) {
  const base: ReturnType<typeof editorConfigPayload> = JSON.parse(draft.base)
  const body = deepCopy(draft.body)
  const before = { rows: JSON.parse(base.subtitleInfo), tracks: JSON.parse(base.destTrackInfo) }
  mergeRows(project, before.rows, body.rows)
  askForLostVoices(project, before, body)
  mergeVoiceBlocks(project.tracks, before.tracks, body.tracks)
  carryChanges(project.bgm, JSON.parse(base.bgmMapInfo), body.bgm)
  carryChanges(
    project.config,
    loadSubtitleConfig(base.srtJsonInfo, project.width, project.height),
    body.config,
  )
  if (draft.task) carryChanges(project.task, taskChoices(base), draft.task)
  carryChanges<Pick<EditorProject, 'clips' | 'composite'>>(
    project,
    { clips: JSON.parse(base.videoClipInfo), composite: JSON.parse(base.compositeProgressInfo) },
    { clips: body.clips, composite: body.composite },
  )
  const overlays = overlaysById(project.overlays)
  carryChanges(overlays, overlaysById(JSON.parse(base.textOverlayInfo)), overlaysById(body.overlays))
  project.overlays = Object.values(overlays)
}

/** Writes into `target` the fields in which `after` differs from `before`. */
function carryChanges<Fields extends object>(target: Fields, before: Fields, after: Fields) {
  for (const field of Object.keys({ ...before, ...after }) as (keyof Fields)[]) {
    if (sameContent(before[field], after[field])) continue
    if (after[field] === undefined) delete target[field]
    else target[field] = after[field]
  }
}

const overlaysById = (overlays: TextOverlay[]) =>
  Object.fromEntries(overlays.map((overlay) => [overlay.id, overlay]))

/** Field by field, so that a block that was dubbed again keeps its new audio. */
function mergeVoiceBlocks(tracks: AudioBlocks, before: AudioBlocks, after: AudioBlocks) {
  for (const [key, block] of Object.entries(before)) {
    if (!after[key]) delete tracks[key]
    else if (tracks[key]) carryChanges(tracks[key], block, after[key])
  }
}

/** What was split from a deleted row since, or merged with it, loses its voice as well. */
function askForLostVoices(project: EditorProject, before: Dubbing, after: Dubbing) {
  const kept = rowsById(after.rows)
  const lost = [...projectRelations(before).subtitleToAudioRefIds]
    .flatMap(([id, voices]) => (kept.has(id) ? [] : voices))
    .filter((voice) => !after.tracks[voice])
  const graph = projectRelations(project)
  for (const [index, row] of project.rows.entries()) {
    if (trackKeysOf(project, graph, index).some((voice) => lost.includes(voice))) row.ttsText = ''
  }
}

function mergeRows(project: EditorProject, baseRows: SubtitleRow[], draftRows: SubtitleRow[]) {
  const before = rowsById(baseRows)
  const after = rowsById(draftRows)
  const rows = rowsById(project.rows)
  // Links and offsets into what has changed since would point at other words or older audio.
  const outdated = new Set(
    [...before]
      .filter(([key, row]) => !sameContent(row, rows.get(key)))
      .flatMap(([key, row]) => tiesOf(key, row)),
  )
  const retyped = new Map<string, [SubtitleRow, SubtitleRow]>()
  const added = [...after.keys()].some((key) => !rows.has(key))
  for (const key of before.keys()) if (!after.has(key)) rows.delete(key)
  for (const [key, row] of after) {
    const old = before.get(key)
    if (sameContent(old, row)) continue
    if (!tiesOf(key, row).some((tie) => outdated.has(tie))) rows.set(key, row)
    else if (old && rows.has(key)) retyped.set(key, [old, row])
    // A row that is gone comes back only for its words: one that was merged away would be dubbed and paid twice.
    else if (!old || old.originalText !== row.originalText || old.targetText !== row.targetText)
      rows.set(key, unlinked(row))
  }
  project.rows = [...rows.values()]
  for (const [index, key] of [...rows.keys()].entries()) {
    if (retyped.has(key)) retype(project, index, ...retyped.get(key)!)
  }
  if (added) project.rows.sort((first, second) => first.bg - second.bg)
}

function tiesOf(key: string, { sourceUnitIds, translationUnitIds, relatedDestTrackS3Ids }: SubtitleRow) {
  return [key, sourceUnitIds ?? [], translationUnitIds ?? [], relatedDestTrackS3Ids ?? []].flat()
}

/** As if it had been added by hand. */
function unlinked({ cueId, bg, eg, originalText, targetText, role, timbre }: SubtitleRow): SubtitleRow {
  return {
    cueId,
    bg,
    eg,
    originalText,
    targetText,
    role,
    timbre,
    timingUserEdited: true,
    manualCreated: true,
  }
}

/** Gives the row the times, the voice and the texts that the draft has changed. */
function retype(project: EditorProject, index: number, before: SubtitleRow, after: SubtitleRow) {
  const { bg, eg, timbre, timbreName, timbreNameEn } = after
  const row = project.rows[index]!
  if (bg !== before.bg || eg !== before.eg) Object.assign(row, { bg, eg, timingUserEdited: true })
  if (timbre !== before.timbre && timbre !== row.timbre) {
    Object.assign(row, { timbre, timbreName, timbreNameEn, ttsText: '' })
  }
  // Its voice may say words that the draft has deleted.
  if (timbre === before.timbre && before.ttsText && !after.ttsText) row.ttsText = ''
  for (const side of ['original', 'target'] as const) {
    const [old, typed, present] = [before[`${side}Text`], after[`${side}Text`], row[`${side}Text`]]
    if (typed === old) continue
    // A row that was merged since keeps its neighbour's words.
    const merged = row.structureEdited && !after.structureEdited && old && present.includes(old)
    editRowText(project, index, side, merged ? present.replace(old, () => typed) : typed)
  }
}
