import '@/style/fontSamples.css'
import { normalizeColor } from '@/services/editor/colors'
import { fontStack } from '@/services/editor/fonts'
import type { TextStyle } from '@/services/editor/textStyle'
import { SUBTITLE_STROKE_RATE } from '@/services/editor/textStyles'
import { clampValue } from '@/session/clampValue'

const HEIGHT = 64
const LARGEST_TEXT = 18
const SMALLEST_TEXT = 9

/** The stack that shows a family in samples. It begins with a small cut of the real font, which is megabytes. */
export function sampleStack(family: string, text: string) {
  const stack = fontStack(family, /\p{Script=Han}/u.test(text) ? 'zh' : 'en')
  return stack.replace(/^"?([^",]+)"?/, '"Sample $1"')
}

export const sampleFont = (style: TextStyle, text: string, size = LARGEST_TEXT) =>
  `${style.fontStyle} ${style.fontWeight} ${size}px ${sampleStack(style.fontFamily, text)}`

/** Draws one line in the middle of the canvas, as large as it fits. */
export function drawTemplateSample(canvas: HTMLCanvasElement, style: TextStyle, text: string) {
  const width = canvas.clientWidth || 120
  const ratio = devicePixelRatio || 1
  canvas.width = Math.round(width * ratio)
  canvas.height = Math.round(HEIGHT * ratio)
  const context = canvas.getContext('2d')!
  context.setTransform(ratio, 0, 0, ratio, canvas.width / 2, canvas.height / 2)

  context.font = sampleFont(style, text)
  const fitting = ((width - 24) / Math.max(1, context.measureText(text).width)) * LARGEST_TEXT
  const size = clampValue(fitting, SMALLEST_TEXT, LARGEST_TEXT)
  context.font = sampleFont(style, text, size)
  context.textAlign = 'center'
  context.textBaseline = 'middle'

  const { background, shadow, stroke } = style
  if (background.available) {
    const boxWidth = Math.min(width - 8, context.measureText(text).width + size)
    const boxHeight = size * 1.5
    const radius = Math.min(boxHeight / 2, (size * background.borderRadius) / 100)
    context.fillStyle = normalizeColor(background.color, background.opacity / 100)
    context.roundRect(-boxWidth / 2, -boxHeight / 2, boxWidth, boxHeight, radius)
    context.fill()
  }
  if (shadow.available) {
    // Shadows ignore the transform.
    context.shadowColor = normalizeColor(shadow.color)
    context.shadowBlur = shadow.blur * ratio
    context.shadowOffsetX = shadow.offsetX * ratio
    context.shadowOffsetY = shadow.offsetY * ratio
  }
  if (stroke.available && stroke.width > 0) {
    context.lineJoin = 'round'
    context.lineWidth = (size * stroke.width * SUBTITLE_STROKE_RATE) / 100
    context.strokeStyle = normalizeColor(stroke.color)
    context.strokeText(text, 0, 0)
  }
  context.fillStyle = normalizeColor(style.color)
  context.fillText(text, 0, 0)
}
