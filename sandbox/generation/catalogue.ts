/*
 * Holds the image and video models on offer, with the rates that their prices are worked out from.
 * The routes send these tables to the client, the plans check each order against them, and the
 * price functions look up a rate by model code and resolution. The tables are tied together only
 * by these strings, so a code or resolution must be spelled the same, capitals included, in a
 * model and in its rates. A pair without a rate has no price, and an order for it is refused.
 */
import type { GenerationModel, ImageRates, VideoRates } from '../../src/services/generation/records.ts'
import type { ServiceLanguage } from '../refusals.ts'
import type { Names } from '../Seed.ts'
import { SWAP_MODEL, SWAP_RATE } from '../videoTools/prices.ts'

/**
 * `about` holds the Chinese text first and the English second; describeModel replaces it with a
 * single `description` before a model is sent.
 */
export type ListedModel = GenerationModel & { about: Names }

/**
 * Both ends are included: seconds(4, 12) gives the nine values from 4 to 12.
 */
const seconds = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => from + index)
/**
 * Gives every listed resolution the same durations. A model whose durations differ by resolution
 * joins several calls, as with 5 and 10 seconds at 768P but only 5 at 1080P.
 */
const each = (resolutions: string[], durations: number[]) =>
  resolutions.map((resolution) => ({ resolution, durations }))

/**
 * The first one is also sent to the client as the default.
 */
export const IMAGE_RATIOS = ['1:1', '3:4', '4:3', '9:16', '16:9', '21:9']
/**
 * 'adaptive' names no width and height, so a result made for it falls back to a wide clip.
 */
const VIDEO_RATIOS = ['16:9', '9:16', '1:1', '4:3', '3:4', 'adaptive']
/**
 * A model with these ratios can still take 'adaptive': videoPlan allows it when the picture comes
 * from a first frame.
 */
const FIXED_RATIOS = ['16:9', '9:16']

/**
 * The first model is sent as the default. One without `maxImages` makes a single image per task.
 * An order's resolution is checked against IMAGE_RATES and not against `resolutions`, so the two
 * have to agree.
 */
export const IMAGE_MODELS: ListedModel[] = [
  {
    code: 'seedream_5_lite',
    displayName: 'Lite',
    about: ['出图快，适合日常创作', 'Quick results for everyday images'],
    resolutions: ['2k', '4k'],
    defaultResolution: '2k',
    maxImages: 4,
  },
  {
    code: 'seedream_5_pro',
    displayName: 'Pro',
    about: ['细节更丰富，适合正式作品', 'Finer detail for finished work'],
    resolutions: ['1k', '2k'],
    defaultResolution: '1k',
    maxImages: 9,
  },
  {
    code: 'sketch',
    displayName: 'Sketch',
    about: ['一次一张，先试试想法', 'One image at a time, for trying an idea'],
    resolutions: ['1k'],
  },
]

/**
 * Credits for one image, multiplied by the number ordered: three images of seedream_5_lite at 4k
 * cost 8 * 3 = 24.
 */
export const IMAGE_RATES: ImageRates = {
  seedream_5_lite: { '2k': 5, '4k': 8 },
  seedream_5_pro: { '1k': 8, '2k': 14 },
  sketch: { '1k': 2 },
}

/**
 * `provider` chooses the price formula, and `tier` must be one that the routes list, or the model
 * is missing from the reply. For 'minimax' the rate's key also holds the duration: ten seconds of
 * hailuo_2_3 at 768P use hailuo_2_3_768P_10s, so 140 * 10 / 60 is rounded up to 24 credits.
 */
