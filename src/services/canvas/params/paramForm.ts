import type { GenerationModel } from '@/services/generation/records'
import type { CatalogEntry, NodeParams } from '../canvasRecords'
import { isTextToVideo } from '../nodeParams'

/** The step that a form shows. */
export interface CanvasParamSource {
  catalogEntry?: CatalogEntry
  intent?: string
  params: NodeParams
  /** The argument and task keys of the ports that an edge feeds. */
  wiredArgumentKeys?: string[]
}

/** How a video is made: from its text alone, from a first and a last frame, or from mixed references. */
export type VideoMethod = 'text' | 'first_last' | 'omni'

export const PRO_IMAGE_MODEL = 'seedream_5_pro'

function videoMethodOf(params: NodeParams): VideoMethod {
  if (isTextToVideo(params)) return 'text'
  return params.referenceMode === 'first_last' ? 'first_last' : 'omni'
}

/** A step with all that the rules of its form ask about it. */
export function paramForm(source: CanvasParamSource, models: GenerationModel[]) {
  const { catalogEntry, intent, params, wiredArgumentKeys = [] } = source
  const capability = catalogEntry?.capability ?? ''
  const isVideo = capability === 'video.generate'
  const isImage = capability === 'image.generate'
  return {
    catalogEntry,
    capability,
    intent,
    params,
    wiredArgumentKeys,
    isVideo,
    isImage,
    isRestyle: isVideo && intent === 'restyle',
    isProImage: isImage && params.genModel === PRO_IMAGE_MODEL,
    isImageSet: isImage && params.outputMode === 'set',
    method: videoMethodOf(params),
    /** Of a video step. */
    models,
    model: models.find(({ code }) => code === params.genModel),
  }
}

export type ParamForm = ReturnType<typeof paramForm>
