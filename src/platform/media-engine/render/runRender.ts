import { keepAwake } from '../../keepAwake'
import { discardMedia, holdMedia, reserveMedia } from '../../mediaFiles'
import type { AudioRenderMode } from '../../types'
import { startWorker } from '../startWorker'

export type RenderKind = 'video' | AudioRenderMode

/** A hidden page may lose its codecs without a word. */
const HIDDEN_STALL_MS = 10_000
const WATCH_MS = 1000

/** Renders a job in a worker of its own and gives the path of the file. Whatever stops it, nothing is left behind. */
export async function runRender(
  job: string,
  kind: RenderKind,
  stopper: AbortController,
  onProgress: (fraction: number) => void,
) {
  const { signal } = stopper
  let movedAt = performance.now()
  const worker = startWorker((fraction) => {
    movedAt = performance.now()
    onProgress(fraction)
  })
  signal.addEventListener('abort', () => worker.stop(signal.reason as Error))
  const watch = setInterval(() => {
    if (!document.hidden) movedAt = performance.now()
    else if (performance.now() - movedAt > HIDDEN_STALL_MS) stopper.abort(new Error('EXPORT_INTERRUPTED'))
  }, WATCH_MS)
  const letSleep = keepAwake()

  const format = kind === 'video' ? 'mp4' : 'm4a'
  const reserved = await reserveMedia(format)
  try {
    const inMemory = await worker.call('render', { job, kind, place: reserved?.place })
    return inMemory ? holdMedia(inMemory, format) : reserved!.path
  } catch (error) {
    worker.stop()
    if (reserved) await discardMedia(reserved.path)
    throw error
  } finally {
    worker.stop()
    clearInterval(watch)
    letSleep()
  }
}
