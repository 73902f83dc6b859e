import { languageDisplayName } from './languages'

/** The languages that the canvas translates into, in the order it offers them. */
export const CANVAS_TARGET_LANGUAGES = [
  'en',
  'es',
  'pt',
  'ja',
  'ko',
  'th',
  'vi',
  'id',
  'ar',
  'fr',
  'de',
  'ru',
]

/** The steps of a canvas that translate. */
export const TRANSLATE_CAPABILITIES = new Set([
  'video.translate',
  'subtitle.translate',
  'multispeaker.translate',
])

interface LanguageParameters {
  originalLang?: unknown
  sourceLang?: unknown
}

/** The language that a step translates from; none while the service has to detect it. */
export function sourceLanguageOf(parameters?: LanguageParameters | null) {
  const language = parameters?.originalLang ?? parameters?.sourceLang
  const code = typeof language === 'string' ? language.trim().toLowerCase() : ''
  return code && code !== 'auto' ? code : undefined
}

/** The target languages without those that are spoken already. */
export function targetLanguagesExcept(codes: (string | null | undefined)[] = []) {
  const spoken = new Set(codes.map((code) => code?.toLowerCase()))
  return CANVAS_TARGET_LANGUAGES.filter((code) => !spoken.has(code))
}

/** The name of a language; a code without one stands for itself. */
export function canvasLanguageName(code?: string | null, locale = 'zh-CN') {
  if (!code?.trim()) return ''
  return languageDisplayName(code, locale) || code
}
