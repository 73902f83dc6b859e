import { toValue } from 'vue'
import { CONTEXT_CLASS_MAP } from './contextClasses'
import { frameSize, windowVersion } from './windowSize'
import rulesText from './rules.css?raw'
import tokensText from './tokens.css?raw'

type ClassInput = string | ClassInput[] | Record<string, unknown> | null | undefined
/** The classes of an element's ancestors, from the outermost to the parent. */
type AncestorInput = ClassInput[]
type ResolvedStyle = Readonly<Record<string, string>>
type ViewStyle = Record<string, string>

export interface StyleRule {
  selector: string
  values: Record<string, string>
  media: string
}

const declarations = (text: string) =>
  Object.fromEntries(
    [...text.matchAll(/([\w-]+):\s*([^;]+);/g)].map(([, name = '', value = '']) => [name, value.trim()]),
  )

const specificityOf = (selector: string) => selector.split('.').length - 1

function lightTokens() {
  const { 'color-scheme': _, ...tokens } = declarations(
    /\.theme-light \{([^}]*)\}/.exec(tokensText)?.[1] ?? '',
  )
  return tokens
}

// Marked pure, so that the page carries the tables only when a screen reads them.
/** The light theme's tokens, the source of every length. */
export const THEME_TOKENS: Readonly<Record<string, string>> = /* @__PURE__ */ lightTokens()

/** The rule table: the layout and text rules of the shared style sheet, in its order. */
export const STYLE_RULES: readonly StyleRule[] = /* @__PURE__ */ readRules(rulesText)

