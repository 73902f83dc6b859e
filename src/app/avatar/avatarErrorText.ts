import { localizedMessage } from '@/i18n/texts'
import { IMAGE_LIMIT } from '@/services/avatar/avatarRules'
import type { AvatarStore } from '@/services/avatar/AvatarStore'
import { messageOf } from '@/session/messageOf'
import { errorText } from '../errorText'

/** A failure in the user's words, with the avatar's own limits where a file breaks them. */
export function avatarErrorText(error: unknown, avatar: AvatarStore, locale: string) {
  switch (messageOf(error)) {
    case 'INVALID_IMAGE':
      return localizedMessage('avatar.invalidImage', locale, { size: IMAGE_LIMIT.megabytes })
    case 'INVALID_AUDIO':
      return localizedMessage('avatar.invalidAudio', locale, { size: avatar.maxAudioSizeMB })
    case 'BUSY':
      return localizedMessage('avatar.waitForSubmission', locale)
    default:
      return errorText(error, locale)
  }
}
