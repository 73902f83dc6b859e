import {
  frameLimits,
  looksLikePercentFrame,
  normalizeSubtitleFrame,
  transformFrameToPercent,
  transformFrameToPixel,
} from './frameGeometry'
import type { EditorProject, FrameRect, JsonField, SubtitleConfig } from './project'
import { parseJsonField } from './projectValues'
import type { TextStyle } from './textStyle'
import { DEFAULT_SUBTITLE_STYLE } from './textStyles'

/** The font size is saved as a share of the video's diagonal too, so that it follows the resolution. */
type SavedStyle = Partial<TextStyle> & { fontSizeRatio?: number }
/** Frames may be saved in fractions or in pixels. */
type SavedConfig = Partial<Omit<SubtitleConfig, 'style'>> & { style?: SavedStyle }

const NO_FRAME = { x: 0, y: 0, w: 0, h: 0 }

export function loadSubtitleConfig(
  field: JsonField | undefined,
  width: number,
  height: number,
): SubtitleConfig {
  const saved = parseJsonField<SavedConfig>(field, {})
  const style = loadStyle(saved.style ?? {}, DEFAULT_SUBTITLE_STYLE)
  const ratio = Number(saved.style?.fontSizeRatio)
  // Rounded, or a size of 45 would come back as 44.99999999999999.
  if (ratio > 0) style.fontSize = Number((ratio * diagonal(width, height)).toFixed(6))
  const loadFrame = (frame: FrameRect | undefined, isOriginalSubtitle: boolean) => {
    const pixels = looksLikePercentFrame(frame) ? transformFrameToPixel(frame!, width, height) : frame
    const options = { isOriginalSubtitle, bottomAnchored: style.verticalAlign === 'bottom' }
    const usable = normalizeSubtitleFrame(pixels ?? NO_FRAME, frameLimits(width, height), options)
    return transformFrameToPercent(usable, width, height)
  }
  return {
    ...saved,
    open: saved.open !== false,
    originalOpen: saved.originalOpen === true,
    frame: loadFrame(saved.frame, false),
    originalFrame: loadFrame(saved.originalFrame, true),
    style,
  }
}

export function savedSubtitleConfig({ config, width, height }: EditorProject): SavedConfig {
  return {
    ...config,
    style: { ...config.style, fontSizeRatio: config.style.fontSize / diagonal(width, height) },
  }
}

const diagonal = (width: number, height: number) => Math.sqrt(width ** 2 + height ** 2)

/** A saved style, with the value of the base wherever it has none. A field that isn't named here would be lost. */
export function loadStyle(saved: Partial<TextStyle>, base: TextStyle): TextStyle {
  return {
    fontFamily: saved.fontFamily ?? base.fontFamily,
    fontSize: saved.fontSize ?? base.fontSize,
    lineHeight: saved.lineHeight ?? base.lineHeight,
    fontWeight: saved.fontWeight ?? base.fontWeight,
    fontStyle: saved.fontStyle ?? base.fontStyle,
    textDecoration: saved.textDecoration ?? base.textDecoration,
    color: saved.color ?? base.color,
    textAlign: saved.textAlign ?? base.textAlign,
    verticalAlign: saved.verticalAlign ?? undefined,
    paddingX: saved.paddingX ?? undefined,
    paddingY: saved.paddingY ?? undefined,
    stroke: withValuesOf(saved.stroke, base.stroke),
    background: withValuesOf(saved.background, base.background),
    shadow: withValuesOf(saved.shadow, base.shadow),
  } satisfies Record<keyof TextStyle, unknown>
}

function withValuesOf<Effect extends object>(saved: Effect | null | undefined, base: Effect): Effect {
  const values = Object.entries(saved ?? {}).filter(([, value]) => value != null)
  return { ...base, ...Object.fromEntries(values) }
}
