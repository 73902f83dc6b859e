import { EDITOR_FONTS } from './fonts'
import type { TextStyle } from './textStyle'

/** A stroke of width 100 is drawn this share of the font size wide. */
export const SUBTITLE_STROKE_RATE = 0.4

export const STYLE_RANGES = { fontSize: { min: 12, max: 70 }, stroke: { min: 0, max: 100 } }

export const DEFAULT_SUBTITLE_STYLE: TextStyle = {
  fontFamily: EDITOR_FONTS[0]!.family,
  fontSize: 45,
  lineHeight: 1.3,
  fontWeight: 'normal',
  textDecoration: 'none',
  fontStyle: 'normal',
  color: '#fff',
  textAlign: 'center',
  stroke: { available: true, color: '#000', width: 60 },
  background: { available: false, color: '#000', borderRadius: 50, opacity: 70 },
  shadow: { available: false, color: '#000', blur: 8, offsetX: 0, offsetY: 3 },
}

export const DEFAULT_OVERLAY_STYLE: TextStyle = {
  ...DEFAULT_SUBTITLE_STYLE,
  fontSize: 60,
  color: '#FFD400',
  stroke: { available: true, color: '#7A2E00', width: 80 },
  background: { available: false, color: '#000', borderRadius: 50, opacity: 80 },
  shadow: { available: true, color: '#000', blur: 6, offsetX: 0, offsetY: 3 },
}

const PLAIN_KEYS = [
  'color',
  'fontFamily',
  'fontSize',
  'fontWeight',
  'fontStyle',
  'textDecoration',
  'textAlign',
  'lineHeight',
] as const

/** What a template sets: some plain fields of a style, and its effects as flat keys. */
export interface TemplateStyleKeys extends Partial<Pick<TextStyle, (typeof PLAIN_KEYS)[number]>> {
  strokeColor?: string
  strokeWidth?: number
  backgroundColor?: string
  backgroundOpacity?: number
  backgroundBorderRadius?: number
  shadowColor?: string
  shadowBlur?: number
  shadowOffsetX?: number
  shadowOffsetY?: number
}

/** Changes `style` in place. A template decides on stroke and background, but leaves a shadow it doesn't name. */
export function applyTemplateStyle(style: TextStyle, keys: TemplateStyleKeys) {
  const { stroke, background, shadow } = style
  delete style.paddingX
  delete style.paddingY
  delete style.verticalAlign
  for (const key of PLAIN_KEYS) if (keys[key]) Object.assign(style, { [key]: keys[key] })

  stroke.available = Boolean(keys.strokeColor)
  if (keys.strokeColor) {
    stroke.color = keys.strokeColor
    stroke.width = keys.strokeWidth ?? stroke.width
  }

  background.available = Boolean(keys.backgroundColor)
  if (keys.backgroundColor) {
    background.color = keys.backgroundColor
    background.opacity = keys.backgroundOpacity ?? background.opacity
    background.borderRadius = keys.backgroundBorderRadius ?? background.borderRadius
  }

  if (keys.shadowColor || (keys.shadowBlur ?? keys.shadowOffsetX ?? keys.shadowOffsetY) != null) {
    shadow.available = true
    shadow.color = keys.shadowColor || shadow.color
    shadow.blur = keys.shadowBlur ?? shadow.blur
    shadow.offsetX = keys.shadowOffsetX ?? shadow.offsetX
    shadow.offsetY = keys.shadowOffsetY ?? shadow.offsetY
  }
}

export function resolveTemplateFullStyle(keys: TemplateStyleKeys) {
  const style = structuredClone(DEFAULT_SUBTITLE_STYLE)
  applyTemplateStyle(style, keys)
  return style
}
