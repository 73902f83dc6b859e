import { audioFileIds } from '../audioBlocks'
import type { EditorSession, Valid } from '../EditorSession'
import { getRestorableOriginalBgmId, restoredBackground } from '../originalBackground'
import type { EditorProject } from '../project'
import { parseJsonField } from '../projectValues'

export async function download(editor: EditorSession, fileId: number, isVideo: boolean, valid: Valid) {
  const held = editor.leases.held(fileId)
  if (held) return held
  if (editor.loading) {
    editor.loadingStage = isVideo ? 'video' : 'audio'
    editor.mediaProgress = 0
  }
  const { mediaIndex } = editor
  return await editor.leases.fetch(fileId, isVideo, valid, (percent) => {
    if (editor.mediaIndex === mediaIndex) editor.mediaProgress = percent
  })
}

/** A far service answers late: files that wait for each other would take minutes. */
const AT_ONCE = 4

/** Fetches the audio of every block, a few files at a time. */
export async function ensureMedia(editor: EditorSession, valid: Valid, project = editor.project) {
  if (!project) return
  const fileIds = audioFileIds(project)
  if (editor.loading) {
    editor.loadingStage = 'audio'
    editor.mediaCount = fileIds.length
    editor.mediaIndex = 0
  }
  // After a failure editing goes on and fetches what is missing itself, so nothing of this turn may arrive later.
  let over = false
  const going = () => !over && valid()
  const waiting = fileIds.values()
  const fetchFiles = async () => {
    for (const fileId of waiting) {
      if (!fileId) throw new Error('EDITOR_MEDIA_NOT_READY')
      if (!going()) return
      if (editor.loading) editor.mediaIndex++
      if (!editor.leases.held(fileId)) await download(editor, fileId, false, going)
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, fetchFiles)).finally(() => (over = true))
}

/** The file of the video's own background, while the project has no background at all. */
export function restorableBackground({ task, bgm }: EditorProject) {
  if (Object.keys(bgm).length > 0) return undefined
  return getRestorableOriginalBgmId({
    wavInfo: parseJsonField(task.wavInfo, {}),
    taskModelType: Number(task.taskType),
  })
}

export async function restoreBackground(editor: EditorSession) {
  const fileId = editor.editableProject && restorableBackground(editor.editableProject)
  if (!fileId) return
  const valid = editor.follow()
  editor.pause()
  const { durationMs } = await editor.whileBusy(() => download(editor, fileId, false, valid))
  if (!valid()) return
  if (!durationMs) throw new Error('EDITOR_MEDIA_NOT_READY')
  editor.change(
    ({ bgm, duration }) => (bgm[`restored:${fileId}`] = restoredBackground(fileId, durationMs, duration)),
  )
}
