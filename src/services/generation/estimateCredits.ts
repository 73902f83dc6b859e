import { OUTSIDE_MODELS } from './outsideModels'
import type { GenerationForm, GenerationModel, ImageRates, VideoRates } from './records'
import { totalSeconds } from './referenceRules'

interface RateTables {
  imageRates: ImageRates
  rates: VideoRates
  /** For the seconds of reference video. */
  inputRates: VideoRates
}

const { providers, separateInputRate } = OUTSIDE_MODELS
const RATE_SECONDS = 60
const LEAST_REFERENCE_SECONDS = 4

/** What the form costs; nothing when no rate applies. Each video is rounded up by itself, as each is a task. */
export function estimateCredits(form: GenerationForm, tables: RateTables) {
  const each =
    form.kind === 'image'
      ? usable(tables.imageRates[form.model]?.[form.resolution])
      : videoCredits(form, tables)
  return each === undefined ? undefined : each * form.count
}

function videoCredits(form: GenerationForm, { rates, inputRates }: RateTables) {
  const { model, duration } = form
  const provider = form.spec?.provider
  const billsReferences = form.mode === 1 && form.referenceMode === 'omni'
  const referenceSeconds = billsReferences ? Math.ceil(totalSeconds(form.references, 'video')) : 0
  const key = `${model}_${form.resolution}${rateSuffix(provider, duration, referenceSeconds)}`
  const rate = usable(rates[key])
  if (!rate) return undefined
  if (model === separateInputRate && referenceSeconds > 0) {
    const inputRate = usable(inputRates[key])
    return inputRate && Math.ceil((rate * duration + inputRate * referenceSeconds) / RATE_SECONDS)
  }
  return Math.ceil((rate * (duration + billedReferenceSeconds(provider, referenceSeconds))) / RATE_SECONDS)
}

function rateSuffix(provider: GenerationModel['provider'], duration: number, referenceSeconds: number) {
  if (provider === providers.videoInputRate && referenceSeconds > 0) return '_video_input'
  return provider === providers.ratePerDuration ? `_${duration}s` : ''
}

function billedReferenceSeconds(provider: GenerationModel['provider'], seconds: number) {
  if (!(seconds > 0)) return 0
  if (provider === providers.videoInputRate) return Math.max(LEAST_REFERENCE_SECONDS, seconds)
  return provider === providers.referenceSeconds ? seconds : 0
}

function usable(rate: number | undefined) {
  return typeof rate === 'number' && Number.isFinite(rate) && rate > 0 ? rate : undefined
}
