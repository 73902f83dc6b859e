import type { CompositionText } from '@/platform/compositionJob'
import { normalizeColor } from '../colors'
import { isSpan, readSubtitleDisplayLines, resolveTargetDisplayCues, shownOriginalCues } from '../displayCues'
import { fontPath, fontStack } from '../fonts'
import type { DisplayCue, EditorProject, FrameRect, SubtitleRow } from '../project'
import { isSubtitleOnlyTask } from '../projectValues'
import type { TextStyle } from '../textStyle'
import { SUBTITLE_STROKE_RATE } from '../textStyles'

/** Every text on the picture, the lowest first: translations, originals, overlays. */
export function textItems({ task, rows, config, overlays }: EditorProject): CompositionText[] {
  const subtitles = (
    cuesOf: (row: SubtitleRow, index: number, rows: SubtitleRow[]) => DisplayCue[],
    frame: FrameRect,
    language?: string | null,
  ) =>
    rows
      .flatMap(cuesOf)
      .map(({ lines, bg, eg }) => overlayRenderItem(lines.join('\n'), bg, eg, frame, config.style, language))
  const showsOriginal = isSubtitleOnlyTask(task) && config.originalOpen
  return [
    ...(config.open ? subtitles(targetCues, config.frame, task.destLang) : []),
    ...(showsOriginal ? subtitles(originalCues, config.originalFrame, task.originalLang) : []),
    ...overlays
      .filter((overlay) => overlay.text)
      .toSorted((first, second) => first.z - second.z)
      .map(({ text, timeRange, frame, style, angle }) =>
        overlayRenderItem(text, ...timeRange, frame, style, task.destLang, angle),
      ),
  ]
}

function targetCues(row: SubtitleRow): DisplayCue[] {
  const { bg, eg, targetText } = row
  const cues = resolveTargetDisplayCues(row.targetDisplayCues, targetText, bg, eg, targetText)
  return cues ?? (targetText ? [{ bg, eg, lines: readSubtitleDisplayLines(row) ?? [targetText] }] : [])
}

function originalCues(row: SubtitleRow, index: number, rows: SubtitleRow[]): DisplayCue[] {
  const { bg, eg, originalText } = row
  return shownOriginalCues(row, index, rows) ?? [{ bg, eg, lines: [originalText] }]
}

/** One text in a style, with every size and colour worked out. */
export function overlayRenderItem(
  text: string,
  startMs: number,
  endMs: number,
  frame: FrameRect,
  style: TextStyle,
  language: string | null | undefined,
  rotation = 0,
): CompositionText {
  const { x, y, w, h } = frame
  const { fontSize, stroke, background, shadow } = style
  const drawable = [x, y, w, h, fontSize].every(Number.isFinite) && Math.min(w, h, fontSize) > 0
  if (!drawable || !isSpan(startMs, endMs)) throw new Error('EDITOR_RANGE_INVALID')
  const fontName = fontStack(style.fontFamily, language ?? '')
  return {
    text,
    fontPath: fontPath(fontName, style.fontWeight),
    startMs,
    endMs,
    frame: { x, y, width: w, height: h },
    fontSize,
    fontName,
    fontWeight: style.fontWeight,
    italic: style.fontStyle === 'italic',
    underline: style.textDecoration === 'underline',
    color: normalizeColor(style.color),
    alignment: style.textAlign === 'inherit' ? 'left' : style.textAlign,
    verticalAlign: style.verticalAlign || 'center',
    lineHeight: style.lineHeight,
    strokeColor: normalizeColor(stroke.color),
    strokeWidth: stroke.available ? (fontSize * stroke.width * SUBTITLE_STROKE_RATE) / 100 : 0,
    backgroundColor: normalizeColor(background.color, background.available ? background.opacity / 100 : 0),
    backgroundRadius: Math.floor((2 * fontSize * background.borderRadius) / 100),
    shadowColor: normalizeColor(shadow.color, shadow.available ? 1 : 0),
    shadowBlur: shadow.available ? shadow.blur : 0,
    shadowX: shadow.offsetX,
    shadowY: shadow.offsetY,
    paddingX: style.paddingX ?? 0.7 * fontSize,
    paddingY: style.paddingY ?? 0.6 * fontSize,
    rotation,
  }
}
