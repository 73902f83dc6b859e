/*
 * Checks translate against the app's own examples and against mixed texts.
 */
import { expect, test } from 'vitest'
import { SPEECH_PRESETS } from '../../src/services/speech/speechPresets.ts'
import { translate } from './translate.ts'

test.each(SPEECH_PRESETS)('the example $key is translated both ways', ({ example: { zh, en } }) => {
  expect(translate(zh, 'zh', 'en')).toBe(en)
  expect(translate(en, 'en', 'zh')).toBe(zh)
})

// In turn: known clauses with their line breaks, an unknown sentence, a language missing from the
// row, which falls back to English, and a blank text.
test.each([
  ['你好，很高兴认识你！\n\n再见', 'es', 'Hola, Mucho gusto!\n\nAdiós.'],
  ['谢谢。只卖 9.9 元。', 'en', 'Thank you. [en] 只卖 9.9 元。'],
  ['每一盏都享有两年质保。', 'fr', '[fr] Every lamp comes with a two-year warranty.'],
  [' ', 'en', ''],
])('%j in %s is %j', (text, language, translation) => {
  expect(translate(text, 'zh', language)).toBe(translation)
})
