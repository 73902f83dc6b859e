import { shallowReactive, shallowRef } from 'vue'
import { isLocale, STORED_LOCALE_KEY, type Locale, type TextRows } from './locale'

export type { Locale } from './locale'

/** Gives a key's text in the language that is shown. */
export type Translate = (key: string, params?: Record<string, unknown>) => string

/** One language's texts: dotted message keys and flat keys of the shell. */
interface TextSection {
  messages: Map<string, string>
  flat: Map<string, string>
}

/** The languages fetched so far; the default language is fetched beside the code, the other at rest. */
const sections = shallowReactive(new Map<string, TextSection>())

const loaders: Record<Locale, () => Promise<{ default: TextRows }>> = {
  'zh-CN': () => import('virtual:texts/zh-CN'),
  'en-US': () => import('virtual:texts/en-US'),
}

/** The language that the screens are shown in. */
export const appLocale = shallowRef<Locale>('zh-CN')

export function storedLocale(): Locale {
  const stored = localStorage.getItem(STORED_LOCALE_KEY)
  return isLocale(stored) ? stored : 'zh-CN'
}

/** Fetches a language's texts once; a failed fetch may be tried again. */
export async function loadTexts(locale: Locale) {
  if (sections.has(locale)) return
  const { default: rows } = await loaders[locale]()
  sections.set(locale, { messages: new Map(rows.messages), flat: new Map(rows.flat) })
}

/** The text of a dotted message key, each "{name}" filled with the parameter of that name; the key when missing. */
export function localizedMessage(key: string, locale: string, params: Record<string, unknown> = {}) {
  let text = sections.get(locale)?.messages.get(key) ?? sections.get('zh-CN')?.messages.get(key) ?? key
  for (const [name, value] of Object.entries(params)) text = text.replaceAll(`{${name}}`, () => String(value))
  return text
}

/** The texts of a numbered run of keys, in the order of their numbers. */
export function localizedMessageList(prefix: string, locale: string) {
  const section = sections.get(locale) ?? sections.get('zh-CN')
  const start = `${prefix}.`
  return [...(section?.messages ?? [])]
    .filter(([key]) => key.startsWith(start))
    .map(([key, text]) => ({ number: Number(key.slice(start.length)), text }))
    .toSorted((a, b) => a.number - b.number || 0)
    .map((item) => item.text)
}

/** The text of a flat key of the shell; the key when missing. */
export function lookupText(key: string, locale: string) {
  return sections.get(isLocale(locale) ? locale : 'zh-CN')?.flat.get(key) ?? key
}

/** The word that follows an amount of credits. */
export function creditsUnit(amount: number | undefined, locale: string) {
  return lookupText(amount === 1 ? 'oneCredit' : 'credits', locale)
}

/** The text of a dotted or a flat key, for callers that hold both kinds. */
export function textOf(key: string, locale: string, params?: Record<string, unknown>) {
  return key.includes('.') ? localizedMessage(key, locale, params) : lookupText(key, locale)
}
