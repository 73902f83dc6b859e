import { expect, test } from 'vitest'
import { languageDisplayName } from './languages'

test.each([
  [' ENG ', 'en-US', 'English'],
  [' ENG ', undefined, '英语'],
  ['zh-TW', 'zh-Hant', '中文'],
  ['pt-br', 'en-US', 'Portuguese'],
  ['nl', 'en-US', 'Dutch'],
  ['auto', 'en-US', ''],
  ['not a code', 'en-US', ''],
  [null, 'en-US', ''],
])('the language %j in %s is "%s"', (code, locale, name) =>
  expect(languageDisplayName(code, locale)).toBe(name),
)
