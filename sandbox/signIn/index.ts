import type { Feature } from '../Feature.ts'
import { loginRoutes } from './routes.ts'

export const signIn: Feature = { routes: [loginRoutes] }
