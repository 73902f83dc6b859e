import { clampValue } from '@/session/clampValue'
import type { FrameRect } from './project'

/** The video's size and the smallest box, in pixels. */
export interface FrameLimits {
  maxWidth: number
  maxHeight: number
  minWidth: number
  minHeight: number
}

export interface FrameOptions {
  isOriginalSubtitle?: boolean
  /** The box keeps its bottom edge when its height changes. */
  bottomAnchored?: boolean
}

const MIN_WIDTH = 100
const MIN_HEIGHT = 45
/** How far above the translation the original subtitle starts out. */
const ORIGINAL_LIFT = 150
/** What rounding may have added to a box that sits at a limit. */
const SLACK = 2

export function frameLimits(width: number, height: number): FrameLimits {
  return { maxWidth: width, maxHeight: height, minWidth: MIN_WIDTH, minHeight: MIN_HEIGHT }
}

const valuesOf = ({ x, y, w, h }: FrameRect) => [x, y, w, h]

/** A box in fractions, inside the video and no smaller than a box may be. */
export function clampFrame(frame: FrameRect, width: number, height: number): FrameRect {
  if (![...valuesOf(frame), width, height].every(Number.isFinite) || width <= 0 || height <= 0) {
    throw new Error('EDITOR_RANGE_INVALID')
  }
  const w = clampValue(frame.w, Math.min(MIN_WIDTH / width, 1), 1)
  const h = clampValue(frame.h, Math.min(MIN_HEIGHT / height, 1), 1)
  return { x: clampValue(frame.x, 0, 1 - w), y: clampValue(frame.y, 0, 1 - h), w, h }
}

/**
 * Where the original subtitle goes when the translation's box changes: along with it, as far above or below it as before. It
 * changes sides where only the other one has room.
 */
export function followFrame(original: FrameRect, before: FrameRect, after: FrameRect): FrameRect {
  const { h } = original
  const wasAbove = original.y + h / 2 < before.y + before.h / 2
  const gap = Math.max(0, wasAbove ? before.y - original.y - h : original.y - before.y - before.h)
  const fitsAbove = after.y >= h
  const fitsBelow = after.y + after.h + h <= 1
  const isAbove = fitsAbove === fitsBelow ? wasAbove : fitsAbove
  const y = isAbove ? after.y - gap - h : after.y + after.h + gap
  return { x: original.x + after.x - before.x, y, w: original.w + after.w - before.w, h }
}

export function looksLikePercentFrame(frame: FrameRect | undefined) {
  return !!frame && valuesOf(frame).every((value) => Number.isFinite(value) && value >= 0 && value <= 1)
}

/** A box in pixels, inside the video; centred when the video is smaller than the smallest box. */
export function validateFrameBoundaries(frame: FrameRect, limits: FrameLimits): FrameRect {
  const { maxWidth, maxHeight } = limits
  const w = clampValue(frame.w, limits.minWidth, maxWidth)
  const h = clampValue(frame.h, limits.minHeight, maxHeight)
  if (w > maxWidth || h > maxHeight) {
    return { x: Math.max(0, (maxWidth - w) / 2), y: Math.max(0, (maxHeight - h) / 2), w, h }
  }
  return { x: clampValue(frame.x, 0, maxWidth - w), y: clampValue(frame.y, 0, maxHeight - h), w, h }
}

export function getDefaultSubtitleFrame(limits: FrameLimits, { isOriginalSubtitle }: FrameOptions = {}) {
  const frame = {
    x: Math.round(0.05 * limits.maxWidth),
    y: Math.ceil((2 * limits.maxHeight) / 3) - (isOriginalSubtitle ? ORIGINAL_LIFT : 0),
    w: Math.round(0.9 * limits.maxWidth),
    h: 2 * limits.minHeight,
  }
  return validateFrameBoundaries(frame, limits)
}

/** A saved box in pixels, made usable. */
export function normalizeSubtitleFrame(frame: FrameRect, limits: FrameLimits, options: FrameOptions = {}) {
  if (!(limits.maxWidth > 0 && limits.maxHeight > 0)) return frame
  if (isDegenerate(frame, limits) || isStuckInCorner(frame, limits)) {
    return getDefaultSubtitleFrame(limits, options)
  }
  if (!options.bottomAnchored) return validateFrameBoundaries(frame, limits)
  const h = clampValue(frame.h, limits.minHeight, limits.maxHeight)
  return validateFrameBoundaries({ ...frame, y: frame.y + frame.h - h, h }, limits)
}

function isDegenerate(frame: FrameRect, { minWidth, minHeight }: FrameLimits) {
  const { x, y, w, h } = frame
  if (!valuesOf(frame).every(Number.isFinite) || (w === 0 && h === 0)) return true
  return x === 0 && y === 0 && w <= minWidth + SLACK && h <= minHeight + SLACK
}

/** A tiny box that clamping would push into the top-right corner. */
function isStuckInCorner(frame: FrameRect, limits: FrameLimits) {
  const { maxWidth, maxHeight, minWidth } = limits
  const outOfBounds =
    frame.w < minWidth - SLACK ||
    frame.x > maxWidth - minWidth + SLACK ||
    frame.x + frame.w > maxWidth + SLACK
  const { x, y, w } = validateFrameBoundaries(frame, limits)
  return outOfBounds && x >= maxWidth - w - SLACK && w <= minWidth + SLACK && y <= maxHeight / 4
}

const fraction = (value: number) => (Number.isFinite(value) ? clampValue(value, 0, 1) : 0)

export function transformFrameToPercent(frame: FrameRect, width: number, height: number) {
  if (!width || !height) return frame
  return mapFrame(frame, width, height, (pixels, size) => fraction(pixels / size))
}

export function transformFrameToPixel(frame: FrameRect, width: number, height: number) {
  if (!width || !height) return frame
  return mapFrame(frame, width, height, (share, size) => Math.round(fraction(share) * size))
}

function mapFrame(
  { x, y, w, h }: FrameRect,
  width: number,
  height: number,
  convert: (value: number, size: number) => number,
): FrameRect {
  return { x: convert(x, width), y: convert(y, height), w: convert(w, width), h: convert(h, height) }
}
