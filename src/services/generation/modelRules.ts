import type {
  GenerationForm,
  GenerationMode,
  GenerationModel,
  MobileMode,
  ReferenceMode,
  VideoCatalogue,
} from './records'

export const MOST_VIDEOS = 4
const IMAGE_PROMPT_CHARACTERS = 1500
const VIDEO_PROMPT_CHARACTERS = 8000
const PAID_RESOLUTIONS = ['1080p', '4k']

/** What each of the screen's modes stands for. From text, the reference mode stays as it is. */
export const MOBILE_MODES: Record<MobileMode, { mode: GenerationMode; referenceMode?: ReferenceMode }> = {
  text: { mode: 0 },
  ref: { mode: 1, referenceMode: 'omni' },
  frames: { mode: 1, referenceMode: 'first_last' },
}

/** Every model of the catalogue in its order, each with its tier. */
export function videoModelsOf({ tiers }: VideoCatalogue): GenerationModel[] {
  return tiers.flatMap(({ tier, models }) => models.map((model) => ({ ...model, tier })))
}

export function offersMode(model: GenerationModel, mode: GenerationMode) {
  return model.modes?.includes(mode === 0 ? 't2v' : 'i2v') ?? false
}

export function fitsMobileMode(model: GenerationModel, mobileMode: MobileMode) {
  const { mode, referenceMode } = MOBILE_MODES[mobileMode]
  return (
    offersMode(model, mode) && (!referenceMode || (model.referenceModes?.includes(referenceMode) ?? false))
  )
}

/** The one of some models that the service suggests for a mode, else the first. */
export function suggestedModel(models: GenerationModel[], mode: GenerationMode) {
  const flag = mode === 0 ? 'defaultForTextToVideo' : 'defaultForImageToVideo'
  return models.find((model) => model[flag]) ?? models[0]
}

export function resolutionsOf({ kind, spec }: GenerationForm) {
  if (kind === 'image') return spec?.resolutions ?? []
  return spec?.resolutionOptions?.map(({ resolution }) => resolution) ?? []
}

export function durationsOf({ spec, resolution }: GenerationForm) {
  return spec?.resolutionOptions?.find((option) => option.resolution === resolution)?.durations ?? []
}

export function maxCount({ kind, spec }: GenerationForm) {
  return kind === 'image' ? spec?.maxImages || 1 : MOST_VIDEOS
}

export function promptLimit({ kind, spec }: GenerationForm) {
  return kind === 'image' ? IMAGE_PROMPT_CHARACTERS : spec?.promptMaxChars || VIDEO_PROMPT_CHARACTERS
}

export function isPaidResolution(resolution: string) {
  return PAID_RESOLUTIONS.includes(resolution.trim().toLowerCase())
}

/** The choice as it is while it is on offer, else the first that is. */
export function keptOrFirst<T>(choice: T, offered: T[], none: T) {
  return offered.includes(choice) ? choice : (offered[0] ?? none)
}
