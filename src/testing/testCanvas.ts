import { vi } from 'vitest'
import type { AppController } from '@/app/AppController'
import type { CanvasModel } from '@/services/canvas/CanvasModel'
import { CANVAS_TEMPLATES, templateGraph } from '@/services/canvas/canvasTemplates'
import { PHONE_NUMBER, type SignedInApp } from './testApp'

const ENDINGS = { image: 'jpg', video: 'mp4', audio: 'wav' }

/** An unsaved canvas from a template, with one asset in each of its resource nodes. */
export async function fromTemplate({ models }: AppController, { service }: SignedInApp, key: string) {
  const { canvas } = models
  await canvas.list()
  canvas.newCanvas(
    key,
    templateGraph(
      CANVAS_TEMPLATES.find((template) => template.key === key)!,
      'en-US',
    ),
  )
  for (const { id, data } of canvas.nodes) {
    if (!data.resource) continue
    canvas.bindAssets(id, [service.addAsset(PHONE_NUMBER, { name: `${id}.${ENDINGS[data.resource.type]}` })])
  }
  return canvas
}

/** Lets the service do all that it can do for the shown run without the user. */
export async function untilStill(canvas: CanvasModel, { service }: SignedInApp) {
  service.clock(100_000)
  await vi.waitUntil(
    async () => {
      await canvas.loadRun(canvas.run!.id)
      const nodes = canvas.run!.items!.flatMap((item) => item.nodes)
      return !nodes.some(({ state }) => ['READY', 'SUBMITTED', 'RUNNING'].includes(state))
    },
    { interval: 1, timeout: 20_000 },
  )
}
