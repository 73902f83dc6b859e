import { expect, test } from 'vitest'
import { ocrLanguageCode } from './ocrLanguages'

test.each([
  ['zh', ['ZH_hant_TW', 'chinese-cht', ' zh ']],
  ['ja', ['jp', 'ja-Hira']],
  ['sr', ['rs_latin', 'sr-Latn-RS']],
  ['tl', ['fil-PH']],
  ['no', ['nb-NO']],
  ['es', ['es-419']],
  [undefined, ['zh-Latn', 'sr-Cyrl', 'en-x', 'en--us', 'chinese', 'ko', '', '  ', undefined]],
])('subtitles in %s are read for %o', (code, tags) => {
  expect(tags.map((tag) => ocrLanguageCode(tag))).toEqual(tags.map(() => code))
})
