import type { Feature } from '../Feature.ts'
import { castRoutes } from './routes.ts'
import { seedEpisode } from './seed.ts'

export const cast: Feature = { routes: [castRoutes], seed: seedEpisode }
