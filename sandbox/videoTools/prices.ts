import { SUBTITLE_TRANSLATION, TRANSLATIONS } from '../../src/session/taskTypes.ts'

/** Credits a minute of video, by task type. */
const VIDEO_RATES: Record<number, number> = { 1: 30, 10: 30, 12: 12, 13: 15, 15: 40, 17: 40 }
const SUBTITLE_REMOVAL_RATE = 12
const LIP_SYNC_RATE = 30

interface VideoOrder {
  taskType: number
  seconds: number
  subtitleRemoval?: boolean
  lipSync?: boolean
}

export const isPricedVideoTask = (taskType: number) => taskType in VIDEO_RATES

const perMinute = (rate: number, seconds: number) => Math.ceil((rate * seconds) / 60)

/** The itemised price of one video; the cost is the sum of the items. Options that a task doesn't have cost nothing. */
export function videoPrice({ taskType, seconds, subtitleRemoval, lipSync }: VideoOrder) {
  const details = [{ item: 'task', credits: perMinute(VIDEO_RATES[taskType] ?? 0, seconds) }]
  if (subtitleRemoval && TRANSLATIONS.includes(taskType))
    details.push({ item: 'subtitleRemoval', credits: perMinute(SUBTITLE_REMOVAL_RATE, seconds) })
  if (lipSync && taskType !== SUBTITLE_TRANSLATION)
    details.push({ item: 'lipSync', credits: perMinute(LIP_SYNC_RATE, seconds) })
  return { cost: details.reduce((sum, { credits }) => sum + credits, 0), details }
}

export const SWAP_MODEL = 'wan3_0_video'
export const SWAP_RATE = 30
const FRAME_RATE = 25
const SEGMENT_FRAMES = 15 * FRAME_RATE

/** Half seconds of each segment that a swap is cut into; none outside 1 to 600 seconds. */
function swapSegments(seconds: number) {
  if (!(seconds >= 1 && seconds <= 600)) return []
  if (seconds <= 15) return [Math.ceil(2 * seconds)]
  const frames = Math.round((Math.round(1000 * seconds) * FRAME_RATE) / 1000)
  const count = Math.ceil(frames / SEGMENT_FRAMES)
  const wholeSeconds = Math.floor(frames / FRAME_RATE)
  let left = frames
  return Array.from({ length: count }, (_, index) => {
    const length = Math.floor(wholeSeconds / count) + (index < wholeSeconds % count ? 1 : 0)
    const own = index === count - 1 ? left : length * FRAME_RATE
    left -= own
    return Math.ceil((2 * own) / FRAME_RATE)
  })
}

/** Every segment is priced on its own. */
export const swapPrice = (seconds: number) =>
  swapSegments(seconds).reduce((sum, units) => sum + Math.ceil((SWAP_RATE * units) / 60), 0)
