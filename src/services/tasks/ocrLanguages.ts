type Script = 'latin' | 'japanese' | 'han'

/** A language whose on-screen subtitles can be read. */
interface OcrLanguage {
  code: string
  name: string
  script: Script
  /** Other names of the language, in lower case. */
  aliases: string[]
  /** What the reading misses. */
  limitation?: string
}

const SCRIPT_SUBTAGS: Record<Script, string[]> = {
  latin: ['latn'],
  japanese: ['jpan', 'hrkt', 'hira', 'kana', 'hani'],
  han: ['hans', 'hant', 'hani'],
}

/** Written in Latin script unless something else is said. */
const LANGUAGES: [code: string, name: string, more?: Partial<OcrLanguage>][] = [
  ['af', 'Afrikaans'],
  ['az', 'Azerbaijani (Latin)'],
  ['bs', 'Bosnian (Latin)'],
  ['ca', 'Catalan'],
  ['cs', 'Czech'],
  ['da', 'Danish'],
  ['de', 'German', { aliases: ['german'] }],
  ['en', 'English'],
  ['es', 'Spanish'],
  ['et', 'Estonian'],
  ['eu', 'Basque'],
  ['fi', 'Finnish'],
  ['fr', 'French', { aliases: ['french'] }],
  ['ga', 'Irish'],
  ['gl', 'Galician'],
  ['hr', 'Croatian'],
  ['hu', 'Hungarian'],
  ['id', 'Indonesian'],
  ['is', 'Icelandic'],
  ['it', 'Italian'],
  [
    'ja',
    'Japanese',
    {
      script: 'japanese',
      aliases: ['japan', 'jp'],
      limitation:
        'Partial coverage: historic kana U+3090 and U+30F1 are absent; modern proper names or brands may contain them.',
    },
  ],
  ['ku', 'Kurdish (Latin)'],
  ['la', 'Latin'],
  ['lb', 'Luxembourgish'],
  ['lt', 'Lithuanian'],
  ['lv', 'Latvian'],
  ['mi', 'Maori'],
  ['ms', 'Malay'],
  ['mt', 'Maltese'],
  [
    'nl',
    'Dutch',
    {
      limitation:
        'Partial coverage: emphatic ij with combining acute on j cannot be emitted; ordinary Dutch letters remain available.',
    },
  ],
  ['no', 'Norwegian', { aliases: ['nb', 'nn'] }],
  ['oc', 'Occitan'],
  ['pl', 'Polish'],
  ['pt', 'Portuguese'],
  ['rm', 'Romansh'],
  ['ro', 'Romanian'],
  ['sr', 'Serbian (Latin)', { aliases: ['rs-latin'] }],
  ['sk', 'Slovak'],
  ['sl', 'Slovenian'],
  ['sq', 'Albanian'],
  ['sv', 'Swedish'],
  ['sw', 'Swahili'],
  ['tl', 'Tagalog / Filipino', { aliases: ['fil'] }],
  ['tr', 'Turkish'],
  ['zh', 'Chinese (Simplified and Traditional)', { script: 'han', aliases: ['ch', 'chinese-cht'] }],
]

export const OCR_LANGUAGES: OcrLanguage[] = LANGUAGES.map(([code, name, more]) => ({
  code,
  name,
  script: 'latin',
  aliases: [],
  ...more,
}))

/** Every code and alias with its language. */
export const OCR_LANGUAGE_INDEX = new Map(
  OCR_LANGUAGES.flatMap((language) => [language.code, ...language.aliases].map((key) => [key, language])),
)

/** The code of the supported language that a language tag names. */
export function ocrLanguageCode(tag: string | null | undefined) {
  const key = (tag ?? '').trim().toLowerCase().replaceAll('_', '-')
  const exact = OCR_LANGUAGE_INDEX.get(key)
  if (exact) return exact.code
  const [primary = '', ...subtags] = key.split('-')
  const language = OCR_LANGUAGE_INDEX.get(primary)
  return language && subtags.every((subtag) => fits(subtag, language.script)) ? language.code : undefined
}

export function isOcrLanguage(tag: string | null | undefined) {
  return ocrLanguageCode(tag) !== undefined
}

/** Four letters name a script, which has to be one that is read. */
function fits(subtag: string, script: Script) {
  if (/^[a-z]{4}$/.test(subtag)) return SCRIPT_SUBTAGS[script].includes(subtag)
  return /^[a-z\d]{2,8}$/.test(subtag)
}
