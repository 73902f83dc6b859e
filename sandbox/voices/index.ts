import type { Feature } from '../Feature.ts'
import { voiceRoutes } from './routes.ts'

export const voices: Feature = { routes: [voiceRoutes] }
