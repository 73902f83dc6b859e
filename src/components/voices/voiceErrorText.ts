import { errorText } from '@/app/errorText'
import { lookupText } from '@/i18n/texts'

const VOICE_ERROR_KEYS = new Map([
  ['INVALID_NAME', 'voiceNameInvalid'],
  ['VOICE_NOT_OWNED', 'voiceNotOwned'],
])

/** Why an action of the voice library failed, in the user's words. */
export function voiceErrorText(message: string, locale: string) {
  const key = VOICE_ERROR_KEYS.get(message)
  return key ? lookupText(key, locale) : errorText(message, locale)
}
