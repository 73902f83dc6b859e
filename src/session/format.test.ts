import { expect, test } from 'vitest'
import { durationText, fileSize, sizeText } from './format'

test.each([
  [1023, '1023 B', '0.0 MB'],
  [1024, '1.0 KB', '0.0 MB'],
  [1024 ** 2, '1.0 MB', '1.0 MB'],
  [1024 ** 3, '1.0 GB', '1.0 GB'],
])('%i bytes are %s, as media %s', (bytes, file, media) => {
  expect([fileSize(bytes), sizeText(bytes)]).toEqual([file, media])
})

test.each([
  ['61.9', '01:01'],
  [3600, '60:00'],
  [6000, '100:00'],
  ['', '—'],
])('a length of %j is %s', (timeSpan, text) => expect(durationText(timeSpan)).toBe(text))
