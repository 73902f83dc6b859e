import { lateCode } from './lateCode'
import { phoneText } from './phoneTexts'
import { readWav } from './wav'

/** How long a file may take to tell its length. */
const PROBE_MS = 15_000
const SHORT_AUDIO_BYTES = 4 * 1024 * 1024
const COVER_MS = 3000
const COVER_WIDTH = 480

const containerReader = lateCode(() => import('./containerFacts'))

export interface VideoFacts {
  duration: number
  width: number
  height: number
}

export function inspectVideo(file: Blob): Promise<VideoFacts> {
  return openedMedia('video', file, readVideoFacts)
}

/** The facts of a video and a picture of its beginning, where the browser can draw one. */
export async function inspectPickedVideo(file: Blob): Promise<VideoFacts & { cover?: Blob }> {
  const shown = await openedMedia('video', file, async (video) => {
    const facts = await readVideoFacts(video)
    if (!facts.width) return undefined
    return { ...facts, cover: await drawCover(video).catch(() => undefined) }
  }).catch(() => undefined)
  // What this browser can't decode, the service may.
  return shown ?? (await containerReader()).containerFacts(file)
}

export async function audioDuration(file: Blob): Promise<number> {
  // A dubbing is one short file a row, and starting a player for each would take longer than fetching it.
  const wav = file.size <= SHORT_AUDIO_BYTES ? readWav(await file.arrayBuffer()) : undefined
  return wav?.length ? wav.length / wav.sampleRate : await openedMedia('audio', file, readDuration)
}

export async function imageSize(file: Blob) {
  const image = await createImageBitmap(file)
  const { width, height } = image
  image.close()
  return { width, height }
}

async function openedMedia<K extends 'video' | 'audio', T>(
  kind: K,
  file: Blob,
  read: (media: HTMLElementTagNameMap[K]) => Promise<T>,
) {
  const media = document.createElement(kind)
  const address = URL.createObjectURL(file)
  media.muted = true
  media.preload = 'metadata'
  media.src = address
  try {
    await happens(media, 'loadedmetadata', PROBE_MS)
    return await read(media)
  } finally {
    media.removeAttribute('src')
    media.load()
    URL.revokeObjectURL(address)
  }
}

function happens(media: HTMLMediaElement, event: string, withinMs: number) {
  return new Promise<void>((resolve, reject) => {
    const late = setTimeout(() => reject(new Error('MEDIA_DURATION_UNAVAILABLE')), withinMs)
    const settle = (finish: () => void) => () => {
      clearTimeout(late)
      finish()
    }
    media.addEventListener(event, settle(resolve), { once: true })
    media.addEventListener(
      'error',
      settle(() => reject(new Error(phoneText('unreadable')))),
      { once: true },
    )
  })
}

async function readDuration(media: HTMLMediaElement) {
  if (media.duration === Infinity) {
    // A recorded stream knows its length only after it was read to its end.
    const known = happens(media, 'durationchange', PROBE_MS)
    media.currentTime = Number.MAX_SAFE_INTEGER
    await known
  }
  if (!(media.duration > 0)) throw new Error('MEDIA_DURATION_UNAVAILABLE')
  return media.duration
}

async function readVideoFacts(video: HTMLVideoElement): Promise<VideoFacts> {
  const duration = await readDuration(video)
  return { duration, width: video.videoWidth, height: video.videoHeight }
}

async function drawCover(video: HTMLVideoElement) {
  const sought = happens(video, 'seeked', COVER_MS)
  // The very first frame is often black.
  video.currentTime = Math.min(1, video.duration / 3)
  await sought
  const canvas = document.createElement('canvas')
  canvas.width = Math.min(COVER_WIDTH, video.videoWidth)
  canvas.height = Math.round((canvas.width * video.videoHeight) / video.videoWidth)
  canvas.getContext('2d')!.drawImage(video, 0, 0, canvas.width, canvas.height)
  return await new Promise<Blob | undefined>((resolve) =>
    canvas.toBlob((cover) => resolve(cover ?? undefined), 'image/jpeg', 0.8),
  )
}
