import { blockSpeed, playingStart } from '../audioBlocks'
import type { EditorProject } from '../project'
import { trackFileId } from '../projectValues'
import { voiceOfRow } from '../rowText'
import { loadSubtitleConfig, savedSubtitleConfig } from '../subtitleConfig'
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

/**
 * The project with the draft's edits; none when they were made to another state of it. A save whose end the user did not
 * see leaves a draft behind whose edits the project already has.
 */
export function withDraft(project: EditorProject, saved: string, stored: unknown): EditorProject | undefined {
  const { base, body, task } = Object(stored) as EditorDraft
  if (!hasEditableParts(body)) return undefined
  const edited = {
    ...project,
    ...editableParts(body),
    task: { ...project.task, ...(task && taskChoices(task)) },
  }
  if (base === saved) return edited
  return outlineOf(edited) === outlineOf(project) ? project : undefined
}

/** What a user can edit, without the links and roundings that a save changes. */
function outlineOf(project: EditorProject) {
  const { rows, tracks, bgm, clips, overlays, composite, width, height } = project
  return JSON.stringify([
    rows.map((row) => [
      row.originalText,
      row.targetText,
      voiceOfRow(project, row),
      row.timingUserEdited ? [row.bg, row.eg] : null,
    ]),
    Object.values(tracks).map((block) => [
      trackFileId(block),
      playingStart(block),
      blockSpeed(block),
      block.volume ?? 1,
    ]),
    loadSubtitleConfig(JSON.stringify(savedSubtitleConfig(project)), width, height),
    [bgm, clips, overlays, composite],
  ])
}
