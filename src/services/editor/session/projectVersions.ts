import type { EditorProject, EditorTask, SubtitleRow } from '../project'
import { jsonOfPart } from './jsonOfPart'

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
  const { copy, touched } = workingCopy(project)
  edit(copy)
  const changes: Partial<EditorProject> = {}
  for (const [part, edited] of touched) {
    const next = part === 'rows' ? nextRows(project.rows, copy.rows) : nextPart(project[part], edited)
    if (next !== project[part]) Object.assign(changes, { [part]: next })
  }
  if (TASK_CHOICES.some((field) => copy.task[field] !== project.task[field])) changes.task = copy.task
  if (copy.staleAudio !== project.staleAudio) changes.staleAudio = copy.staleAudio
  return Object.keys(changes).length > 0 ? { ...project, ...changes } : project
}

/** A part is copied only when the edit asks for it: a new colour does not wait for thousands of rows. */
function workingCopy(project: EditorProject) {
  const copy = { ...project, task: { ...project.task } }
  const touched = new Map<keyof EditableParts, object>()
  for (const part of EDITABLE_PARTS) {
    Object.defineProperty(copy, part, {
      get() {
        if (!touched.has(part)) touched.set(part, JSON.parse(jsonOfPart(project[part])))
        return touched.get(part)
      },
      set(value: object) {
        touched.set(part, value)
      },
    })
  }
  return { copy, touched }
}

function nextPart(before: object, edited: object): object {
  const text = JSON.stringify(edited)
  return text === jsonOfPart(before) ? before : JSON.parse(text)
}

function nextRows(before: SubtitleRow[], edited: SubtitleRow[]) {
  const unchanged = new Map(before.map((row) => [jsonOfPart(row), row]))
  const rows = edited.map((row): SubtitleRow => {
    const text = JSON.stringify(row)
    const same = unchanged.get(text)
    // Two equal rows must stay two: a row is told by its identity.
    unchanged.delete(text)
    return same ?? JSON.parse(text)
  })
  return jsonOfPart(rows) === jsonOfPart(before) ? before : rows
}
