import { expect, test } from 'vitest'
import { SUBTITLE_TEMPLATES } from '@/services/editor/subtitleTemplates'
import type { TextStyle } from '@/services/editor/textStyle'
import { DEFAULT_OVERLAY_STYLE, DEFAULT_SUBTITLE_STYLE } from '@/services/editor/textStyles'
import { presetFrame } from './framePresets'
import { activeTemplate, withTemplate } from './styleForm'

const pick = (style: TextStyle, name: string) =>
  withTemplate(
    style,
    SUBTITLE_TEMPLATES.find(({ id }) => id === name)!,
  )

test('the first template that fits a style is the marked one, also after a save wrote empty fields', () => {
  const picked = pick(DEFAULT_SUBTITLE_STYLE, 'termHighlight')
  expect(activeTemplate(picked)?.id).toBe('classicWhite')
  expect(activeTemplate(Object.assign({ paddingX: null }, picked))?.id).toBe('classicWhite')
  expect(activeTemplate({ ...picked, color: '#123456' })).toBeUndefined()
})

test('a template that was only tried leaves no glow, and a shadow of the user’s own stays', () => {
  const glowing = pick(DEFAULT_SUBTITLE_STYLE, 'neonGlow')
  expect(pick(glowing, 'classicWhite')).toEqual(pick(DEFAULT_SUBTITLE_STYLE, 'classicWhite'))
  expect(pick(DEFAULT_OVERLAY_STYLE, 'classicWhite').shadow).toEqual(DEFAULT_OVERLAY_STYLE.shadow)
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
