import type { Feature } from '../Feature.ts'
import { agentControls, agentRoutes } from './routes.ts'

export const agent: Feature = { routes: [agentRoutes], controls: agentControls }