/** A descendant rule also stands, just ahead, under the class for it, as specific as the selector itself. */
function readRules(sheet: string): StyleRule[] {
  const contextOf = new Map(
    Object.entries(CONTEXT_CLASS_MAP).map(([name, selector]) => [selector, `.${name}`]),
  )
  const blocks = sheet.replace(/\/\*[^]*?\*\//g, '').matchAll(/([^{}]+)\{([^}]*)\}/g)
  return [...blocks].flatMap(([, text = '', body = '']) => {
    const selector = text.trim()
    const context = contextOf.get(selector)?.repeat(specificityOf(selector))
    const selectors = context ? [context, selector] : [selector]
    return selectors.map((one) => ({ selector: one, values: declarations(body), media: '' }))
  })
}

export function classList(input: ClassInput): string[] {
  if (typeof input === 'string') return input.split(/\s+/).filter(Boolean)
  if (Array.isArray(input)) return input.flatMap(classList)
  if (!input || typeof input !== 'object') return []
  return Object.keys(input).filter((name) => input[name] === true)
}

export function compoundMatches(compound: string, classes: string[]) {
  const names = [...compound.matchAll(/\.([\w-]+)/g)].map(([, name = '']) => name)
  return names.length > 0 && names.every((name) => classes.includes(name))
}

export function mediaMatches(media: string, width: number, height: number) {
  for (const [, bound, side, pixels] of media.matchAll(/(min|max)-(width|height)\s*:\s*(\d+)px/g)) {
    const length = side === 'width' ? width : height
    if (bound === 'min' ? length < Number(pixels) : length > Number(pixels)) return false
  }
  return !media.includes('orientation: landscape') || width > height
}

const compoundsOf = (selector: string) => selector.split(/[\s>]+/).filter(Boolean)

/** Whether the compounds fit the element and, going outwards, levels around it. */
function selectorMatches(compounds: string[], classes: string[], ancestors: string[][]) {
  const [last = '', ...outer] = compounds.toReversed()
  if (!compoundMatches(last, classes)) return false
  let level = ancestors.length
  return outer.every((compound) => {
    do level--
    while (level >= 0 && !compoundMatches(compound, ancestors[level] ?? []))
    return level >= 0
  })
}

const CACHE_LIMIT = 500
const cache = new Map<string, ResolvedStyle>()

/**
 * The winning declarations for an element of these classes inside these ancestors; shared, not to be changed. For views that
 * no style sheet reaches: the screens of this page are styled by the browser.
 */
export function resolveStyle(element: ClassInput, ancestors: AncestorInput = []): ResolvedStyle {
  const classes = classList(element)
  const levels = ancestors.map(classList)
  // Read so that render effects run again when the window changes.
  toValue(windowVersion)
  const { width, height } = frameSize()
  const key = JSON.stringify([classes, levels, width, height])
  const known = cache.get(key)
  if (known) return known

  const style: Record<string, string> = {}
  const winning: Record<string, number> = {}
  for (const rule of STYLE_RULES) {
    if (!mediaMatches(rule.media, width, height)) continue
    if (!selectorMatches(compoundsOf(rule.selector), classes, levels)) continue
    const specificity = specificityOf(rule.selector)
    for (const [property, value] of Object.entries(rule.values)) {
      if (specificity < (winning[property] ?? -1)) continue
      style[property] = value
      winning[property] = specificity
    }
  }
  if (cache.size > CACHE_LIMIT) cache.clear()
  cache.set(key, style)
  return style
}

const withTokens = (text: string, missing: string) =>
  text.replace(/var\((--[\w-]+)\)/g, (_, name: string) => THEME_TOKENS[name] ?? missing)

/** The number a length starts with, its tokens filled in. */
export function cssLength(value: string) {
  return Number.parseFloat(/^\s*-?(\d+\.?\d*|\.\d+)/.exec(withTokens(value, '0'))?.[0] ?? '0')
}

const SIDES = ['top', 'right', 'bottom', 'left'] as const
type Side = (typeof SIDES)[number]

export function marginOf(style: ResolvedStyle, side: Side) {
  const own = style[`margin-${side}`]
  if (own !== undefined) return cssLength(own)
  const parts = (style.margin ?? '0').split(/\s+(?![^(]*\))/)
  // One, two, three or four parts name the sides as CSS does.
  const index =
    [
      [0, 0, 0, 0],
      [0, 1, 0, 1],
      [0, 1, 2, 1],
      [0, 1, 2, 3],
    ][parts.length - 1]?.[SIDES.indexOf(side)] ?? 0
  return cssLength(parts[index] ?? '0')
}

const gapOf = (container: ClassInput, ancestors: AncestorInput) =>
  cssLength(resolveStyle(container, ancestors).gap ?? '0')

/** The margins that stand for a container's gap at one of its children. */
export function gapChildStyle(
  container: ClassInput,
  ancestors: AncestorInput,
  child: ClassInput,
  notFirst: boolean,
  wrapping: boolean,
): ViewStyle {
  const gap = gapOf(container, ancestors)
  if (gap === 0) return {}
  const style = resolveStyle(child, [...ancestors, container])
  if (style.position === 'absolute' || style.position === 'fixed') return {}
  if (wrapping) {
    return {
      marginRight: `${marginOf(style, 'right') + gap}px`,
      marginBottom: `${marginOf(style, 'bottom') + gap}px`,
      ...(style.width === '100%' && { width: 'auto', alignSelf: 'stretch' }),
    }
  }
  if (!notFirst) return {}
  return resolveStyle(container, ancestors)['flex-direction'] === 'row'
    ? { marginLeft: `${marginOf(style, 'left') + gap}px` }
    : { marginTop: `${marginOf(style, 'top') + gap}px` }
}

export function gapContainerStyle(container: ClassInput, ancestors: AncestorInput): ViewStyle {
  const style = resolveStyle(container, ancestors)
  const gap = gapOf(container, ancestors)
  const pull = gap === 0 ? '0px' : `${-gap}px`
  return {
    flexDirection: style['flex-direction'] ?? 'column',
    flexWrap: style['flex-wrap'] ?? 'nowrap',
    alignItems: style['align-items'] ?? 'stretch',
    justifyContent: style['justify-content'] ?? 'flex-start',
    flexGrow: '1',
    flexShrink: '1',
    minWidth: '0px',
    minHeight: '0px',
    width: 'auto',
    alignSelf: 'stretch',
    marginRight: pull,
    marginBottom: pull,
  }
}

export function gridCellStyle(container: ClassInput, ancestors: AncestorInput, cell: ClassInput): ViewStyle {
  const gap = gapOf(container, ancestors)
  const style = resolveStyle(cell, [...ancestors, container])
  const width = style.width ?? '100%'
  const padding = width.endsWith('%') ? (gap * cssLength(width)) / 100 : 0
  return {
    width,
    boxSizing: 'border-box',
    flexDirection: 'column',
    minWidth: '0px',
    paddingRight: `${padding}px`,
    marginRight: `${marginOf(style, 'right') + gap - padding}px`,
    marginBottom: `${marginOf(style, 'bottom') + gap}px`,
    marginTop: `${marginOf(style, 'top')}px`,
    marginLeft: `${marginOf(style, 'left')}px`,
  }
}

export const columnStyle = (): ViewStyle => ({ flexDirection: 'column', alignItems: 'stretch' })
export const fullWidthStyle = (): ViewStyle => ({ width: '100%', margin: '0px' })

export function resolvedTextStyle(element: ClassInput, ancestors: AncestorInput = []): ViewStyle {
  const style = resolveStyle(element, ancestors)
  const fontSize = style['font-size'] ?? 'var(--wb-text-base)'
  const declared = style['line-height'] ?? '1.4'
  const leading = withTokens(declared, 'normal')
  return {
    color: style.color ?? 'var(--wb-text-primary)',
    fontSize,
    fontWeight: style['font-weight'] ?? 'normal',
    lineHeight: /^[\d.]+$/.test(leading) ? `${Number(leading) * cssLength(fontSize)}px` : declared,
    textAlign: style['text-align'] ?? 'center',
  }
}

/** The size limits that follow the window, for the classes that have one. */
export function viewportLimits(classes: ClassInput, width: number, height: number, grid = false): ViewStyle {
  const inside = (margin: number) => Math.max(0, width - margin)
  const limits: Record<string, [string, number]> = {
    'auth-stage': ['minHeight', height],
    'native-sheet': ['maxHeight', Math.floor(0.85 * height)],
    'image-native-composer': ['maxHeight', Math.floor(0.55 * height)],
    'support-message': ['maxWidth', Math.floor(0.88 * inside(24))],
    'agent-bubble': ['maxWidth', inside(24)],
    'native-state-panel-button': ['maxWidth', inside(56)],
    'invite-native-logo': ['maxWidth', inside(80)],
    'work-cover-badge': ['maxWidth', Math.floor(0.65 * (grid ? inside(42) : 72))],
  }
  const present = classList(classes)
  return Object.fromEntries(
    Object.entries(limits)
      .filter(([name]) => present.includes(name))
      .map(([, [property, pixels]]) => [property, `${pixels}px`]),
  )
}

/** A class that stands for a descendant selector, where the selector fits; else an empty text. */
export function contextClass(
  selector: string,
  name: string,
  element: ClassInput,
  ancestors: AncestorInput,
  disabled = false,
) {
  if (selector.includes(':disabled') && !disabled) return ''
  const compounds = compoundsOf(selector.replaceAll(':disabled', ''))
  return selectorMatches(compounds, classList(element), ancestors.map(classList)) ? name : ''
}
