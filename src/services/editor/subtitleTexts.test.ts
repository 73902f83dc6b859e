import { expect, test } from 'vitest'
import { resolveTargetDisplayCues } from './displayCues'
import { generateSrt, type SrtItem } from './generateSrt'
import { subtitleCharacterBudget, subtitleSegmentCuts } from './subtitleSegmentation'

const cue = (bg: number, eg: number, line: string) => ({ bg, eg, lines: [line] })
const PIECES = [cue(0, 1000, 'Hello'), cue(1000, 3000, 'world')]

test.each([
  [
    'are stretched to the row',
    PIECES,
    'Hello world',
    9000,
    [cue(5000, 6333, 'Hello'), cue(6333, 9000, 'world')],
  ],
  [
    'become one when too short',
    PIECES,
    'Hello world',
    5020,
    [{ bg: 5000, eg: 5020, lines: ['Hello', 'world'] }],
  ],
  ['do not count for another text', PIECES, 'Hello, world', 9000, undefined],
  ['do not count with a gap', [PIECES[0]!, cue(1200, 2000, 'world')], 'Hello world', 9000, undefined],
])('timed pieces %s', (_, cues, text, eg, shown) => {
  expect(resolveTargetDisplayCues(cues, text, 5000, eg, text)).toEqual(shown)
})

test('a subtitle file is in order, and numbers only what it shows', () => {
  const items: SrtItem[] = [
    { originalText: { text: ['La', 'te'] }, timeRange: [3_723_004.6, 360_000_000] },
    { originalText: { text: 'Hidden' }, originalDisplayCues: [], timeRange: [5, 9] },
    { originalText: { text: 'Backwards' }, timeRange: [9, 5] },
    { originalText: { text: 'Early' }, timeRange: [-5, 2500] },
  ]
  expect(generateSrt(items, 'original')).toBe(
    '1\n00:00:00,000 --> 00:00:02,500\nEarly\n\n2\n01:02:03,005 --> 100:00:00,000\nLate\n',
  )
})

test.each([
  ['zh', 864, 38],
  ['en', 864, 64],
  ['ja', 0, 40],
  ['fr', 1, 8],
])('in %s a box of %i px holds %i characters', (language, width, budget) => {
  expect(subtitleCharacterBudget(language, width, 45)).toBe(budget)
})

test('the assistant may only add breaks and change white space', () => {
  const text = 'Hi 😀 world. How are you?'
  expect(subtitleSegmentCuts(text, ['Hi😀 world.', ' How  are', 'you?'])).toEqual([13, 21])
  expect(() => subtitleSegmentCuts(text, ['Hi 😀 world.', 'How are'])).toThrow('lost text')
  expect(() => subtitleSegmentCuts(text, ['Hi 😀 world.', 'Who are you?'])).toThrow('changed text')
  expect(() => subtitleSegmentCuts(text, ['Hi 😀 world. How are you', '?'])).toThrow(
    'invalid subtitle segments',
  )
  expect(() => subtitleSegmentCuts(text, [text])).toThrow('invalid subtitle segments')
})
