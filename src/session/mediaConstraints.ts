import { MEGABYTE } from './format'
import { parseJsonObject } from './jsonValues'
import type { AssetRecord, MediaConstraint, MediaInfo } from './records'

/** Swap sources of up to 15 seconds have a size limit of their own. */
const SHORT_REPLACEMENT = { seconds: 15, maxSizeMB: 100 }

/** The portrait of a face swap. */
export const PORTRAIT_LIMIT: MediaConstraint = { formats: ['jpg', 'jpeg', 'png'], maxSizeMB: 20 }
/** The audio of a lip sync. */
export const LIP_AUDIO_LIMIT: MediaConstraint = {
  formats: ['wav', 'mp3', 'flac'],
  maxSizeMB: 50,
  maxDuration: 300,
}

/** The model and resolution that head and person swap submissions name. */
export const SWAP_GENERATION_MODEL = 'wan3_0_video'
export const SWAP_RESOLUTION = '720P'

interface MediaRejection {
  key: string
  params: Record<string, string | number>
}

/** A format as the allowed lists write it: lower case, without a leading dot. */
export function plainFormat(format: string | null | undefined) {
  return (format ?? '').toLowerCase().replace(/^\./, '')
}

export function mediaInfoFromAsset(asset: AssetRecord): MediaInfo {
  const description = parseJsonObject<MediaDescription>(asset.mediaInnerParam)
  const streams = Array.isArray(description.streams) ? description.streams : []
  const video = streams.find((stream) => stream?.codec_type === 'video')
  return {
    format: plainFormat(asset.format),
    size: asset.size,
    duration: positive(description.format?.duration) ?? positive(asset.timeSpan),
    width: positive(video?.displayWidth) ?? positive(video?.width),
    height: positive(video?.displayHeight) ?? positive(video?.height),
  }
}

/** The first rule that a medium breaks, as a message key with parameters. */
export function mediaRejection(media: MediaInfo, constraint: MediaConstraint): MediaRejection | undefined {
  const { formats, maxSizeMB, minDuration, maxDuration, maxWidth, maxHeight } = constraint
  const { size, duration, width, height } = media
  const format = plainFormat(media.format)
  if (format && !formats.includes(format)) {
    return reject('format', { formats: formats.map((name) => name.toUpperCase()).join('/') })
  }

  const short = constraint.replacement && duration !== undefined && duration <= SHORT_REPLACEMENT.seconds
  const limit = short ? Math.min(maxSizeMB, SHORT_REPLACEMENT.maxSizeMB) : maxSizeMB
  if (size > limit * MEGABYTE) return reject('size', { size: limit })

  if (duration !== undefined && (minDuration !== undefined || maxDuration !== undefined)) {
    const unusable = !Number.isFinite(duration) || duration <= 0
    if (unusable || (minDuration && duration < minDuration)) {
      return reject('minDuration', { duration: minDuration ?? 0 })
    }
    if (maxDuration && duration > maxDuration) {
      return maxDuration >= 60
        ? reject('maxDurationMinutes', { duration: maxDuration / 60 })
        : reject('maxDurationSeconds', { duration: maxDuration })
    }
  }

  if (width && height && maxWidth && maxHeight) {
    const tooLong = Math.max(width, height) > Math.max(maxWidth, maxHeight)
    const tooWide = Math.min(width, height) > Math.min(maxWidth, maxHeight)
    if (tooLong || tooWide) return reject('resolution', { resolution: `${maxWidth}×${maxHeight}` })
  }
  return undefined
}

function reject(reason: string, params: MediaRejection['params']): MediaRejection {
  return { key: `assetPicker.reject.${reason}`, params }
}

interface MediaDescription {
  streams?: Record<string, unknown>[]
  format?: { duration?: unknown }
}

function positive(value: unknown) {
  const number = Number(value)
  return number > 0 ? number : undefined
}
