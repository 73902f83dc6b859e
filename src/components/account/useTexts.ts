import { textOf, type Translate } from '@/i18n/texts'

/** One lookup for flat and dotted keys, in the language that the screen is shown in. */
export function useTexts(locale: () => string): Translate {
  return (key, params) => textOf(key, locale(), params)
}
