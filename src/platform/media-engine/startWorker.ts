import { readMedia } from '../mediaFiles'
import type { WorkerOperations } from './engine.worker'
import { CODE_LOST } from './failureCode'
import { Line } from './Line'

/** What a worker may ask of the page. */
export interface PageOperations {
  file: (path: string) => Promise<Blob>
  progress: (fraction: number) => void
}

export type EngineWorker = ReturnType<typeof startWorker>

/** Decoding, mixing, drawing and encoding all happen in a worker, so that the page never waits for them. */
export function startWorker(progress: PageOperations['progress'] = () => {}) {
  const worker = new Worker(new URL('./engine.worker.ts', import.meta.url), { type: 'module' })
  const line = new Line<WorkerOperations>(worker, { file: readMedia, progress } satisfies PageOperations)
  const stop = (reason = new Error('The worker has ended')) => {
    line.cut(reason)
    worker.terminate()
  }
  // A failure within its code would have a message.
  worker.addEventListener('error', ({ message }) => stop(message ? undefined : new Error(CODE_LOST)))
  return { call: line.call.bind(line), stop }
}
