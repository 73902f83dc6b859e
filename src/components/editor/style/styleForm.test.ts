import { expect, test } from 'vitest'
import { SUBTITLE_TEMPLATES } from '@/services/editor/subtitleTemplates'
import { DEFAULT_SUBTITLE_STYLE } from '@/services/editor/textStyles'
import { presetFrame } from './framePresets'
import { activeTemplate, withTemplate } from './styleForm'

test('the first template that fits a style is the marked one, also after a save wrote empty fields', () => {
  const picked = withTemplate(
    DEFAULT_SUBTITLE_STYLE,
    SUBTITLE_TEMPLATES.find(({ id }) => id === 'termHighlight')!,
  )
  expect(activeTemplate(picked)?.id).toBe('classicWhite')
  expect(activeTemplate(Object.assign({ paddingX: null }, picked))?.id).toBe('classicWhite')
  expect(activeTemplate({ ...picked, color: '#123456' })).toBeUndefined()
})

test.each([
  [0.8, 0, 0, [0.04, 0.04]],
  [0.8, 2, 1, [0.1, 0.81]],
  [0.8, 1, 1, [0.1, 0.425]],
  [0.98, 0, 0, [0.02, 0.04]],
  [0.98, 0, 2, [0, 0.04]],
])('a box %d wide stands in row %i, column %i at %j', (w, row, column, place) => {
  const { x, y } = presetFrame({ x: 0, y: 0, w, h: 0.15 }, row, column, 1920, 1080)
  expect([x, y]).toEqual(place.map((share) => expect.closeTo(share)))
})
