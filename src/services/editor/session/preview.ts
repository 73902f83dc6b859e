import type { PreviewEvent } from '@/platform/compositionJob'
import { audioFileIds } from '../audioBlocks'
import type { EditorSession, Valid } from '../EditorSession'
import { buildCompositionJob } from '../job/buildCompositionJob'
import type { EditorProject } from '../project'
import { videoFileId } from '../projectValues'
import { ensureMedia } from './media'

const PREVIEW_FAILED = 'EDITOR_PREVIEW_FAILED'

/** Opens the engine's session with the project's job. */
export async function initialize(editor: EditorSession, valid: Valid) {
  const { engine } = editor
  await ensureMedia(editor, valid)
  if (!valid() || !engine) return
  if (editor.loading) editor.loadingStage = 'preview'
  editor.error = ''
  const snapshot = editor.payload
  const sessionId = await engine.open(
    editor.job(),
    (event) => valid() && showEvent(editor, JSON.parse(event)),
  )
  if (!valid()) return engine.close(sessionId)
  editor.sessionId = sessionId
  editor.previewSnapshot = snapshot
  editor.auditionJob = false
  if (editor.surface) engine.attach(sessionId, editor.surface)
}

function showEvent(editor: EditorSession, event: Partial<PreviewEvent>) {
  if (event.error) editor.error = event.error === 'PREVIEW_FAILED' ? PREVIEW_FAILED : event.error
  else if (event.ready && editor.error === PREVIEW_FAILED) editor.error = ''
  editor.currentMs = Number(event.currentMs) || 0
  editor.playing = event.playing === true
  editor.ready = event.ready === true
  editor.buffering = event.waiting === true
  const auditionIsOver = event.error || event.ended || editor.currentMs >= editor.auditionEnd
  if (editor.auditionIndex >= 0 && auditionIsOver) editor.pause()
}

/** Brings the preview in step with the project, and lets go of the files that it no longer needs. */
export async function syncPreview(editor: EditorSession) {
  const { project, engine } = editor
  const occupied = editor.busy || editor.rendering || editor.batchingSynthesis || editor.uncertain
  if (!project || !engine || !editor.available || occupied) return
  editor.pause()
  await editor.whileBusy(async (valid) => {
    if (!editor.sessionId) return await initialize(editor, valid)
    await ensureMedia(editor, valid)
    if (!valid()) return
    const snapshot = editor.payload
    await engine.update(editor.sessionId, editor.job())
    if (!valid()) return
    editor.previewSnapshot = snapshot
    editor.auditionJob = false
    editor.leases.keepOnly([videoFileId(project.task), ...audioFileIds(project)])
  })
}

export async function play(editor: EditorSession) {
  if (!editor.available) throw new Error('NATIVE_EDITOR_UNAVAILABLE')
  const outOfStep = () => editor.previewDirty || editor.auditionJob
  const synchronised = outOfStep() ? syncPreview(editor) : undefined
  // Taken only now: the synchronisation begins with a pause of its own.
  const undisturbed = editor.untilPause()
  if (synchronised) await synchronised
  if (undisturbed() && !outOfStep() && editor.sessionId) editor.engine?.play(editor.sessionId)
}

/** Plays one row's voice alone, or stops it. */
export async function auditionCue(editor: EditorSession, index: number) {
  if (editor.auditionIndex === index) return editor.pause()
  const { engine, editableProject: project } = editor
  if (!project) return
  if (!engine || !editor.available) throw new Error('NATIVE_EDITOR_UNAVAILABLE')
  if (editor.cueAudioPending(index)) throw new Error('EDITOR_STALE_AUDIO')
  const keys = editor.cueTrackKeys(index)
  if (keys.length === 0) throw new Error('videoEditor.pleaseComposeAudio')

  editor.pause()
  const undisturbed = editor.untilPause()
  await editor.whileBusy(async (valid) => {
    await ensureMedia(editor, valid)
    if (!undisturbed() || !editor.sessionId) return
    const { audioRefToSubtitleIds } = editor.cueRelations()
    const cutToRow = project.manifest || keys.some((key) => audioRefToSubtitleIds.get(key)!.length > 1)
    const job = buildCompositionJob(withVoicesOnly(project, keys), editor.leases.paths, cutToRow ? index : -1)
    if (job.audios.length === 0) throw new Error('EDITOR_AUDIO_RELATION_MISSING')
    const previewStartMs = Math.min(...job.audios.map((audio) => audio.startMs))
    editor.auditionJob = true
    await engine.update(editor.sessionId, JSON.stringify({ ...job, previewStartMs }))
    if (!undisturbed()) return
    editor.auditionEnd = Math.max(
      ...job.audios.map((audio) => audio.startMs + (audio.sourceEndMs - audio.sourceStartMs) / audio.speed),
    )
    editor.seek(previewStartMs)
    editor.auditionIndex = index
    engine.play(editor.sessionId)
  })
}

function withVoicesOnly(project: EditorProject, keys: string[]): EditorProject {
  const { tracks, composite } = project
  return {
    ...project,
    tracks: Object.fromEntries(keys.map((key) => [key, tracks[key]!])),
    bgm: {},
    composite: { ...composite, volumeState: { ...composite.volumeState, voice: { isMute: false } } },
  }
}
