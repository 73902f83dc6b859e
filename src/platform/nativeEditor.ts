import { lateCode } from './lateCode'
import type * as Engine from './media-engine/plugin'
import type { NativeEditorBridge } from './types'

export type MediaPlugin = typeof Engine

const NEEDED = ['VideoDecoder', 'VideoEncoder', 'AudioDecoder', 'OffscreenCanvas', 'AudioContext']

/** The editor's operations over the media plug-in, which is fetched late. */
export function editorBridge(load: () => Promise<MediaPlugin>): NativeEditorBridge {
  // Whoever holds a session id or an output has waited for it.
  let loaded: MediaPlugin | undefined
  const plugin = async () =>
    (loaded ??= await load().catch(() => {
      throw new Error('EDITOR_PREVIEW_FAILED')
    }))

  return {
    available: () => NEEDED.every((name) => name in globalThis),
    exportProfiles: async () => JSON.parse(await (await plugin()).getEditorExportProfiles()) as string[],
    open: async (job, onStatus) => required(await (await plugin()).createEditorSession(job, onStatus), 'id'),
    async update(id, job) {
      readReply(await (await plugin()).updateEditorSession(id, job))
      return id
    },
    attach: (id, view) => loaded?.attachEditorSurface(id, view),
    play: (id) => loaded?.playEditorSession(id),
    pause: (id) => loaded?.pauseEditorSession(id),
    seek: (id, positionMs) => loaded?.seekEditorSession(id, positionMs),
    // Begun without a wait, so that a cancel in the same breath finds the render.
    render: async (id, onProgress) =>
      required(await (loaded ?? (await plugin())).renderEditorSession(id, onProgress), 'path'),
    renderAudio: async (id, mode, onProgress) =>
      required(await (loaded ?? (await plugin())).renderEditorAudioSession(id, mode, onProgress), 'path'),
    exportDocuments: async (documents) =>
      readReply(await (await plugin()).exportEditorDocuments(JSON.stringify(documents))).saved === true,
    cancel: (id) => loaded?.cancelEditorRender(id),
    close: (id) => loaded?.disposeEditorSession(id),
    releaseOutput: (path) => loaded?.releaseEditorOutput(path),
  }
}

export const nativeEditor = editorBridge(lateCode(() => import('./media-engine/plugin')))

interface Reply {
  error?: string
  id?: string | number
  path?: string
  saved?: boolean
}

function readReply(text: string): Reply {
  let reply: Reply | null = null
  try {
    reply = JSON.parse(text) as Reply | null
  } catch {
    // Refused below, like any reply that is no object.
  }
  if (!reply || typeof reply !== 'object' || Array.isArray(reply)) throw new Error('NATIVE_EDITOR_FAILED')
  if (reply.error) throw new Error(reply.error)
  return reply
}

function required(text: string, field: 'id' | 'path') {
  const value = String(readReply(text)[field] ?? '')
  if (!value) throw new Error('NATIVE_EDITOR_FAILED')
  return value
}
