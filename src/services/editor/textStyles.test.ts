import { expect, test } from 'vitest'
import { fontPath, fontStack } from './fonts'
import { applyTemplateStyle, DEFAULT_OVERLAY_STYLE, resolveTemplateFullStyle } from './textStyles'

test.each([
  ['WabelAutoSubtitle', 'ZH_tw', 'bold', 'noto-sans-sc-700'],
  ['WabelAutoSubtitle', 'zha', 'normal', 'noto-sans-400'],
  ['WabelAutoRound', 'vi', 'bold', 'baloo-2-700'],
  ['WabelAutoRound', 'ja-JP', 'normal', 'zen-maru-gothic-400'],
  ['WabelAutoDisplay', 'he', 'normal', 'noto-sans-arabic-400'],
  ['WabelAppBangers', 'zh', 'bold', 'bangers-400'],
  ['constructor', '', 'normal', 'noto-sans-400'],
])('%s in "%s", %s, is drawn with %s', (family, language, weight, file) => {
  expect(fontPath(fontStack(family, language), weight)).toContain(`/${file}-`)
})

test.each([
  [{}, [false, false, false]],
  [{ strokeColor: '#111' }, [true, false, false]],
  [{ strokeColor: '#111', backgroundColor: '#222' }, [true, true, false]],
  [{ shadowOffsetX: 0 }, [false, false, true]],
])('the template %j switches stroke, background and shadow to %j', (keys, switches) => {
  const { stroke, background, shadow } = resolveTemplateFullStyle(keys)
  expect([stroke.available, background.available, shadow.available]).toEqual(switches)
})

test('a template resets the padding and keeps what it does not name', () => {
  const style = { ...structuredClone(DEFAULT_OVERLAY_STYLE), paddingX: 3, verticalAlign: 'bottom' }
  applyTemplateStyle(style, { fontSize: 0, color: '#123', strokeColor: '#456' })
  expect(style).toEqual({
    ...DEFAULT_OVERLAY_STYLE,
    color: '#123',
    stroke: { available: true, color: '#456', width: 80 },
  })
})
