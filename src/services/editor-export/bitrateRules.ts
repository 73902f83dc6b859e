// Every rate here is in Mbps.
import type { ExportProfile } from './exportSettings'

export interface ProfileBitratePolicy {
  bitrateFactor: number
  /** The share of the ceiling that the recommended rate may reach. */
  defaultCapRatio: number
  /** The range on offer, as shares of the recommended rate. */
  rangeMinRatio: number
  rangeMaxRatio: number
}

export const PROFILE_BITRATE_POLICIES: Record<ExportProfile, ProfileBitratePolicy> = {
  Main: { bitrateFactor: 1, defaultCapRatio: 0.85, rangeMinRatio: 0.62, rangeMaxRatio: 1.35 },
  High: { bitrateFactor: 1.15, defaultCapRatio: 0.92, rangeMinRatio: 0.68, rangeMaxRatio: 1.45 },
  Baseline: { bitrateFactor: 0.9, defaultCapRatio: 0.78, rangeMinRatio: 0.6, rangeMaxRatio: 1.25 },
}

/** Nine tenths of each full size, so that a slightly cropped picture stays in its class. */
export const RESOLUTION_PIXEL_THRESHOLDS = { P1080: 1_866_240, P720: 829_440, P480: 368_928 }

/** `ceilings` hold below 50, from 50 and from 60 frames a second. */
const RESOLUTION_CLASSES = [
  { pixels: RESOLUTION_PIXEL_THRESHOLDS.P1080, estimate: 6, floor: 2.5, ceilings: [8, 10, 12] },
  { pixels: RESOLUTION_PIXEL_THRESHOLDS.P720, estimate: 4, floor: 1.5, ceilings: [6, 7, 8] },
  { pixels: RESOLUTION_PIXEL_THRESHOLDS.P480, estimate: 2, floor: 0.8, ceilings: [4, 5, 6] },
] as const
const SMALLEST_CLASS = { estimate: 1.2, floor: 0.5, ceilings: [3, 4, 4] } as const

/** H.264 needs more bits than newer codecs, the more so the leaner the source: a factor for each step of rates. */
const CODEC_RATE_STEPS = [0.5, 1, 3, 6, Infinity]
const CODEC_FAMILIES = [
  { markers: /hevc|h265|hvc/i, factors: [2, 1.5, 1.4, 1.3, 1.25] },
  { markers: /h264|avc|x264/i, factors: [1, 1, 1, 1, 1] },
  { markers: /av1|av01/i, factors: [1.8, 1.4, 1.3, 1.25, 1.2] },
  { markers: /vp9|vp09/i, factors: [1.6, 1.3, 1.2, 1.15, 1.15] },
]

const classOf = (pixels: number) => RESOLUTION_CLASSES.find((size) => pixels >= size.pixels) ?? SMALLEST_CLASS

function byFrameRate(fps: number, [usual, from50, from60]: readonly [number, number, number]) {
  if (fps >= 60) return from60
  return fps >= 50 ? from50 : usual
}

export const roundBitrate = (mbps: number) => Math.round(mbps * 10) / 10

export const getProfileBitratePolicy = (name?: ExportProfile) => PROFILE_BITRATE_POLICIES[name || 'Main']

export const estimateBitrateByResolution = (pixels: number, fps: number) =>
  classOf(pixels).estimate * byFrameRate(fps, [1, 1.25, 1.45])

export const getMinBitrateByResolution = (pixels: number, fps: number) =>
  classOf(pixels).floor * byFrameRate(fps, [1, 1.18, 1.35])

export const getMaxBitrateByResolution = (pixels: number, fps: number) =>
  byFrameRate(fps, classOf(pixels).ceilings)

export function getFpsBitrateFactor(sourceFps: number, targetFps: number) {
  if (!(sourceFps > 0)) return 1
  const ratio = targetFps / sourceFps
  return ratio >= 1 ? 1 + 0.7 * (ratio - 1) : Math.max(0.65, ratio)
}

export function getCodecCompensationFactor(codecName: string | null | undefined, mbps: number) {
  const family = CODEC_FAMILIES.find(({ markers }) => markers.test(codecName ?? ''))
  return family?.factors[CODEC_RATE_STEPS.findIndex((step) => mbps < step)] ?? 1
}
