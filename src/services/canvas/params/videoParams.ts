import type { GenerationModel } from '@/services/generation/records'
import type { NodeParams } from '../canvasRecords'
import { isTextToVideo, normalizeNodeParams } from '../nodeParams'
import type { ParamForm, VideoMethod } from './paramForm'

/** What a model starts with. Resolutions are matched whatever their case. */
const VIDEO_MODEL_DEFAULTS: Record<string, { resolution: string; duration: number }> = {
  seedance_2_0: { resolution: '480p', duration: 4 },
  seedance_2_0_fast: { resolution: '480p', duration: 4 },
  seedance_2_0_mini: { resolution: '480p', duration: 4 },
  seedance_2_5: { resolution: '480p', duration: 5 },
  minimax_h3: { resolution: '768P', duration: 5 },
  minimax_h3_max: { resolution: '480P', duration: 5 },
}

/** The references that each method has no use for. */
const UNUSED_REFERENCES: Record<VideoMethod, string[]> = {
  text: ['refImageAssetId', 'endFrameAssetId', 'referenceAssetIds'],
  first_last: ['referenceAssetIds'],
  omni: ['refImageAssetId', 'endFrameAssetId'],
}

export const usesReference = (method: VideoMethod, key: string) => !UNUSED_REFERENCES[method].includes(key)

export function supportsMethod({ modes, referenceModes }: GenerationModel, method: VideoMethod) {
  if (method === 'text') return Boolean(modes?.includes('t2v'))
  return Boolean(modes?.includes('i2v') && referenceModes?.includes(method))
}

export function modelsFor({ models, isRestyle }: ParamForm, method: VideoMethod) {
  return models.filter((model) => (isRestyle ? model.modes?.includes('edit') : supportsMethod(model, method)))
}

export const followsFirstFrame = (model: GenerationModel | undefined, method: VideoMethod) =>
  method === 'first_last' && model?.aspectRatioFollowsFirstFrame === true

export function findResolutionOption(model: GenerationModel | undefined, resolution: unknown) {
  const wanted = String(resolution).trim().toLowerCase()
  return model?.resolutionOptions?.find((option) => option.resolution.trim().toLowerCase() === wanted)
}

export function withMethod(params: NodeParams, method: VideoMethod): NodeParams {
  return {
    ...params,
    genMode: method === 'text' ? 0 : 1,
    referenceMode: method === 'text' ? undefined : method,
  }
}

/** The parameters of a video step as a listed model can take them; what fits already stays. */
export function normalizeVideoParams(form: ParamForm, given: NodeParams): NodeParams {
  const filled = normalizeNodeParams(form.capability, form.intent, given)
  const method = form.isRestyle ? 'omni' : methodFor(filled, form.models)
  const params = withMethod(filled, method)
  const model = modelFor(form, method, params.genModel)
  if (!model) return params

  const kept = model.code === params.genModel ? params : {}
  const defaults = VIDEO_MODEL_DEFAULTS[model.code]
  const option =
    findResolutionOption(model, kept.resolution) ??
    findResolutionOption(model, defaults?.resolution) ??
    model.resolutionOptions?.[0]
  const durations = option?.durations ?? []
  const ratios = followsFirstFrame(model, method) ? ['adaptive'] : (model.aspectRatios ?? [])
  for (const key of UNUSED_REFERENCES[method]) delete params[key]
  return {
    ...params,
    genModel: model.code,
    resolution: option?.resolution,
    duration:
      [Number(kept.duration), defaults?.duration].find((seconds) => durations.includes(seconds!)) ??
      durations[0],
    aspectRatio: ratios.find((ratio) => ratio === kept.aspectRatio) ?? ratios[0],
  }
}

/** As `normalizeVideoParams`, with resolution, duration and ratio back at the model's own. */
export const resetVideoParams = (form: ParamForm, params: NodeParams) =>
  normalizeVideoParams(form, {
    ...params,
    resolution: undefined,
    duration: undefined,
    aspectRatio: undefined,
  })

function methodFor(params: NodeParams, models: GenerationModel[]): VideoMethod {
  if (isTextToVideo(params)) return 'text'
  const methods = ['omni', 'first_last'] as const
  return (
    methods.find((method) => method === params.referenceMode) ??
    methods.find((method) => models.some((model) => supportsMethod(model, method))) ??
    'omni'
  )
}

function modelFor(form: ParamForm, method: VideoMethod, wanted: unknown) {
  const fitting = modelsFor(form, method)
  const created = method === 'text' ? 'defaultForTextToVideo' : 'defaultForImageToVideo'
  const preferred = form.isRestyle ? 'defaultForVideoEditing' : created
  return (
    fitting.find(({ code }) => code === wanted) ?? fitting.find((model) => model[preferred]) ?? fitting[0]
  )
}
