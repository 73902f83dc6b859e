/*
 * Gives a seeded account two finished image works and one finished video. They are planned and
 * priced by the functions that real orders use, but skip the checks on an order's fields. The
 * models and resolutions chosen here must therefore have a rate.
 */
import { IMAGE_GENERATION, VIDEO_GENERATION } from '../../src/session/taskTypes.ts'
import type { Names, Seed } from '../Seed.ts'
import { generationPlan } from './plans.ts'
import { generatedVideoPrice, imagePrice } from './prices.ts'

const FOREST: Names = ['雨后的森林，晨光穿过树叶', 'A forest after rain, morning light through the leaves']
const SEA: Names = ['黄昏的海边，远处是群山', 'The sea at dusk, with hills in the distance']
const DUNES: Names = ['日落时分，镜头缓缓掠过沙丘', 'The camera drifts over sand dunes at sunset']

const IMAGE = { genModel: 'seedream_5_lite', resolution: '2k' }
/**
 * Costs 350 * 6 / 60 = 35 credits, as no reference video is involved.
 */
const VIDEO = { genModel: 'seedance_2_0', genMode: 0, resolution: '720p', duration: 6, aspectRatio: '16:9' }

export function seedGenerated(seed: Seed) {
  const images = (prompt: Names, imageCount: number, aspectRatio: string, place: number) => {
    // At 5 credits an image, SEA costs 5 and the two images of FOREST cost 10.
    const cost = imagePrice(IMAGE.genModel, IMAGE.resolution, imageCount)!
    const params = { ...IMAGE, imageCount, aspectRatio }
    seed.work(generationPlan(IMAGE_GENERATION, seed.named(prompt), cost, params), 'done', place)
  }
  images(SEA, 1, '16:9', 19)
  seed.work(
    generationPlan(VIDEO_GENERATION, seed.named(DUNES), generatedVideoPrice(VIDEO)!, VIDEO),
    'done',
    11,
  )
  images(FOREST, 2, '1:1', 7)
}