export const VIDEO_MODELS: ListedModel[] = [
  {
    code: 'hailuo_2_3_fast',
    displayName: 'Hailuo 2.3 Fast',
    about: ['让一张图片很快动起来', 'Brings a picture to life quickly'],
    tier: 'fast',
    provider: 'minimax',
    modes: ['i2v'],
    referenceModes: ['first_last'],
    resolutionOptions: [...each(['768P'], [5, 10]), ...each(['1080P'], [5])],
    aspectRatios: FIXED_RATIOS,
    aspectRatioFollowsFirstFrame: true,
    promptMaxChars: 2000,
  },
  {
    code: 'hailuo_2_3',
    displayName: 'Hailuo 2.3',
    about: ['只凭文字，动作流畅', 'Fluid motion from text alone'],
    tier: 'fast',
    provider: 'minimax',
    modes: ['t2v'],
    resolutionOptions: [...each(['768P'], [5, 10]), ...each(['1080P'], [5])],
    aspectRatios: FIXED_RATIOS,
    promptMaxChars: 2000,
  },
  {
    code: 'seedance_2_0',
    displayName: 'Seedance 2.0',
    about: ['画面和动作均衡，适合多数视频', 'Balanced picture and motion for most videos'],
    tier: 'standard',
    provider: 'seedance',
    modes: ['t2v', 'i2v', 'edit'],
    referenceModes: ['omni', 'first_last'],
    resolutionOptions: each(['480p', '720p', '1080p'], seconds(4, 12)),
    aspectRatios: VIDEO_RATIOS,
    defaultForTextToVideo: true,
    defaultForImageToVideo: true,
    defaultForVideoEditing: true,
  },
  {
    code: SWAP_MODEL,
    displayName: 'Wan 3.0',
    about: ['擅长按参考图改动视频', 'Good at changing a video to match an image'],
    tier: 'standard',
    provider: 'wan',
    modes: ['t2v', 'i2v', 'edit'],
    referenceModes: ['omni'],
    resolutionOptions: each(['720P'], [5, 10, 15]),
    aspectRatios: VIDEO_RATIOS,
    maxReferenceImages: 4,
    supportedOptionalParams: ['negativePrompt'],
  },
  {
    code: 'minimax_h3',
    displayName: 'MiniMax H3',
    about: ['镜头感强，适合有情节的画面', 'Cinematic shots for scenes with a story'],
    tier: 'premium',
    provider: 'minimax_h3',
    modes: ['t2v', 'i2v'],
    referenceModes: ['omni', 'first_last'],
    resolutionOptions: each(['768P', '1080P'], seconds(5, 10)),
    aspectRatios: VIDEO_RATIOS,
    aspectRatioFollowsFirstFrame: true,
  },
  {
    code: 'minimax_h3_max',
    displayName: 'MiniMax H3 Max',
    about: ['质感更好，适合正式成片', 'More polish for final videos'],
    tier: 'premium',
    provider: 'minimax_h3',
    modes: ['t2v', 'i2v'],
    referenceModes: ['omni', 'first_last'],
    resolutionOptions: [...each(['480P', '768P'], seconds(5, 10)), ...each(['4k'], [5])],
    aspectRatios: VIDEO_RATIOS,
  },
]

/** Credits for 60 seconds. */
export const VIDEO_RATES: VideoRates = {
  hailuo_2_3_fast_768P_5s: 110,
  hailuo_2_3_fast_768P_10s: 95,
  hailuo_2_3_fast_1080P_5s: 190,
  hailuo_2_3_768P_5s: 160,
  hailuo_2_3_768P_10s: 140,
  hailuo_2_3_1080P_5s: 280,
  seedance_2_0_480p: 170,
  seedance_2_0_720p: 350,
  seedance_2_0_1080p: 790,
  seedance_2_0_480p_video_input: 110,
  seedance_2_0_720p_video_input: 215,
  seedance_2_0_1080p_video_input: 485,
  [`${SWAP_MODEL}_720P`]: 250,
  [`${SWAP_MODEL}_720P_video_input`]: SWAP_RATE,
  minimax_h3_768P: 410,
  minimax_h3_1080P: 650,
  minimax_h3_max_480P: 380,
  minimax_h3_max_768P: 590,
  minimax_h3_max_4k: 1900,
}

/** Credits for 60 seconds of reference video. */
export const INPUT_VIDEO_RATES: VideoRates = {
  minimax_h3_max_480P: 130,
  minimax_h3_max_768P: 200,
  minimax_h3_max_4k: 640,
}

/**
 * Takes `about` out, so that the reply doesn't carry both texts, and puts one of them in as
 * `description`. Every language other than 'en' gets the Chinese one. The listed model itself
 * stays unchanged.
 */
export function describeModel({ about, ...model }: ListedModel, language: ServiceLanguage): GenerationModel {
  return { ...model, description: about[language === 'en' ? 1 : 0] }
}
