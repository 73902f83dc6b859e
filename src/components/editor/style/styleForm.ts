import { type StyleTemplate, SUBTITLE_TEMPLATES } from '@/services/editor/subtitleTemplates'
import type { TextStyle } from '@/services/editor/textStyle'
import { applyTemplateStyle, DEFAULT_SUBTITLE_STYLE, STYLE_RANGES } from '@/services/editor/textStyles'
import { deepCopy } from '@/session/jsonValues'

export type StyleEffect = 'stroke' | 'background' | 'shadow'

export interface StyleSlider {
  field: string
  label: string
  min: number
  max: number
  step?: number
  unit?: string
}

export const styleLabel = (name: string) => `videoEditor.textOverlayStyle.${name}`
const PERCENT = { min: 0, max: 100, unit: '%' }
const OFFSET = { min: -20, max: 20 }

export const STYLE_SLIDERS: StyleSlider[] = [
  { field: 'fontSize', label: styleLabel('fontSize'), ...STYLE_RANGES.fontSize },
  { field: 'lineHeight', label: 'editorLineHeight', min: 0.5, max: 5, step: 0.05 },
]

export const STYLE_EFFECT_GROUPS: { effect: StyleEffect; label: string; sliders: StyleSlider[] }[] = [
  {
    effect: 'stroke',
    label: styleLabel('stroke'),
    sliders: [{ field: 'width', label: styleLabel('width'), ...STYLE_RANGES.stroke, unit: '%' }],
  },
  {
    effect: 'background',
    label: 'videoEditor.track.background',
    sliders: [
      { field: 'borderRadius', label: styleLabel('borderRadius'), ...PERCENT },
      { field: 'opacity', label: styleLabel('opacity'), ...PERCENT },
    ],
  },
  {
    effect: 'shadow',
    label: styleLabel('shadow'),
    sliders: [
      { field: 'blur', label: styleLabel('blur'), min: 0, max: 30 },
      { field: 'offsetX', label: styleLabel('offsetX'), ...OFFSET },
      { field: 'offsetY', label: styleLabel('offsetY'), ...OFFSET },
    ],
  },
]

/** The shadow of an earlier template, known by its colour, goes; one of the user's own stays. */
export function withTemplate(style: TextStyle, template: StyleTemplate) {
  const copy = deepCopy(style)
  const { shadow } = copy
  if (shadow.available && SUBTITLE_TEMPLATES.some((earlier) => earlier.style.shadowColor === shadow.color))
    Object.assign(shadow, DEFAULT_SUBTITLE_STYLE.shadow)
  applyTemplateStyle(copy, template.style)
  return copy
}

/** An empty field counts as an absent one. */
const fingerprint = (style: TextStyle) => JSON.stringify(style, (_, field) => field ?? undefined)

/** The first template that would change nothing. */
export function activeTemplate(style: TextStyle) {
  const current = fingerprint(style)
  return SUBTITLE_TEMPLATES.find((template) => fingerprint(withTemplate(style, template)) === current)
}
