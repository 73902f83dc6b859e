import type { AudioRenderMode, NativeEditorBridge } from '@/platform/types'
import { isUserCancelled } from '@/session/isUserCancelled'
import { messageOf } from '@/session/messageOf'
import type { ExportSettings } from '../../editor-export/exportSettings'
import type { EditorSession, Valid } from '../EditorSession'
import { generateSrt, srtItemOf } from '../generateSrt'
import { buildCompositionJob } from '../job/buildCompositionJob'
import type { EditorProject } from '../project'
import { hasStaleAudio } from '../rowText'
import { reloadProject } from '../session/saving'
import { customExportJob } from './customExportJob'
import { audioFileName, subtitleFileName, videoFileName } from './exportNames'

/** The render was stopped from outside, so the engine's session is still sound. */
const STOPPED = ['EXPORT_CANCELLED', 'EXPORT_INTERRUPTED']

export async function exportVideo(editor: EditorSession, settings?: ExportSettings) {
  const { engine, editableProject } = editor
  if (!editableProject) return false
  if (!engine || !editor.available) throw new Error('NATIVE_EDITOR_UNAVAILABLE')
  checkDubbing(editableProject)
  checkFit(editableProject)
  const valid = editor.follow()
  const project = await savedAndLoaded(editor, valid)
  if (!project) return false

  const { sessionId } = editor
  const render = async (onProgress: Progress) => {
    if (settings) {
      const job = customExportJob(buildCompositionJob(project, editor.leases.paths), project, settings)
      editor.previewSnapshot = ''
      await engine.update(sessionId, JSON.stringify(job))
    }
    return valid() ? await engine.render(sessionId, onProgress) : ''
  }
  try {
    return await rendered(editor, engine, render, async (path) => {
      await editor.platform.saveVideo(path, videoFileName(project.task))
      return true
    })
  } catch (error) {
    if (isUserCancelled(error)) return false
    if (valid() && !STOPPED.includes(messageOf(error))) editor.closePreview()
    throw error
  } finally {
    // When this fails, the next play tries again.
    if (settings && valid() && editor.sessionId) await editor.syncPreview().catch(() => {})
  }
}

export async function exportAudio(editor: EditorSession, mode: AudioRenderMode) {
  const { engine, editableProject } = editor
  const { renderAudio, exportDocuments } = engine ?? {}
  if (!editableProject || !engine || !editor.available || !renderAudio || !exportDocuments) return false
  checkDubbing(editableProject)
  const project = await savedAndLoaded(editor, editor.follow())
  if (!project) return false
  return await rendered(
    editor,
    engine,
    (onProgress) => renderAudio.call(engine, editor.sessionId, mode, onProgress),
    (path) => exportDocuments.call(engine, [{ name: audioFileName(project.task, mode), path }]),
  )
}

/** The rows as they stand in the session; nothing is saved first. */
export async function exportSubtitles(editor: EditorSession) {
  const { engine, editableProject: project } = editor
  if (!project || !editor.available || !engine?.exportDocuments) return false
  const items = project.rows.map(srtItemOf)
  const documents = (['original', 'target'] as const)
    .map((side) => ({ name: subtitleFileName(project.task, side), text: generateSrt(items, side) }))
    .filter(({ text }) => text)
  if (documents.length === 0) throw new Error('editor.emptySubtitlesExport')
  editor.pause()
  return await editor.whileBusy(async (valid) => (await engine.exportDocuments!(documents)) && valid())
}

/** What is exported is what the service has: its edits saved, read again, and handed to the engine. */
async function savedAndLoaded(editor: EditorSession, valid: Valid) {
  // Even a save without edits would make the finished video count as outdated.
  const loaded = await (editor.dirty ? editor.save() : reload(editor))
  if (!loaded || !valid()) return undefined
  const project = editor.project!
  checkDubbing(project)
  checkFit(project)
  await editor.syncPreview()
  if (!valid()) return undefined
  if (!editor.sessionId || !editor.editable || editor.previewDirty) throw new Error('EDITOR_MEDIA_NOT_READY')
  return project
}

async function reload(editor: EditorSession) {
  const { saved } = editor
  const reloaded = await editor.whileBusy((valid) => reloadProject(editor, valid))
  if (!reloaded) return undefined
  editor.showSaved(reloaded)
  // A step back would also undo what was saved on another device meanwhile.
  if (editor.saved !== saved) editor.history.clear()
  return reloaded
}

function checkDubbing(project: EditorProject) {
  if (hasStaleAudio(project)) throw new Error('EDITOR_STALE_AUDIO')
}

function checkFit({ manifest }: EditorProject) {
  if (manifest?.fitRecord?.lifecycle === 'ACTION_PENDING') throw new Error('EDITOR_FIT_REQUIRED')
}

type Progress = (fraction: number) => void

/** Renders a file, hands it to the user, and lets go of it however that ends. */
async function rendered(
  editor: EditorSession,
  engine: NativeEditorBridge,
  render: (onProgress: Progress) => Promise<string>,
  deliver: (path: string) => Promise<boolean>,
) {
  const valid = editor.follow()
  let path = ''
  editor.rendering = true
  editor.progress = 0
  try {
    path = await render((fraction) => valid() && (editor.progress = Math.round(100 * fraction)))
    return valid() && (await deliver(path)) && valid()
  } finally {
    if (path) engine.releaseOutput(path)
    if (valid()) editor.rendering = false
  }
}
