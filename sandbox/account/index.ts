import type { Feature } from '../Feature.ts'
import { userRoutes } from './routes.ts'

export const account: Feature = { routes: [userRoutes] }
