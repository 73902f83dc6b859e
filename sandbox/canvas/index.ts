import type { Feature } from '../Feature.ts'
import { Canvases } from './Canvases.ts'
import { canvasRoutes, runRoutes } from './routes.ts'
import { sameVideo, separatedVoice } from './steps.ts'

export const canvas: Feature = {
  routes: [runRoutes, canvasRoutes],
  results: { 16: separatedVoice, 22: sameVideo, 55: sameVideo },
  settle: (sandbox) => sandbox.part(Canvases).settle(),
}
