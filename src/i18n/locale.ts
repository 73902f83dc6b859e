export type Locale = 'zh-CN' | 'en-US'

export const STORED_LOCALE_KEY = 'wb-locale'
