import type { VoiceRecord } from '@/session/records'
import { sweepChoices, type PaidForm } from '@/testing/sweepChoices'
import { PHONE_NUMBER, toolOf, type SignedInApp } from '@/testing/testApp'
import type { AppController } from '../AppController'

const asset = ({ service }: SignedInApp, name: string) => service.addAsset(PHONE_NUMBER, { name })

/** The create form pays from its dock and the confirmation. */
const DOCK: Pick<PaidForm, 'ready' | 'confirm'> = {
  ready: (app) => app.page.submission!().ready,
  confirm(app) {
    const { submit, confirm } = app.page.submission!()
    submit()
    return confirm()
  },
}

const openWith = (tool: string) => (app: AppController, user: SignedInApp) =>
  app.tools.useAssets([asset(user, 'video.mp4')], toolOf(tool))

sweepChoices({
  ...DOCK,
  name: 'a head swap',
  async prepare(app, user) {
    await openWith('face')(app, user)
    await app.create.setFaceMode('head')
  },
  places: {
    portrait: ['a.jpg', 'b.jpg'].map((name) => async (app, user) => {
      await app.places.selectPortrait([asset(user, name)])
      app.models.taskForm.portraitAgreed = true
    }),
  },
  shown: ({ models }) => models.taskForm.portrait?.assetId,
  path: '/video/generation/edit/submissions',
  sent: ({ task }) => task.referenceImageAssetIds[0],
})

sweepChoices({
  ...DOCK,
  name: 'a translation',
  prepare: openWith('translate'),
  places: {
    voice: ['1001', '1002'].map((id) => (app) => app.places.chooseTaskVoice({ id } as VoiceRecord)),
  },
  shown: ({ models }) => models.taskForm.voice?.id,
  path: '/task/submissions',
  sent: ({ task }) => task.timbre,
})
