import type { ParamForm } from './paramForm'

export const VOICE_CLONE = 'VOICE_CLONE'

/** The parameter that names the language a step speaks. */
const LANGUAGE_KEYS: Record<string, string> = { 'audio.tts': 'lang', 'video.translate': 'destLang' }

/** The id of a library voice; none for any other value. */
export function normalizeTimbreId(value: unknown) {
  return /^[1-9]\d{0,18}$/.test(String(value)) ? String(value) : undefined
}

export const supportsInstantClone = ({ capability }: ParamForm) => capability === 'video.translate'

/** The language that a voice has to speak; none while any will do. */
export function voiceLanguage({ capability, params }: ParamForm) {
  const language = params[LANGUAGE_KEYS[capability] ?? '']
  const code = typeof language === 'string' ? language.trim() : ''
  return code && code !== 'auto' ? code : undefined
}
