/*
 * Checks by example where wrapped lines may break in several scripts, and which letter settles a
 * text's direction.
 */
import { expect, test } from 'vitest'
import { runsRightToLeft, wrapText } from './wrapText'

// Room is counted in UTF-16 units: a family emoji has eight, overflows a room of 2, yet stays
// whole because graphemes are never split.
test.each([
  ['one two, three\n\nfour', 8, ['one two,', 'three', '', 'four']],
  ['well-known at 3.50', 8, ['well-', 'known at', '3.50']],
  ['a verylongword b', 8, ['a verylo', 'ngword b']],
  ['今天天气，很好', 4, ['今天天', '气，很好']],
  ['他说了（好）', 4, ['他说了', '（好）']],
  ['我用iPhone拍', 7, ['我用', 'iPhone拍']],
  ['สวัสดีครับ', 8, ['สวัสดี', 'ครับ']],
  ['안녕하세요 여러분', 7, ['안녕하세요', '여러분']],
  ['👩‍👩‍👧👩‍👩‍👧', 2, ['👩‍👩‍👧', '👩‍👩‍👧']],
])('%j breaks after at most %i characters', (text, room, lines) => {
  expect(wrapText(text, (line) => line.length <= room)).toEqual(lines)
})

// Digits and punctuation, even an Arabic comma, are skipped; the first letter decides.
test.each([
  ['2026: مرحبا OK', true],
  ['OK مرحبا', false],
  ['، OK', false],
])('%s runs from right to left: %s', (text, wanted) => expect(runsRightToLeft(text)).toBe(wanted))
