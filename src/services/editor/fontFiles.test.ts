import { existsSync, readFileSync } from 'node:fs'
import { inflateSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { fontCoverage } from '@/platform/media-engine/text/fontCoverage'
import fontFiles from './fontFiles.json'

test('every font that a job can name is packaged, with its licence', () => {
  expect(JSON.parse(readFileSync('public/static/editor-fonts/manifest.json', 'utf8'))).toEqual(fontFiles)
  const needed = fontFiles.flatMap(({ path }) => [path, path.replace(/-[47]00-.*/, '-LICENSE.txt')])
  expect(needed.filter((path) => !existsSync(`public${path}`))).toEqual([])
})

test.each([
  ['Noto Sans SC', 'A，字體喆𬭚', '한'],
  ['Noto Sans JP', 'あ働々', '们'],
  ['Noto Sans KR', '한똠', '漢'],
  ['Noto Serif Thai', 'สวัสดี', '2'],
])('%s has %s and leaves %s to the next font', (name, has, lacks) => {
  const { path } = fontFiles.find(({ family }) => family === name)!
  const covers = fontCoverage(new Uint8Array(inflateSync(readFileSync(`public${path}`))).buffer)
  expect(Array.from(has + lacks).filter((letter) => covers(letter.codePointAt(0)!))).toEqual(Array.from(has))
})
