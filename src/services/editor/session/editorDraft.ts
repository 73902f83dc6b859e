import type { EditorProject } from '../project'
import {
  editableParts,
  hasEditableParts,
  taskChoices,
  type EditableParts,
  type TaskChoices,
} from './projectVersions'

/** Unsaved edits, as the device keeps them. */
export interface EditorDraft {
  /** The text of the save payload that the edits started from. */
  base: string
  body: EditableParts
  /** The chosen voice and languages; older drafts lack them. */
  task?: TaskChoices
}

export function draftOf(project: EditorProject, base: string): EditorDraft {
  return { base, body: editableParts(project), task: taskChoices(project.task) }
}

/** The project with the draft's edits; none when they were made to another state of it. */
export function withDraft(project: EditorProject, saved: string, stored: unknown): EditorProject | undefined {
  const { base, body, task } = Object(stored) as EditorDraft
  if (base !== saved || !hasEditableParts(body)) return undefined
  return { ...project, ...editableParts(body), task: { ...project.task, ...(task && taskChoices(task)) } }
}
