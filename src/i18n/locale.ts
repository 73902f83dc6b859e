/** What the app needs to know of each language beside its texts. */
const LANGUAGES = {
  'zh-CN': { code: 'zh', place: 0, service: 'zh-CN', website: '', chinese: true },
  'en-US': { code: 'en', place: 1, service: 'en', website: 'en/', chinese: false },
} as const satisfies Record<string, Language>

interface Language {
  /** Its column in tables with a name in each language. */
  code: string
  /** Its place in pairs of texts. */
  place: number
  /** How the service is asked for it. */
  service: string
  /** The folder of its pages on the website. */
  website: string
  /** Its readers are shown what the service has in Chinese only. */
  chinese: boolean
}

export type Locale = keyof typeof LANGUAGES

export const isLocale = (text: unknown): text is Locale => Object.keys(LANGUAGES).includes(String(text))

/** Chinese stands in for a language that the app doesn't have. */
export const languageOf = (locale: string) => LANGUAGES[isLocale(locale) ? locale : 'zh-CN']

type Maybe<T> = T | null | undefined

/** One of the two texts that the service keeps of a thing. */
export function localizedText(chinese: Maybe<string>, english: Maybe<string>, locale = 'zh-CN') {
  return !languageOf(locale).chinese && english?.trim() ? english : (chinese ?? '')
}

/** One language's texts as they are fetched: each key with its text. */
export interface TextRows {
  messages: [key: string, text: string][]
  flat: [key: string, text: string][]
}

export const STORED_LOCALE_KEY = 'wb-locale'
