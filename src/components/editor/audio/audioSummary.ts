import type { AudioBlocks } from '@/services/editor/project'

const TOLERANCE = 0.001
const SPEED_PRESETS = [0.75, 1, 1.25, 1.5, 2]

export const VOLUME_SLIDER = { min: 0, max: 200, step: 5 }

/** The volume and speed of the first block, and whether the others differ. */
export function audioSummary(blocksByKey: AudioBlocks) {
  const blocks = Object.values(blocksByKey)
  const volume = blocks[0]?.volume ?? 1
  const speed = blocks[0]?.renderSpeed ?? 1
  return {
    count: blocks.length,
    volume,
    speed,
    mixedVolume: blocks.some((block) => Math.abs((block.volume ?? 1) - volume) > TOLERANCE),
    mixedSpeed: blocks.some((block) => Math.abs((block.renderSpeed ?? 1) - speed) > TOLERANCE),
  }
}

/** The speeds on offer; without a `speed` none is chosen. */
export const speedOptions = (speed = Number.NaN) =>
  SPEED_PRESETS.map((preset) => ({
    value: preset,
    text: `${preset}×`,
    chosen: Math.abs(speed - preset) < 0.01,
  }))

export const speedText = (speed: number) => `${speed.toFixed(2)}×`
export const percentText = (percent: number) => `${Math.round(percent)}%`
