import { VIDEO_TASKS, HEAD_SWAP, PERSON_SWAP } from '../../src/session/taskTypes.ts'
import type { Feature } from '../Feature.ts'
import { optionRoutes } from './optionRoutes.ts'
import { returnSource } from './returnSource.ts'
import { videoToolRoutes } from './routes.ts'
import { seedVideoWorks } from './seed.ts'

const TASK_TYPES = [...VIDEO_TASKS, HEAD_SWAP, PERSON_SWAP]

export const videoTools: Feature = {
  routes: [videoToolRoutes, optionRoutes],
  results: Object.fromEntries(TASK_TYPES.map((taskType) => [taskType, returnSource])),
  seed: seedVideoWorks,
}
