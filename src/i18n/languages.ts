/** Three-letter codes that are read as two-letter ones. */
export const LANGUAGE_CODE_ALIASES: Record<string, string> = {
  zho: 'zh',
  cmn: 'zh',
  eng: 'en',
  jpn: 'ja',
  kor: 'ko',
  spa: 'es',
  por: 'pt',
  fra: 'fr',
  deu: 'de',
  rus: 'ru',
}

/** The languages of the tools, with their Chinese and English names. */
export const LANGUAGE_NAMES: Record<string, [zh: string, en: string]> = {
  zh: ['中文', 'Chinese'],
  en: ['英语', 'English'],
  ja: ['日语', 'Japanese'],
  ko: ['韩语', 'Korean'],
  es: ['西班牙语', 'Spanish'],
  pt: ['葡萄牙语', 'Portuguese'],
  th: ['泰语', 'Thai'],
  vi: ['越南语', 'Vietnamese'],
  id: ['印尼语', 'Indonesian'],
  ar: ['阿拉伯语', 'Arabic'],
  fr: ['法语', 'French'],
  de: ['德语', 'German'],
  ru: ['俄语', 'Russian'],
}

/** The name to show for a language code; empty when none is known, so that the caller can show its own text. */
export function languageDisplayName(code: string | null | undefined, locale = 'zh-CN') {
  const given = (code ?? '').trim().toLowerCase()
  const language = LANGUAGE_CODE_ALIASES[given] ?? given
  if (!language) return ''
  const names = LANGUAGE_NAMES[language] ?? LANGUAGE_NAMES[language.split('-')[0]!]
  if (names) return names[/^zh/i.test(locale) ? 0 : 1]
  return browserLanguageName(language, locale)
}

function browserLanguageName(language: string, locale: string) {
  try {
    const name = new Intl.DisplayNames(locale, { type: 'language', fallback: 'none' }).of(language) ?? ''
    return name.toLowerCase() === language ? '' : name
  } catch {
    return ''
  }
}
