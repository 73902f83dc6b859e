import { dubbingOrder } from '../dubbing/dubbingOrder'
import type { EditorSession, Valid } from '../EditorSession'
import { loadEditorProject, reportedVideoSize } from '../loadEditorProject'
import { videoFileId } from '../projectValues'
import { resumeDrafts, storedDrafts } from './drafts'
import { download } from './media'
import { initialize } from './preview'

/** Reads the session's task, what the device keeps of it, and its media. */
export async function openProject(editor: EditorSession, valid: Valid) {
  const [task, drafts] = await Promise.all([editor.fetchTask(), storedDrafts(editor, valid)])
  if (!valid()) return
  const reported = reportedVideoSize(task)
  const fileId = videoFileId(task)
  const video = editor.available && fileId ? await download(editor, fileId, true, valid) : undefined
  if (!valid()) return
  const project = loadEditorProject(task, video?.width ?? reported.width, video?.height ?? reported.height)
  editor.showSaved(project)

  editor.dubbingOrder = dubbingOrder(editor.library, editor.taskId)
  editor.dubbingOrder.restore()
  editor.uncertain = editor.pendingSynthesis !== null
  resumeDrafts(editor, drafts)
  if (editor.available) await initialize(editor, valid)
}
