import { storedSynthesis } from '../dubbing/pendingSynthesis'
import type { EditorSession, Valid } from '../EditorSession'
import { loadEditorProject, reportedVideoSize } from '../loadEditorProject'
import type { EditorProject } from '../project'
import { videoFileId } from '../projectValues'
import { withDraft } from './editorDraft'
import { download } from './media'
import { initialize } from './preview'

/** Reads the session's task, what the device keeps of it, and its media. */
export async function openProject(editor: EditorSession, valid: Valid) {
  const { platform, ownerId } = editor
  const [task] = await Promise.all([
    editor.fetchTask(),
    platform.openLargeDraft?.(ownerId, editor.draftKey(), () => valid() && (editor.draftFailed = true)),
  ])
  if (!valid()) return
  const reported = reportedVideoSize(task)
  const fileId = videoFileId(task)
  const video = editor.available && fileId ? await download(editor, fileId, true, valid) : undefined
  if (!valid()) return
  const project = loadEditorProject(task, video?.width ?? reported.width, video?.height ?? reported.height)
  editor.showSaved(project)

  editor.pendingSynthesis = storedSynthesis(editor)
  editor.uncertain = editor.pendingSynthesis !== null
  const draftFits = resumeDraft(editor, project)
  if (editor.available) await initialize(editor, valid)
  if (valid() && !draftFits) editor.error = 'EDITOR_DRAFT_CONFLICT'
}

/** A draft that does not fit stays on the device until the next edit or save. */
function resumeDraft(editor: EditorSession, project: EditorProject) {
  const draft = editor.platform.loadDraft?.(editor.ownerId, editor.draftKey())
  if (!draft) return true
  const resumed = withDraft(project, editor.saved, draft)
  if (resumed === project) editor.removeDraft()
  else if (resumed) editor.show(resumed)
  return resumed !== undefined
}
