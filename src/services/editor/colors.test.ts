import { expect, test } from 'vitest'
import { hexToHsv, hsvToRgba, normalizeColor } from './colors'

test.each([
  [' #ABC ', '#aabbccff'],
  ['#abc8', '#aabbcc88'],
  ['#3a7f10', '#3a7f10ff'],
  ['rgba(255, 0, 128, 0.5)', '#ff008080'],
  ['rgb(100%, 0%, 300, 20%)', '#ff00ff33'],
  ['transparent', '#00000000'],
])('"%s" is %s, also after a way through the picker', (color, normal) => {
  expect(normalizeColor(color)).toBe(normal)
  expect(normalizeColor(hsvToRgba(hexToHsv(color)))).toBe(normal)
})

test.each(['#12345', 'red', 'rgb(1, 2)', 'rgb(1, 2, x)', ''])('"%s" is no colour', (color) => {
  expect(() => normalizeColor(color)).toThrow('EDITOR_COLOR_UNSUPPORTED')
})

test('the picker wraps its hue and limits its alpha', () => {
  expect(hsvToRgba({ h: -120, s: 1, v: 1, a: 1.7 })).toBe('rgba(0,0,255,1.000)')
})
