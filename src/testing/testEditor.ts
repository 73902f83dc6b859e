import type { CompositionJob, PreviewEvent } from '@/platform/compositionJob'
import type { ExportDocument, NativeEditorBridge, PlatformAdapter } from '@/platform/types'
import { EditorSession } from '@/services/editor/EditorSession'
import type { MediaDownloader } from '@/services/editor/session/MediaLeases'
import type { AccountLibrary } from '@/session/AccountLibrary'
import type { LocalService } from './localService'
import { PHONE_NUMBER } from './testApp'
import { testUser } from './testUser'

export type SampleProject = Parameters<LocalService['addProject']>[1]

const WAV_BYTES_PER_MS = 32

/** An engine that draws nothing, and remembers what it was asked. */
export function testEngine() {
  let listener: ((event: string) => void) | undefined
  let cancelRender: (() => void) | undefined
  const engine = {
    job: undefined as CompositionJob | undefined,
    /** The job at each play, and at each render. */
    played: [] as CompositionJob[],
    rendered: [] as CompositionJob[],
    documents: [] as ExportDocument[],
    outputs: new Set<string>(),
    /** While set, a render ends only by being cancelled. */
    endless: false,
    report: (event: Partial<PreviewEvent>) => listener?.(JSON.stringify(event)),
  }
  const render = async () => {
    if (engine.endless)
      await new Promise((_, reject) => (cancelRender = () => reject(new Error('EXPORT_CANCELLED'))))
    const path = `output-${engine.rendered.push(engine.job!)}`
    engine.outputs.add(path)
    return path
  }
  const update = async (sessionId: string, job: string) => {
    engine.job = JSON.parse(job)
    return sessionId
  }
  const bridge: NativeEditorBridge = {
    available: () => true,
    open(job, onEvent) {
      listener = onEvent
      return update('session', job)
    },
    update,
    attach() {},
    play: () => engine.played.push(engine.job!),
    pause() {},
    seek() {},
    render,
    renderAudio: render,
    exportDocuments: async (documents) => engine.documents.push(...documents) > 0,
    cancel: () => cancelRender?.(),
    close: () => (engine.job = undefined),
    releaseOutput: (path) => engine.outputs.delete(path),
  }
  return Object.assign(engine, { bridge })
}

/** Fetches signed addresses from the local service; `files` are the copies that were not released. */
export function testDownloader(service: LocalService, files = new Set<string>()): MediaDownloader {
  const load = async (address: string, isVideo: boolean) => {
    const reply = await service.fetch(address)
    if (!reply.ok) throw new Error('EDITOR_MEDIA_NOT_READY')
    const path = new URL(address).pathname
    const { byteLength } = await reply.arrayBuffer()
    files.add(path)
    return {
      path,
      durationMs: isVideo ? undefined : byteLength / WAV_BYTES_PER_MS,
      release: () => files.delete(path),
    }
  }
  return (address, isVideo) => ({ done: load(address, isVideo), cancel() {} })
}

export async function openedEditor(library: AccountLibrary, media: MediaDownloader, taskId: number) {
  const editor = new EditorSession(library, library.platform, () => library.session().owner, media)
  await editor.open(taskId)
  return editor
}

/** A user with a finished translation open in the editor. `reopened` is the same task after a reload, or in a further tab. */
export async function testEditor(
  sample: SampleProject = { rows: 4 },
  overrides: Partial<PlatformAdapter> = {},
) {
  const user = testUser()
  const engine = testEngine()
  const files = new Set<string>()
  Object.assign(user.phone, { editor: engine.bridge }, overrides)
  const taskId = user.service.addProject(PHONE_NUMBER, sample)
  const reopened = () => openedEditor(user.library, testDownloader(user.service, files), taskId)
  const sent = (ending: string) => user.service.log().filter(({ path }) => path.endsWith(ending))
  const charges = () =>
    user.account().ledger.filter(({ type, amount }) => type === 'charge' && amount < 0).length
  const drafts = () => [...user.phone.items.keys()].filter((name) => name.includes(':editor:')).length
  return { ...user, engine, files, taskId, reopened, sent, charges, drafts, editor: await reopened() }
}

export const targetTexts = (editor: EditorSession) => editor.project!.rows.map((row) => row.targetText)

export async function dubPendingRows(editor: EditorSession) {
  await editor.preparePendingSynthesis()
  await editor.confirmAllSynthesis()
}
