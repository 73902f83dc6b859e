import type { Feature } from '../Feature.ts'
import { supportRoutes } from './routes.ts'

export const support: Feature = { routes: [supportRoutes] }
