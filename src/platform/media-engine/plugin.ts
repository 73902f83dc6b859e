// The operations of the media plug-in. Those that complete later answer JSON text, with `error` when they failed.
import { offerReload } from '../lateCode'
import { releaseMedia } from '../mediaFiles'
import { saveDocuments } from '../saving'
import type { AudioRenderMode, ExportDocument } from '../types'
import { uuid4 } from '../uuid4'
import { CODE_LOST, failureCode } from './failureCode'
import { Preview } from './preview/Preview'
import { supportedProfiles } from './render/encoderConfig'
import { runRender, type RenderKind } from './render/runRender'

/** A download reads the file for a while after it began, and never tells when it is through. */
const OUTPUT_GRACE_MS = 5 * 60_000

interface Session {
  job: string
  preview: Preview
  /** Stops the render that is running. */
  rendering?: AbortController
}

type Progress = (fraction: number) => void

const sessions = new Map<string, Session>()

export function createEditorSession(job: string, onStatus: (event: string) => void) {
  return reply('EDITOR_PREVIEW_FAILED', async () => {
    const preview = new Preview((event) => onStatus(JSON.stringify(event)))
    try {
      await preview.load(job)
    } catch (error) {
      preview.close()
      throw error
    }
    const id = uuid4()
    sessions.set(id, { job, preview })
    return { id }
  })
}

export function updateEditorSession(id: string, job: string) {
  return reply('EDITOR_PREVIEW_FAILED', async () => {
    const session = sessionOf(id)
    await session.preview.load(job)
    session.job = job
    return {}
  })
}

export const attachEditorSurface = (id: string, view: Element | null) =>
  sessions.get(id)?.preview.attach(view)
export const playEditorSession = (id: string) => sessions.get(id)?.preview.play()
export const pauseEditorSession = (id: string) => sessions.get(id)?.preview.pause()
export const seekEditorSession = (id: string, ms: number) => sessions.get(id)?.preview.seek(ms)

export const renderEditorSession = (id: string, onProgress: Progress) => render(id, 'video', onProgress)
export const renderEditorAudioSession = (id: string, mode: AudioRenderMode, onProgress: Progress) =>
  render(id, mode, onProgress)

export function cancelEditorRender(id: string) {
  sessions.get(id)?.rendering?.abort(new Error('EXPORT_CANCELLED'))
}

export function disposeEditorSession(id: string) {
  cancelEditorRender(id)
  sessions.get(id)?.preview.close()
  sessions.delete(id)
}

export function releaseEditorOutput(path: string) {
  setTimeout(() => void releaseMedia(path), OUTPUT_GRACE_MS)
}

export function exportEditorDocuments(documents: string) {
  return reply('EDITOR_DOCUMENT_EXPORT_FAILED', async () => ({
    saved: await saveDocuments(JSON.parse(documents) as ExportDocument[]),
  }))
}

export async function getEditorExportProfiles() {
  return JSON.stringify(await supportedProfiles())
}

function render(id: string, kind: RenderKind, onProgress: Progress) {
  return reply('EDITOR_EXPORT_FAILED', async () => {
    const session = sessionOf(id)
    cancelEditorRender(id)
    session.preview.pause()
    session.rendering = new AbortController()
    return { path: await runRender(session.job, kind, session.rendering, onProgress) }
  })
}

function sessionOf(id: string) {
  const session = sessions.get(id)
  if (!session) throw new Error('NATIVE_EDITOR_FAILED')
  return session
}

async function reply(otherFailure: string, work: () => Promise<object>) {
  const answer = work().catch((error: unknown) => {
    if (error instanceof Error && error.message === CODE_LOST) void offerReload()
    return { error: failureCode(error, otherFailure) }
  })
  return JSON.stringify(await answer)
}
