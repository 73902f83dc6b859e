import type { GenerationStore } from './GenerationStore'
import {
  fitsMobileMode,
  keptOrFirst,
  maxCount,
  MOBILE_MODES,
  offersMode,
  suggestedModel,
  videoModelsOf,
} from './modelRules'
import type { GenerationMode, GenerationModel, ImageCatalogue, MobileMode, VideoCatalogue } from './records'

/** Takes the models and rates of a catalogue. What was chosen stays while it is on offer; the defaults stand in for the rest. */
export function takeCatalogue(form: GenerationStore, catalogue: ImageCatalogue | VideoCatalogue) {
  takeRates(form, catalogue)
  const { resolution } = form
  let suggested: string | undefined
  if ('tiers' in catalogue) {
    form.models = videoModelsOf(catalogue)
    // A model that doesn't take the mode's references would change the mode, and leave out what was just chosen.
    setMobileMode(form, form.mobileMode)
    suggested = suggestedModel(form.models, form.mode)?.code
  } else {
    form.models = catalogue.models
    form.ratios = catalogue.aspectRatios
    if (!form.ratios.includes(form.aspectRatio)) form.aspectRatio = catalogue.defaultAspectRatio
    suggested = catalogue.defaultModel
  }
  const keeps = modelsOf(form, form.mode).some(({ code }) => code === form.model)
  selectModel(form, keeps ? form.model : (suggested ?? ''))
  if (form.resolutions.includes(resolution)) chooseResolution(form, resolution)
}

export function takeRates(form: GenerationStore, catalogue: ImageCatalogue | VideoCatalogue) {
  if ('tiers' in catalogue) {
    form.rates = catalogue.rates ?? {}
    form.inputRates = catalogue.inputVideoRates ?? {}
  } else {
    form.imageRates = catalogue.rates
  }
}

/** Selects a listed model, and keeps of the settings what it offers. */
export function selectModel(form: GenerationStore, code: string) {
  const model = form.models.find((listed) => listed.code === code)
  if (!model) return
  form.model = code
  form.count = Math.min(form.count, maxCount(form))
  if (form.kind === 'image') {
    form.resolution = model.defaultResolution || (form.resolutions[0] ?? '')
    return
  }
  chooseResolution(form, keptOrFirst(form.resolution, form.resolutions, ''))
  form.ratios = model.aspectRatios ?? []
  form.aspectRatio = keptOrFirst(form.aspectRatio, form.ratios, '')
  const { referenceModes } = model
  if (referenceModes?.includes(form.referenceMode)) return
  form.referenceMode = keptOrFirst('omni', referenceModes ?? [], 'first_last')
}

export function chooseResolution(form: GenerationStore, resolution: string) {
  form.resolution = resolution
  if (form.kind === 'video') form.duration = keptOrFirst(form.duration, form.durations, 0)
}

export function setMode(form: GenerationStore, mode: GenerationMode) {
  form.mode = mode
  selectAmong(form, modelsOf(form, mode))
}

function modelsOf({ kind, models }: GenerationStore, mode: GenerationMode) {
  return models.filter((model) => kind === 'image' || offersMode(model, mode))
}

/** A mode that no model offers changes nothing. */
export function setMobileMode(form: GenerationStore, mobileMode: MobileMode) {
  if (!Object.hasOwn(MOBILE_MODES, mobileMode)) return
  const fitting = form.models.filter((model) => fitsMobileMode(model, mobileMode))
  if (!fitting.length) return
  const { mode, referenceMode } = MOBILE_MODES[mobileMode]
  form.mode = mode
  selectAmong(form, fitting)
  if (referenceMode) form.referenceMode = referenceMode
}

function selectAmong(form: GenerationStore, models: GenerationModel[]) {
  if (models.some(({ code }) => code === form.model)) return
  selectModel(form, suggestedModel(models, form.mode)?.code ?? '')
}
