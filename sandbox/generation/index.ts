import type { Feature } from '../Feature.ts'
import { drawPrompt, packagedClip } from './results.ts'
import { seedGenerated } from './seed.ts'

export const generation: Feature = { results: { 20: packagedClip, 21: drawPrompt }, seed: seedGenerated }
