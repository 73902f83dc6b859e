import type { PickedMedia } from '@/platform/types'
import { MEGABYTE } from '@/session/format'

export const CLONE_LIMITS = { minDuration: 10, maxDuration: 600, maxSizeMB: 50 }
/** A shorter clip works, but not as well. */
export const IDEAL_CLONE_SECONDS = 30
export const LONGEST_NEW_VOICE_NAME = 20

const VIDEO_FORMATS = ['mp4', 'mov', 'm4v']
export const CLONE_FORMATS = ['mp3', 'wav', 'flac', ...VIDEO_FORMATS]
export const RECORDED_FORMATS = [...CLONE_FORMATS, 'm4a']

export const uploadKind = (format: string) => (VIDEO_FORMATS.includes(format) ? 'video' : 'audio')

export function validateAudio(media: PickedMedia | undefined, formats = CLONE_FORMATS): asserts media {
  const { minDuration, maxDuration, maxSizeMB } = CLONE_LIMITS
  if (media && !formats.includes(media.format)) throw new Error('INVALID_CLONE_FORMAT')
  const fits =
    media &&
    media.duration >= minDuration &&
    media.duration <= maxDuration &&
    media.size <= maxSizeMB * MEGABYTE
  if (!fits) throw new Error('INVALID_CLONE_AUDIO')
}

export const isNewVoiceName = (name: string) =>
  name.trim() !== '' && name.trim().length <= LONGEST_NEW_VOICE_NAME
