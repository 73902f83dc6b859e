import type { Feature } from '../Feature.ts'
import { optionRoutes } from './optionRoutes.ts'
import { returnSource } from './results.ts'
import { videoToolRoutes } from './routes.ts'
import { seedVideoWorks } from './seed.ts'

const TASK_TYPES = [1, 10, 12, 13, 15, 17, 25, 26]

export const videoTools: Feature = {
  routes: [videoToolRoutes, optionRoutes],
  results: Object.fromEntries(TASK_TYPES.map((taskType) => [taskType, returnSource])),
  seed: seedVideoWorks,
}
