import { IMAGE_RATES, INPUT_VIDEO_RATES, VIDEO_MODELS, VIDEO_RATES } from './catalogue.ts'

interface VideoOrder {
  genModel: string
  resolution: string
  /** Seconds. */
  duration: number
  /** The length of all reference videos together. */
  referenceSeconds?: number
}

const credits = (rateTimesSeconds: number) => Math.ceil(rateTimesSeconds / 60) || undefined

/** Nothing for what is not on offer. */
export function imagePrice(genModel: string, resolution: string, count: number) {
  return (IMAGE_RATES[genModel]?.[resolution] ?? 0) * count || undefined
}

/** The price of one video; nothing for what is not on offer. */
export function generatedVideoPrice({ genModel, resolution, duration, referenceSeconds = 0 }: VideoOrder) {
  const key = `${genModel}_${resolution}`
  const rate = (suffix = '') => VIDEO_RATES[key + suffix] ?? 0
  const given = Math.ceil(referenceSeconds)
  const provider = VIDEO_MODELS.find(({ code }) => code === genModel)?.provider
  if (provider === 'minimax') return credits(rate(`_${duration}s`) * duration)
  if (!given) return credits(rate() * duration)
  if (provider === 'seedance') return credits(rate('_video_input') * (duration + Math.max(4, given)))
  if (key in INPUT_VIDEO_RATES) return credits(rate() * duration + INPUT_VIDEO_RATES[key]! * given)
  return credits(rate() * (provider === 'minimax_h3' ? duration + given : duration))
}
