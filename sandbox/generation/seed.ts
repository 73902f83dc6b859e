import type { Names, Seed } from '../Seed.ts'

const PROMPTS: Names[] = [
  ['雨后的森林，晨光穿过树叶', 'A forest after rain, morning light through the leaves'],
  ['海边的灯塔，黄昏', 'A lighthouse by the sea at dusk'],
]

const WORKS: [place: number, taskType: number, prompt: number][] = [
  [19, 21, 1],
  [11, 20, 1],
  [7, 21, 0],
]

export function seedGenerated(seed: Seed) {
  for (const [place, taskType, prompt] of WORKS) {
    const text = seed.named(PROMPTS[prompt]!)
    seed.work({ taskType, name: text, text, cost: Math.ceil(text.length / 5), params: {} }, 'done', place)
  }
}
