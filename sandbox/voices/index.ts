/*
 * Joins the voice routes, the example voices and the step that moves clones through their training
 * into one feature.
 */
import type { Feature } from '../Feature.ts'
import { designRoutes } from './designRoutes.ts'
import { ownVoiceRoutes } from './ownVoiceRoutes.ts'
import { catalogueRoutes } from './routes.ts'
import { seedVoices } from './seed.ts'
import { Voices } from './Voices.ts'

export const voices: Feature = {
  routes: [catalogueRoutes, ownVoiceRoutes, designRoutes],
  settle: (sandbox) => sandbox.part(Voices).settle(),
  seed: seedVoices,
}
