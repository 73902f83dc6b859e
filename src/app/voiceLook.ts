import type { Locale } from '@/i18n/texts'
import type { VoiceRecord } from '@/session/records'

const TONES = 10

export function voiceName({ name, nameEn }: VoiceRecord, locale: Locale) {
  return (locale === 'en-US' && nameEn) || name
}

/** The class of a voice's own colours, the same on every screen. */
export function voiceTone({ id, name }: Pick<VoiceRecord, 'id' | 'name'>) {
  let hash = 0
  for (const unit of (id || name).split('')) hash = (Math.imul(31, hash) + unit.charCodeAt(0)) >>> 0
  return `voice-tone-${hash % TONES}`
}
