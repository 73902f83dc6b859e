import type { Feature } from '../Feature.ts'
import { projectRoutes } from './groupRoutes.ts'
import { assetRoutes } from './routes.ts'
import { seedAssets } from './seed.ts'

export const assets: Feature = { routes: [assetRoutes, projectRoutes], seed: seedAssets }
