import { readFileSync } from 'node:fs'

const range = (first, last) => Array.from({ length: last - first + 1 }, (_, index) => first + index)

/** The characters of a two-byte encoding from one code to another. */
function decoded(encoding, first, last) {
  const decoder = new TextDecoder(encoding)
  const lowestTrail = encoding === 'big5' ? 0x40 : 0xa1
  return range(first, last)
    .filter((code) => code % 256 >= lowestTrail)
    .map((code) => decoder.decode(Uint8Array.of(code >> 8, code % 256)))
    .join('')
}

/** The 8,105 characters of the Table of General Standard Chinese Characters, as Unihan's kTGH lists them. */
const standard = readFileSync(new URL('standardHan.txt', import.meta.url), 'utf8')

const HAN = {
  // GB2312 and the common characters of Big5.
  SC: standard + decoded('gbk', 0xb0a1, 0xf7fe) + decoded('big5', 0xa440, 0xc67e),
  // JIS X 0208.
  JP: decoded('euc-jp', 0xa1a1, 0xf4a6),
  KR: '',
}

const everythingElse = range(0x20, 0x1ffff)
  .map((code) => String.fromCodePoint(code))
  .filter((letter) => letter < '\u3400' || !/[\p{Ideographic}\p{Cs}]/u.test(letter))
  .join('')

/** What a Chinese, Japanese or Korean font keeps: the Han characters in common use, and all that is not Han. */
export const keptCharacters = (han) => everythingElse + HAN[han]

const SAMPLE_KEYS = /^videoEditor\.(styleTemplates\..+\.sample|fontNames\..+)$|^editorStylePreview$/
const GREETINGS = '你好 こんにちは 안녕하세요 مرحبا สวัสดี नमस्ते নমস্কার'

/** What the style form shows of a font. */
export function sampleCharacters() {
  const rows = ['videoEditor', 'flat'].flatMap((name) =>
    JSON.parse(readFileSync(new URL(`../../src/i18n/texts/${name}.json`, import.meta.url), 'utf8')),
  )
  const texts = rows.flatMap(([key, ...languages]) => (SAMPLE_KEYS.test(key) ? languages : []))
  return texts.join('') + GREETINGS + String.fromCodePoint(...range(0x20, 0x7e))
}
