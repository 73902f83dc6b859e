import type { EditorProject, EditorTask, SubtitleRow } from '../project'
import { deepCopy } from '../projectValues'

const EDITABLE_PARTS = ['rows', 'tracks', 'bgm', 'clips', 'overlays', 'config', 'composite'] as const
const TASK_CHOICES = ['originalLang', 'destLang', 'timbre', 'translateOriginLang'] as const

export type EditableParts = Pick<EditorProject, (typeof EDITABLE_PARTS)[number]>
/** What an edit may change of the task. */
export type TaskChoices = Pick<EditorTask, (typeof TASK_CHOICES)[number]>

function pick<Source, Key extends keyof Source>(source: Source, keys: readonly Key[]) {
  return Object.fromEntries(keys.map((key) => [key, source[key]])) as Pick<Source, Key>
}

export const editableParts = (project: EditableParts): EditableParts => pick(project, EDITABLE_PARTS)
export const taskChoices = (task: TaskChoices): TaskChoices => pick(task, TASK_CHOICES)

export const hasEditableParts = (body: unknown) =>
  EDITABLE_PARTS.every((part) => Object(body)[part] instanceof Object)

/**
 * The project after an edit; the very same one when nothing changed. A version is never written to, so the new one shares
 * all that stayed: the history stays small, and screens redraw only what is new.
 */
export function nextVersion(project: EditorProject, edit: (copy: EditorProject) => void): EditorProject {
  const copy = { ...project, task: { ...project.task }, ...deepCopy(editableParts(project)) }
  edit(copy)
  const changes: Partial<EditorProject> = {}
  for (const part of EDITABLE_PARTS) {
    const text = JSON.stringify(copy[part])
    if (text !== JSON.stringify(project[part])) changes[part] = JSON.parse(text)
  }
  if (changes.rows) changes.rows = sharingRows(project.rows, changes.rows)
  if (TASK_CHOICES.some((field) => copy.task[field] !== project.task[field])) changes.task = copy.task
  if (copy.staleAudio !== project.staleAudio) changes.staleAudio = copy.staleAudio
  return Object.keys(changes).length > 0 ? { ...project, ...changes } : project
}

function sharingRows(before: SubtitleRow[], after: SubtitleRow[]) {
  const unchanged = new Map(before.map((row) => [JSON.stringify(row), row]))
  return after.map((row) => {
    const text = JSON.stringify(row)
    const same = unchanged.get(text)
    // Two equal rows must stay two: a row is told by its identity.
    unchanged.delete(text)
    return same ?? row
  })
}
