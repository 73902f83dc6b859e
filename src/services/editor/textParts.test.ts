import { expect, test } from 'vitest'
import type { TextPart } from './project'
import { editTextParts, joinSubtitleText, mergeTextParts, partsText, splitTextParts } from './textParts'

const part = (id: string, start: number, text: string): TextPart => ({
  id,
  start,
  end: start + text.length,
  text,
})
const HELLO = part('u1', 0, 'Hello')
const WORLD = part('u2', 0, 'world')

test.each([
  ['Hello.', 'World', 'Hello. World'],
  ['Hello', '(world)', 'Hello (world)'],
  ['Hello ', 'World', 'Hello World'],
  ['你好。', '世界', '你好。世界'],
  ['ひらがな', '漢字', 'ひらがな漢字'],
  ['コーヒー', '豆', 'コーヒー 豆'],
  ['中文', 'abc', '中文 abc'],
  ['안녕', '세계', '안녕 세계'],
  ['Hi', '!', 'Hi!'],
  ['...', 'abc', '...abc'],
])('"%s" and "%s" join as "%s"', (left, right, joined) => expect(joinSubtitleText(left, right)).toBe(joined))

test.each([
  [0, [], [HELLO, WORLD]],
  [3, [part('u1', 0, 'Hel')], [part('u1', 3, 'lo'), WORLD]],
  [5, [HELLO], [WORLD]],
  [6, [HELLO], [WORLD]],
])('"Hello world" splits at %i', (offset, left, right) => {
  expect(splitTextParts([HELLO, WORLD], offset)).toEqual([left, right])
  expect(partsText([...left, ...right])).toBe('Hello world')
})

test.each([
  ['Hello there world', 'Hello', 'there world'],
  ['Hi world', 'Hi', 'world'],
  ['Helloworld', 'Helloworld', ''],
])('"Hello world" edited to "%s" keeps its offsets', (text, first, second) => {
  expect(editTextParts([HELLO, WORLD], text)).toEqual([
    { ...HELLO, text: first },
    { ...WORLD, text: second },
  ])
})

test.each([
  [HELLO, part('u1', 3, 'lo wo'), [part('u1', 0, 'Hello wo')]],
  [part('u1', 3, 'lo wo'), HELLO, [part('u1', 0, 'Hello wo')]],
  [HELLO, part('u1', 5, ' wo'), [part('u1', 0, 'Hello wo')]],
  [HELLO, part('u1', 1, 'el'), [HELLO]],
  [HELLO, part('u1', 6, 'wo'), [HELLO, part('u1', 6, 'wo')]],
])('%o merges with %o', (first, second, merged) => expect(mergeTextParts([first], [second])).toEqual(merged))
