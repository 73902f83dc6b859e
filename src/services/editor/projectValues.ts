import { deepCopy } from '@/session/jsonValues'
import { SINGLE_VOICE_TASK_TYPES, SUBTITLE_TRANSLATION } from '@/session/taskTypes'
import type { AudioBlock, EditorProject, EditorTask, JsonField, SubtitleRow } from './project'

/** A field that holds JSON text or the value itself; the fallback when it is absent, empty or null. */
export function parseJsonField<T>(value: JsonField | undefined, fallback: T): T {
  if (value == null || value === '') return fallback
  return (typeof value === 'string' ? JSON.parse(value) : (deepCopy(value) as T)) ?? fallback
}

export const isSingleVoiceTask = (task: EditorTask) => SINGLE_VOICE_TASK_TYPES.includes(Number(task.taskType))

export const isSubtitleOnlyTask = (task: EditorTask) => Number(task.taskType) === SUBTITLE_TRANSLATION

/** How the keys of voice blocks begin that were made on the device, for rows that had none. */
export const ADDED_VOICE = 'app:'

/** The file id of a block's audio; 0 when it has none. */
export function trackFileId(block: AudioBlock) {
  return Number(block.destTrackS3Id ?? block.segments?.[0]?.segmentS3Id ?? 0)
}

/** The file id of the video to edit; 0 when the task has none. */
export function videoFileId(task: EditorTask) {
  const lipSynced = Number(task.needLipSync) === 1 ? Number(task.lipSyncVisualS3Id) : 0
  return lipSynced || Number(task.anFileS3Id) || Number(task.originalFileS3Id) || 0
}

/** What selections, links and translation requests call a row. */
export const rowId = (row: SubtitleRow, index: number) => String(row.cueId ?? index)

/** Older rows have no id. They get one from their times, which don't shift as their places do when another comes or goes. */
export function rowsById(rows: SubtitleRow[]) {
  const byId = new Map<string, SubtitleRow>()
  for (const row of rows) {
    let cueId = row.cueId ?? `${row.bg}-${row.eg}`
    while (byId.has(cueId)) cueId += '+'
    byId.set(cueId, { ...row, cueId })
  }
  return byId
}

/** The id of the one voice that speaks the whole video; empty when each row has its own. */
export function taskWideVoice(task: EditorTask) {
  return isSingleVoiceTask(task) && task.timbre && task.timbre !== 'VOICE_CLONE' ? String(task.timbre) : ''
}

/** Where a row stands in the project that a save gave back; -1 when it is gone. */
export function findRowAgain(before: EditorProject, index: number, after: EditorProject) {
  const cueId = before.rows[index]?.cueId
  return cueId ? after.rows.findIndex((row) => row.cueId === cueId) : index
}
