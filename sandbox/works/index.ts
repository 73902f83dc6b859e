import type { Feature } from '../Feature.ts'
import { taskRoutes } from './routes.ts'

export const works: Feature = { routes: [taskRoutes] }
