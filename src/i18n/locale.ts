export type Locale = 'zh-CN' | 'en-US'

/** One language's texts as they are fetched: each key with its text. */
export interface TextRows {
  messages: [key: string, text: string][]
  flat: [key: string, text: string][]
}

export const STORED_LOCALE_KEY = 'wb-locale'
