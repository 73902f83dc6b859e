import type { Feature } from '../Feature.ts'
import { Canvases } from './Canvases.ts'
import { canvasRoutes, runRoutes } from './routes.ts'
import { mixedVideo, separatedVoice } from './steps.ts'

export const canvas: Feature = {
  routes: [runRoutes, canvasRoutes],
  results: { 16: separatedVoice, 22: mixedVideo, 55: mixedVideo },
  settle: (sandbox) => sandbox.part(Canvases).settle(),
}
