import { PERSON_SWAP, ROLE_TRANSLATION } from '../../src/session/taskTypes.ts'
import { FIXTURE_SECONDS } from '../fixtures.ts'
import type { Asset, TaskPlan } from '../records.ts'
import type { Outcome, Seed } from '../Seed.ts'
import { isPricedVideoTask, swapPrice, videoPrice } from './prices.ts'

const WORKS: [place: number, taskType: number, outcome: Outcome, clip: number][] = [
  [0, 1, 'running', 0],
  [2, 12, 'done', 2],
  [3, 1, 'done', 0],
  [5, 15, 'failed', 3],
  [6, 13, 'done', 4],
  [8, 10, 'done', 3],
  [9, 26, 'done', 0],
  [10, 12, 'done', 1],
  [12, 17, 'expired', 0],
  [14, 1, 'done', 4],
  [15, 15, 'done', 3],
  [16, 12, 'failed', 0],
  [17, 25, 'done', 3],
  [18, 1, 'done', 1],
  [20, 17, 'cancelled', 3],
  [21, 13, 'done', 2],
  [23, 12, 'done', 4],
  [24, 1, 'done', 2],
  [25, 10, 'done', 0],
]

/** Works in every state. */
export function seedVideoWorks(seed: Seed) {
  for (const [place, taskType, outcome, clip] of WORKS.toReversed()) {
    seed.work(planOf(taskType, seed.clips[clip]!), outcome, place)
  }
}

function planOf(taskType: number, asset: Asset): TaskPlan {
  const cost = isPricedVideoTask(taskType)
    ? videoPrice({ taskType, seconds: FIXTURE_SECONDS }).cost
    : swapPrice(FIXTURE_SECONDS)
  const workMode = taskType === PERSON_SWAP ? 'PERSON_SWAP' : undefined
  return {
    taskType,
    name: asset.name,
    cost,
    asset,
    params: {},
    workMode,
    waitsForRoles: taskType === ROLE_TRANSLATION,
  }
}
