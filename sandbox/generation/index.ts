/*
 * Joins the generation routes, the functions that make a finished task's files, chosen by task
 * type, and the seeded works into one feature.
 */
import { IMAGE_GENERATION, VIDEO_GENERATION } from '../../src/session/taskTypes.ts'
import type { Feature } from '../Feature.ts'
import { finishImages, finishVideo } from './results.ts'
import { catalogueRoutes, generationRoutes } from './routes.ts'
import { seedGenerated } from './seed.ts'

export const generation: Feature = {
  routes: [catalogueRoutes, generationRoutes],
  results: { [VIDEO_GENERATION]: finishVideo, [IMAGE_GENERATION]: finishImages },
  seed: seedGenerated,
}
