import type { Feature } from '../Feature.ts'
import { fileRoutes } from './routes.ts'

export const uploads: Feature = { routes: [fileRoutes] }
