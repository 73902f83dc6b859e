import { markRaw } from 'vue'
import { withKnownDubs } from '../dubbing/knownDubs'
import { payloadText } from '../editorConfigPayload'
import type { EditorSession } from '../EditorSession'
import type { EditorProject, TextSide } from '../project'
import { editRowText, keepWordsApart, rewriteRow } from '../rowText'
import { nextVersion } from './projectVersions'

/** The way of every edit: made on a copy, and recorded when it changed anything. */
export function change(editor: EditorSession, edit: (project: EditorProject) => void) {
  editor.endTextEdit()
  const before = editor.editableProject
  if (!before) return
  const after = nextVersion(before, edit)
  if (after === before) return
  editor.history.record(before)
  // With a plan, only the service can tell which audio belongs to an edited row.
  editor.showEdited(after.manifest ? after : withKnownDubs(after, editor.spokenTexts))
}

/** Several edits as one step of the history; when one fails, none has happened. */
export function asOneStep(editor: EditorSession, edits: () => void) {
  const { history, project: before } = editor
  if (!before) return
  const { undoStack } = history
  try {
    edits()
  } catch (error) {
    editor.showEdited(before)
    throw error
  } finally {
    history.undoStack = undoStack
  }
  if (editor.payload !== payloadText(before)) history.record(before)
}

export function beginTextEdit(editor: EditorSession, index: number, side: TextSide) {
  const row = editor.project?.rows[index]
  editor.textEdit = row ? markRaw({ row, side, text: row[`${side}Text`], recorded: false }) : null
}

/** Only now is it known what the user typed; half a word would count as one. */
export function endTextEdit(editor: EditorSession) {
  const { textEdit: field, editableProject: before } = editor
  editor.textEdit = null
  if (!field?.recorded || !before?.rows.includes(field.row)) return
  const after = { ...before, rows: [...before.rows] }
  keepWordsApart(after, before.rows.indexOf(field.row), field.side, field.text)
  if (after.rows.some((row, index) => row !== before.rows[index])) editor.showEdited(after)
}

/** The focused field, when it is this one and still shows the row that it was opened on. */
export function textEditOf({ textEdit, project }: EditorSession, index: number, side: TextSide) {
  return textEdit && textEdit.row === project?.rows[index] && textEdit.side === side ? textEdit : undefined
}

export function setText(editor: EditorSession, index: number, side: TextSide, value: string) {
  const before = editor.editableProject
  const row = before?.rows[index]
  if (!before || !row || row[`${side}Text`] === value) return
  const field = textEditOf(editor, index, side)
  if (!field) return change(editor, (project) => rewriteRow(project, index, side, value))

  // A keystroke copies the list of rows and nothing else, so typing stays quick in a long project.
  const after = { ...before, rows: [...before.rows] }
  editRowText(after, index, side, value)
  if (!field.recorded) editor.history.record(before)
  field.recorded = true
  field.row = after.rows[index]!
  editor.showEdited(after)
}
