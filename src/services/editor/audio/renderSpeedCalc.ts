import { clampValue } from '@/session/clampValue'
import type { TimeRange } from '../project'
import { RENDER_SPEED_RANGE } from '../speedRanges'

/** The speed, to two decimals, at which audio of this length fills the range. */
export function calculateRequiredRenderSpeedWithRange([start, end]: TimeRange, durationMs: number) {
  return end > start ? Number((durationMs / (end - start)).toFixed(2)) : RENDER_SPEED_RANGE.default
}

export function calculateRenderSpeedWithRange(
  range: TimeRange,
  durationMs: number,
  { min = -Infinity, max = Infinity }: { min?: number; max?: number } = {},
) {
  return clampValue(calculateRequiredRenderSpeedWithRange(range, durationMs), min, max)
}
