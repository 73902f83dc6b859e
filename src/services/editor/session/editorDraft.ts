import { blockSpeed, playingStart } from '../audioBlocks'
import type { CueMeta, EditorProject, SubtitleRow, TextSide } from '../project'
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
import { sameContent } from './sameContent'

/** Unsaved edits, as the device keeps them. */
export interface EditorDraft {
  /** The text of the save payload that the edits started from. */
  base: string
  body: EditableParts
  /** The chosen voice and languages; older drafts lack them. */
  task?: TaskChoices
  /** In ms since 1970. */
  editedAt: number
  /** It was saved, and an undo that broke off was to lead back to `base`. Only what an undo or a redo has left knows it. */
  undone?: boolean
}

export function draftOf(project: EditorProject, base: string): EditorDraft {
  return { base, body: editableParts(project), task: taskChoices(project.task), editedAt: Date.now() }
}

export function isDraft(stored: unknown): stored is EditorDraft {
  const { base, body } = Object(stored) as EditorDraft
  return typeof base === 'string' && hasEditableParts(body)
}

/** The project as the draft has it. */
export function withDraft(project: EditorProject, { body, task }: EditorDraft): EditorProject {
  return { ...project, ...editableParts(body), task: { ...project.task, ...(task && taskChoices(task)) } }
}

export const showsTheSame = (first: EditorProject, second: EditorProject) =>
  sameContent(outlineOf(first), outlineOf(second))

/** All of a row but its links and what follows from the rest. A draft that differs in nothing else may be removed. */
type RowEdit = Exclude<
  keyof SubtitleRow,
  | keyof CueMeta
  | 'ttsText'
  | 'role'
  | 'timbreName'
  | 'timbreNameEn'
  | 'destTrackS3Id'
  | 'structureEdited'
  | 'displayLines'
  | 'displayCues'
  | `${TextSide}${'Parts' | 'DisplayCues'}`
>

/** What a user can edit, without the links and roundings that a save changes. */
function outlineOf(project: EditorProject) {
  const { rows, tracks, bgm, clips, overlays, composite, width, height } = project
  return [
    rows.map((row): Record<RowEdit, unknown> => ({
      originalText: row.originalText,
      targetText: row.targetText,
      timbre: voiceOfRow(project, row),
      bg: row.timingUserEdited ? row.bg : null,
      eg: row.timingUserEdited ? row.eg : null,
    })),
    Object.values(tracks).map((block) => [
      trackFileId(block),
      playingStart(block),
      blockSpeed(block),
      block.volume ?? 1,
    ]),
    loadSubtitleConfig(JSON.stringify(savedSubtitleConfig(project)), width, height),
    [bgm, clips, overlays, composite],
  ]
}
