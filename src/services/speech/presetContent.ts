import { isChineseLanguage, languageKey } from './languageKey'
import type { SpeechContent } from './speechContent'
import type { SpeechExample } from './speechPresets'

/**
 * What an example changes in a draft whose voice speaks `languages`. Who reads Chinese gets it as the source of a
 * translation unless Chinese is spoken; everybody else gets a script.
 */
export function presetContent(
  example: SpeechExample,
  uiLocale: string,
  { mode, language }: SpeechContent,
  languages: string[],
): Partial<SpeechContent> {
  if (mode === 'direct' && isChineseLanguage(language)) return { text: example.zh }
  if (!isChineseLanguage(uiLocale)) return { mode: 'direct', text: example.en }
  const source = { mode: 'translate', originalText: example.zh, originalLanguage: 'zh', text: '' } as const
  if (mode === 'translate') return source
  const spoken = languages.find((code) => languageKey(code) === languageKey(language))
  return { ...source, language: spoken ?? language }
}
