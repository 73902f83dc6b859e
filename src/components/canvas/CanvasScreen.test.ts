import { boundAssetIds } from '@/services/canvas/boardGraph'
import type { AssetRecord } from '@/session/records'
import { sweepChoices } from '@/testing/sweepChoices'
import { PHONE_NUMBER } from '@/testing/testApp'
import { fromTemplate } from '@/testing/testCanvas'
import { CanvasScreen } from './CanvasScreen'

const VIDEO = 'sourceVideo'
let screen: CanvasScreen

/** The buttons of a step's sheet rest while the canvas works. */
function bind(assets: AssetRecord[] | undefined) {
  if (assets && screen.editable) screen.canvas.bindAssets(VIDEO, assets)
}

sweepChoices({
  name: 'a step of a canvas',
  async prepare(app, user) {
    screen = new CanvasScreen(
      await fromTemplate(app, user, 'videoLocalization'),
      () => 'en-US',
      async () => true,
    )
  },
  places: {
    resource: [
      (_, { service }) => bind([service.addAsset(PHONE_NUMBER, { name: 'library.mp4' })]),
      async ({ models: { canvasMedia } }, { phone }) => {
        phone.pick({ name: 'phone.mp4' })
        await canvasMedia.choose('video')
        bind(await screen.choices.fetch('resource', () => canvasMedia.uploadAll()))
      },
    ],
  },
  ready: () => screen.editable && !screen.choices.waiting,
  confirm: async () => {
    await screen.canvas.preparePartial('translate', 'NODE_ONLY')
    await screen.canvas.confirmRun()
  },
  shown: () => boundAssetIds(screen.node(VIDEO)!.data)[0],
  path: '/partial-runs',
  sent: ({ item }) => item.inputAssetIds[VIDEO],
})
