import { expect, test } from 'vitest'
import { canvasLanguageName, sourceLanguageOf, targetLanguagesExcept } from './translationLanguages'

test.each([
  [{ originalLang: ' EN ', sourceLang: 'ja' }, 'en'],
  [{ originalLang: 'Auto ' }, undefined],
  [{ originalLang: '', sourceLang: 'ja' }, undefined],
  [{ sourceLang: 'ja' }, 'ja'],
  [null, undefined],
])('the source language of %o is %s', (parameters, code) => expect(sourceLanguageOf(parameters)).toBe(code))

test('a step offers every target language but the spoken one, by its name', () => {
  expect(targetLanguagesExcept()).toHaveLength(12)
  expect(targetLanguagesExcept(['EN', undefined])).toEqual(targetLanguagesExcept().slice(1))
  expect([canvasLanguageName('ja', 'en-US'), canvasLanguageName(' Q7 '), canvasLanguageName('  ')]).toEqual([
    'Japanese',
    ' Q7 ',
    '',
  ])
})
