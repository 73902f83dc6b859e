import type { AssetRecord, FailureInfo } from '@/session/records'

export type GenerationKind = 'image' | 'video'
/** 0 from text alone, 1 from references. */
export type GenerationMode = 0 | 1
/** Mixed references, or a first and a last frame. */
export type ReferenceMode = 'omni' | 'first_last'
/** Mode and reference mode as the one choice that the screen offers. */
export type MobileMode = 'text' | 'ref' | 'frames'
/** How an image is to follow its reference image. */
export type ReferencePolicy = 'reference' | 'identity' | 'edit'
export type ReferenceSlot = 'first' | 'last' | 'references'

/** A model as the service lists it. */
export interface GenerationModel {
  code: string
  displayName: string
  /** The model's family, which decides how it is billed. */
  provider?: string | null
  /** Video: "fast", "standard" or "premium". */
  tier?: string | null
  description?: string | null
  /** Among "t2v" (from text), "i2v" (from references) and "edit". */
  modes?: string[] | null
  /** Image. */
  resolutions?: string[] | null
  defaultResolution?: string | null
  defaultImageCount?: number | null
  /** Images of one request; 1 when absent. */
  maxImages?: number | null
  /** Video: the lengths in seconds that each resolution offers. */
  resolutionOptions?: { resolution: string; durations: number[] }[] | null
  aspectRatios?: string[] | null
  referenceModes?: ReferenceMode[] | null
  promptMaxChars?: number | null
  maxReferenceImages?: number | null
  defaultForTextToVideo?: boolean | null
  defaultForImageToVideo?: boolean | null
  defaultForVideoEditing?: boolean | null
  aspectRatioFollowsFirstFrame?: boolean | null
  /** Optional fields of a task that the model understands. */
  supportedOptionalParams?: string[] | null
}

/** Credits for one image, by model code and resolution. */
export type ImageRates = Record<string, Record<string, number>>
/** Credits for 60 seconds, by rate key. */
export type VideoRates = Record<string, number>

export interface ImageCatalogue {
  models: GenerationModel[]
  aspectRatios: string[]
  rates: ImageRates
  defaultAspectRatio: string
  defaultModel: string
}

export interface VideoCatalogue {
  tiers: { tier: string; models: GenerationModel[] }[]
  rates?: VideoRates | null
  inputVideoRates?: VideoRates | null
}

/** What the service is asked to generate. */
export interface GenerationTask {
  prompt: string
  genModel: string
  resolution: string
  /** "W:H", or "adaptive" for that of the first frame. */
  aspectRatio?: string
  imageCount?: number
  referencePolicy?: ReferencePolicy
  genMode?: GenerationMode
  /** Seconds. */
  duration?: number
  negativePrompt?: string
  /** An image's reference image, or a video's first frame. */
  refImageAssetId?: number
  endFrameAssetId?: number
  elementImageAssetIds?: number[]
  referenceAssetIds?: number[]
  /** The same for all videos of one press. */
  drawId?: string
  /** The video's place in its draw, from 0. */
  drawIndex?: number
}

/** One image of a finished image task. */
export interface GeneratedImage {
  index: number
  url: string
  fileName?: string | null
}

/** What a work was once asked for. The service has null for what the task did not say. */
export type PastTask = {
  [Field in keyof GenerationTask]:
    | GenerationTask[Field]
    | (undefined extends GenerationTask[Field] ? null : never)
}

/** One row of the history. */
export interface GenerationRecord extends PastTask {
  taskId: number
  /** 0 running, 1 succeeded, 2 failed. */
  status: number
  createTime: string
  destFileS3Id?: number | null
  /** The `index` of the image that the user kept. */
  selectedIndex?: number | null
  artifacts?: GeneratedImage[] | null
  videoUrl?: string | null
  coverUrl?: string | null
  failReason?: string | null
  failureInfo?: FailureInfo | null
}

/** What the user chose and wrote; all that a price, a check and a task are worked out from. */
export interface GenerationForm {
  kind: GenerationKind
  mode: GenerationMode
  referenceMode: ReferenceMode
  prompt: string
  negativePrompt: string
  model: string
  /** The model whose code is `model`. */
  readonly spec: GenerationModel | undefined
  /** Seconds. */
  duration: number
  resolution: string
  aspectRatio: string
  /** Images of the request, or videos. */
  count: number
  referencePolicy: ReferencePolicy
  references: AssetRecord[]
  firstFrame: AssetRecord | undefined
  lastFrame: AssetRecord | undefined
}
