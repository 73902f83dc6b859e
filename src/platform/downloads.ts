import { exchange, UNANSWERED, type Exchange } from './exchange'
import { firstSignal } from './firstSignal'
import { audioDuration, inspectVideo } from './inspectMedia'
import { holdMedia, releaseMedia } from './mediaFiles'
import { LOCAL_STORAGE_HOST, REQUEST_TIMEOUT_MS } from './settings'
import type { TransferHandle, VideoPreview } from './types'

/** Audio of the editor, held as a temporary file until released. */
interface AudioLease {
  path: string
  durationMs: number
  release: () => void
}

type Progress = (percent: number) => void

/** A file is asked for anew this often at most: WebKit takes a while to drop its old copy. */
const RENEWALS = 5

/** A page or a message in place of the file. Other types say nothing: a missing one reads "text/xml". */
const NO_FILE = /^(text\/html|application\/json)\b/

/** Fetches a file; only web addresses are followed. */
export async function download(
  address: string,
  signal = new AbortController().signal,
  onProgress?: Progress,
) {
  const { protocol, host, pathname, search } = new URL(address, location.href)
  if (!/^https?:$/.test(protocol)) throw new Error('DOWNLOAD_FAILED')
  const reachable = host === LOCAL_STORAGE_HOST ? `${location.origin}${pathname}${search}` : address
  const read = (renewals = RENEWALS): ReturnType<Exchange> =>
    exchange(reachable, { signal, onProgress }).catch(async (error: Error) => {
      // Only the user begins a broken transfer again: a phone may pay for each megabyte by now.
      if (error.message !== UNANSWERED || !renewals) throw error
      // What was shown before may be kept without the storage's leave to read it, until it is asked for anew.
      const limit = firstSignal(signal, AbortSignal.timeout(REQUEST_TIMEOUT_MS))
      const renewed = await fetch(reachable, { cache: 'reload', signal: limit }).catch(() => undefined)
      if (!renewed) throw error
      await renewed.body?.cancel()
      return await read(renewals - 1)
    })
  const { status, file } = await read()
  // Firefox calls a file that its player has fetched a part, though it is whole.
  const answered = [200, 206].includes(status) && file.size > 0
  if (!answered || NO_FILE.test(file.type)) throw new Error('DOWNLOAD_FAILED')
  return file
}

/** Fetches a video to watch; its file is gone once released. */
export function downloadVideoPreview(address: string, onProgress?: Progress): TransferHandle<VideoPreview> {
  return leasedDownload(address, onProgress, 'VIDEO_PREVIEW_UNAVAILABLE', 'mp4', pictureFacts)
}

async function pictureFacts(file: Blob) {
  const facts = await inspectVideo(file).catch(() => undefined)
  return facts && facts.width > 0 && facts.height > 0 ? facts : undefined
}

/** Fetches a video or an audio file for the editor. */
export function downloadEditorMedia(
  address: string,
  isVideo: boolean,
  onProgress?: Progress,
): TransferHandle<VideoPreview | AudioLease> {
  // A video that arrived and shows no picture is of a kind that the browser doesn't know: trying again won't help.
  if (isVideo)
    return leasedDownload(
      address,
      onProgress,
      'VIDEO_PREVIEW_UNAVAILABLE',
      'mp4',
      pictureFacts,
      'EDITOR_VIDEO_UNSUPPORTED',
    )
  return leasedDownload(address, onProgress, 'EDITOR_MEDIA_NOT_READY', 'wav', async (file) => {
    const durationMs = Math.round((await audioDuration(file)) * 1000)
    return durationMs > 0 ? { durationMs } : undefined
  })
}

function leasedDownload<Facts>(
  address: string,
  onProgress: Progress | undefined,
  failure: string,
  format: string,
  inspect: (file: Blob) => Promise<Facts | undefined>,
  unreadable = failure,
): TransferHandle<Facts & { path: string; release: () => void }> {
  const stopped = new AbortController()
  const { signal } = stopped
  let arrived = false
  const load = async () => {
    const file = await download(address, signal, onProgress)
    arrived = true
    const facts = await inspect(file)
    if (!facts || signal.aborted) throw new Error(failure)
    const path = holdMedia(file, format)
    return { ...facts, path, release: () => void releaseMedia(path) }
  }
  const done = load().catch(() => {
    if (signal.aborted) throw new Error('UPLOAD_CANCELLED')
    throw new Error(arrived ? unreadable : failure)
  })
  return { done, cancel: () => stopped.abort() }
}
