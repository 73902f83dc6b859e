import { KNOWN_SENTENCES, type Translations } from './knownSentences.ts'

const SENTENCE = /.+?(?:[。！？!?]+|\.(?=\s|$)|$)\s*/gmsu
const CLAUSE = /.+?(?:[，,；;]|$)\s*/gsu
const FINAL_MARKS = /[。！？!?.，,；;\s]+$/u
/** Languages that are written without blanks between their sentences. */
const UNSPACED = ['zh', 'ja']
const WIDE_MARKS: Record<string, string> = { '.': '。', ',': '，', '!': '！', '?': '？', ';': '；' }

const known = new Map<string, Translations>()
const keyOf = (text: string) => text.toLowerCase().replace(/[\p{P}\s]/gu, '')
const languageOf = (code: string) => code.toLowerCase().split('-')[0]!

/** Teaches the service sentences: each row says one thing, by language code. */
export function addTranslations(rows: Translations[]) {
  for (const row of rows) for (const sentence of Object.values(row)) known.set(keyOf(sentence), row)
}
addTranslations(KNOWN_SENTENCES)

/**
 * A stand-in for translation. A known sentence or clause comes back in the language asked for. Anything else comes back
 * in English or as it was, behind the code of that language in brackets.
 */
export function translate(text: string, from: string, to: string) {
  return translateSentences(text, from, to).join('')
}

/** The translation sentence by sentence, each with the blank or the line break that follows it. */
export function translateSentences(text: string, from: string, to: string) {
  const language = languageOf(to)
  if (!text.trim()) return []
  if (languageOf(from) === language) return [text]
  const sentences = known.has(keyOf(text)) ? [text] : text.trim().match(SENTENCE)!
  return sentences.map((sentence, index) => {
    const lineBreaks = /\n\s*$/.exec(sentence)?.[0]
    const gap = index === sentences.length - 1 ? '' : (lineBreaks ?? gapIn(language))
    return translateSentence(sentence.trim(), language) + gap
  })
}

export const withoutFinalMarks = (text: string) => text.replace(FINAL_MARKS, '')

const gapIn = (language: string) => (UNSPACED.includes(language) ? '' : ' ')

function translateSentence(sentence: string, language: string) {
  const row = known.get(keyOf(sentence))
  if (row?.[language]) return row[language]
  const clauses = sentence.match(CLAUSE)!.map((clause) => translateClause(clause, language))
  if (clauses.every(Boolean)) return clauses.join(gapIn(language))
  return `[${language}] ${row?.en ?? sentence.replace(/^\[\w+\] /, '')}`
}

function translateClause(clause: string, language: string) {
  const words = known.get(keyOf(clause))?.[language]
  if (!words) return ''
  const given = clause.trim().at(-1)!
  const [narrow, wide] = Object.entries(WIDE_MARKS).find((marks) => marks.includes(given)) ?? ['', '']
  return withoutFinalMarks(words) + (UNSPACED.includes(language) ? wide : narrow)
}
