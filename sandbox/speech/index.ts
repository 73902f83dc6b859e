/*
 * Registers speech as a feature: routes, seed, description, and speakText as finisher of task
 * types 2 and 23.
 */
import type { Feature } from '../Feature.ts'
import { describeSpeech, speakText } from './results.ts'
import { speechRoutes } from './routes.ts'
import { seedSpeech } from './seed.ts'

export const speech: Feature = {
  routes: [speechRoutes],
  results: { 2: speakText, 23: speakText },
  describe: describeSpeech,
  seed: seedSpeech,
}
