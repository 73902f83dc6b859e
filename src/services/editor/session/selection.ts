import { toggled } from '@/session/toggled'
import type { EditorSession } from '../EditorSession'
import { deleteEditorActions, moveItems, shiftBounds } from '../edits/timelineEdits'
import type { EditorSelectionItem, TimeRange } from '../project'

export function select(editor: EditorSession, item: EditorSelectionItem) {
  const selected = editor.selection.find(({ kind, key }) => kind === item.kind && key === item.key)
  editor.selection = editor.multiSelection ? toggled(editor.selection, selected ?? item) : [item]
}

/** What moves when the item is dragged. */
function groupOf(editor: EditorSession, item: EditorSelectionItem) {
  return editor.multiSelection && editor.isSelected(item.kind, item.key) ? editor.selection : [item]
}

export function movementBounds(editor: EditorSession, item: EditorSelectionItem): TimeRange {
  return (editor.project && shiftBounds(editor.project, groupOf(editor, item))) ?? [0, 0]
}

export function moveGroup(editor: EditorSession, item: EditorSelectionItem, shiftMs: number) {
  editor.change((project) => moveItems(project, groupOf(editor, item), shiftMs))
}

export function deleteSelection(editor: EditorSession) {
  if (!editor.editable || editor.selection.length === 0) return
  let keptLastClip = false
  editor.change((project) => ({ keptLastClip } = deleteEditorActions(project, editor.selection)))
  editor.clearSelection()
  if (keptLastClip) throw new Error('videoEditor.keepOneVideoClip')
}
