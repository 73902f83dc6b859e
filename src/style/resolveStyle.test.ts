import { expect, test, vi } from 'vitest'
import {
  contextClass,
  cssLength,
  gapChildStyle,
  gridCellStyle,
  marginOf,
  mediaMatches,
  resolvedTextStyle,
  resolveStyle,
  STYLE_RULES,
  THEME_TOKENS,
  viewportLimits,
} from './resolveStyle'
import { bumpWindowVersion, windowVersion } from './windowSize'

test('the rule table only uses its own properties and known tokens', () => {
  const properties = new Set(STYLE_RULES.flatMap((rule) => Object.keys(rule.values)))
  expect(properties.size).toBe(17)
  const used = STYLE_RULES.flatMap(
    (rule) =>
      Object.values(rule.values)
        .join(' ')
        .match(/--[\w-]+/g) ?? [],
  )
  expect(used.filter((name) => !(name in THEME_TOKENS))).toEqual([])
})

test('modifiers win over what they modify, more specific rules over later ones', () => {
  expect(resolveStyle('filter-button filter-active')).toMatchObject({
    color: 'var(--wb-text-on-light-brand)',
    'font-weight': 'var(--wb-font-semibold)',
    'line-height': '44px',
  })
  expect(resolveStyle(['primary', { compact: true, soft: false }])['font-size']).toBe('var(--wb-text-sm)')
  expect(resolveStyle('agent-thinking text-button').color).toBe('var(--wb-text-secondary)')
  expect(resolveStyle('', ['native-sheet-body'])).toEqual({})
})

test('a descendant rule reaches past the levels between, and its class stands for it', () => {
  const ancestors = ['native-sheet', 'native-sheet-body', '']
  expect(resolveStyle('field-label', ancestors)['margin-top']).toBe('var(--wb-space-3)')
  expect(resolveStyle('field-label')['margin-top']).toBeUndefined()
  expect(resolveStyle('native-context-20')['margin-top']).toBe('var(--wb-space-3)')

  const selector = '.native-sheet .section-title'
  expect(contextClass(selector, 'native-context-15', 'section-title', ancestors)).toBe('native-context-15')
  expect(contextClass(selector, 'native-context-15', 'section-title', ['page-content'])).toBe('')
  expect(contextClass('.a:disabled', 'b', 'a', [])).toBe('')
  expect(contextClass('.a:disabled', 'b', 'a', [], true)).toBe('b')
})

test.each([
  ['var(--wb-space-3)', 12],
  ['48.5%', 48.5],
  ['-14px', -14],
  ['auto', 0],
  ['var(--wb-auth-tab-bottom)', 0],
])('the length of %s is %d', (text, length) => expect(cssLength(text)).toBe(length))

test('margins follow the shorthand, gaps and cells add to them', () => {
  expect(marginOf({ margin: 'var(--wb-space-3) 0' }, 'bottom')).toBe(12)
  expect(marginOf({ margin: '0 0 10px' }, 'bottom')).toBe(10)
  expect(marginOf({ margin: '0 0 10px' }, 'left')).toBe(0)

  expect(gapChildStyle('gap-small', [], 'full', false, true)).toEqual({
    marginRight: '8px',
    marginBottom: '8px',
    width: 'auto',
    alignSelf: 'stretch',
  })
  expect(gapChildStyle('bottom-action', [], 'primary', true, false)).toEqual({ marginLeft: '12px' })
  const cell = gridCellStyle('gap-small native-work-grid', [], 'native-work-card')
  expect(cell).toMatchObject({ width: '48.5%', paddingRight: '3.88px', marginRight: '4.12px' })
  expect(resolvedTextStyle('body-text').lineHeight).toBe('21px')
})

test('limits follow the window', () => {
  expect(viewportLimits(['native-sheet', ['support-message']], 360, 640)).toEqual({
    maxHeight: '544px',
    maxWidth: '295px',
  })
  expect(viewportLimits('work-cover-badge', 360, 640)).toEqual({ maxWidth: '46px' })
  expect(viewportLimits('work-cover-badge', 360, 640, true)).toEqual({ maxWidth: '206px' })
  expect(mediaMatches('(min-width: 360px) and (orientation: landscape)', 360, 640)).toBe(false)

  vi.stubGlobal('innerWidth', 640)
  const before = windowVersion.value
  bumpWindowVersion()
  bumpWindowVersion()
  expect(windowVersion.value).toBe(before + 1)
  vi.unstubAllGlobals()
})
