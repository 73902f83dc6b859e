import type { Feature } from '../Feature.ts'
import { projectRoutes, subtitleRoutes } from './routes.ts'
import { projectControls, seedProjects } from './sampleProjects.ts'

export const editor: Feature = {
  routes: [projectRoutes, subtitleRoutes],
  controls: projectControls,
  seed: seedProjects,
}
