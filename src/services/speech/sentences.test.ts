import { expect, test } from 'vitest'
import {
  nextToneId,
  normalizeToneMarkers,
  sentenceStarts,
  snapToSentence,
  splitSentences,
  toneRunCount,
  toneSpansIfSupported,
  type ToneEmotion,
} from './sentences'

const marker = (offset: number, emotion: ToneEmotion) => ({ id: nextToneId(), offset, emotion })

test.each([
  ['', []],
  ['你好！再见。', ['你好！', '再见。']],
  ['真的！？', ['真的！', '？']],
  ['他说“走吧。”  好的', ['他说“走吧。”  ', '好的']],
  ['Pay 3.50 to a.b now. (Yes.) End.', ['Pay 3.50 to a.b now. ', '(Yes.) ', 'End.']],
  ['Well... fine', ['Well... ', 'fine']],
  ['今晚8:00开始，只要1,299元', ['今晚8:00开始，', '只要1,299元']],
])('%j is cut into its clauses', (text, clauses) => {
  expect(splitSentences(text)).toEqual(clauses)
  expect(sentenceStarts(text)).toHaveLength(Math.max(1, clauses.length))
})

test('an offset snaps back to the start of its clause', () => {
  expect([-1, 0, 2, 3, 5].map((offset) => snapToSentence('你好！再见。', offset))).toEqual([0, 0, 0, 3, 3])
})

test('spans follow the markers only for a voice that supports them', () => {
  const text = 'One. Two. Three.'
  const markers = [marker(10, 'sad'), marker(5, 'happy'), marker(0, 'calm'), marker(99, 'angry')]
  const spans = toneSpansIfSupported(true, text, 'neutral', markers)!
  expect(spans).toEqual([
    { text: 'One. ', emotion: 'neutral' },
    { text: 'Two. ', emotion: 'happy' },
    { text: 'Three.', emotion: 'sad' },
  ])
  expect(toneSpansIfSupported(1, text, 'neutral', markers)).toBeUndefined()
  expect(toneSpansIfSupported(true, text, 'neutral', [marker(0, 'calm')])).toBeUndefined()
})

test('runs count changes of emotion, not spans', () => {
  const spans = [
    { text: 'a' },
    { text: 'b', emotion: 'happy' as const },
    { text: ' ', emotion: 'sad' as const },
    { text: 'c', emotion: 'happy' as const },
    { text: 'd', emotion: 'neutral' as const },
  ]
  expect(toneRunCount(spans)).toBe(3)
})

test('of the markers at one place the later counts, and none outside the text', () => {
  const markers = [
    marker(5, 'sad'),
    marker(5, 'calm'),
    marker(0, 'angry'),
    marker(8, 'angry'),
    marker(3, 'happy'),
  ]
  expect(normalizeToneMarkers('One! Two', markers)).toMatchObject([
    { offset: 3, emotion: 'happy' },
    { offset: 5, emotion: 'calm' },
  ])
})
