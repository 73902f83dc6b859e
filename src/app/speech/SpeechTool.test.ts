import { expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import type { VoiceRecord } from '@/session/records'
import { sweepChoices } from '@/testing/sweepChoices'
import { sweepFaults } from '@/testing/sweepFaults'
import { PHONE_NUMBER, reloadedApp, signedInApp, toolOf } from '@/testing/testApp'
import type { AppController } from '../AppController'

const SCRIPT = '城市从不入睡，它只是换了一种声音。'
const SUBMISSION = { method: 'POST', path: '/task/text-dubbing/submissions' }

async function write({ models, speechTool }: AppController, volume = 50) {
  models.speech.update({ text: SCRIPT, volume })
  await speechTool.useVoice({ id: '1001' } as VoiceRecord)
}

sweepFaults({
  name: 'speech',
  prepare: (app) => write(app),
  start: (app) => app.speechTool.confirmSubmit(),
  waysOut: {
    async 'sent again'({ resume, speechTool }) {
      if (resume.unfinished) await resume.open()
      if (speechTool.state.speechRetryOpen) await speechTool.retrySpeechSubmit()
    },
    async 'given up'({ models, resume, speechTool }) {
      if (resume.unfinished) await resume.open()
      if (models.flow.mayGiveUp) await speechTool.giveUp()
    },
  },
  async other(_, { phone }) {
    const app = await reloadedApp(phone)
    await write(app, 80)
    await app.speechTool.confirmSubmit()
  },
})

sweepChoices({
  name: 'speech',
  async prepare(app) {
    await write(app)
    app.models.speech.update({ mode: 'translate', originalText: 'Hello.', originalLanguage: 'en' })
    app.models.speech.updateText('您好。')
    await app.models.speech.estimate()
  },
  places: {
    script: [({ models }) => models.speech.translateSource(false, true)],
    voice: ['1002', '1003'].map(
      (id) =>
        ({ models }) =>
          models.speech.selectVoice({ id } as VoiceRecord),
    ),
  },
  ready: ({ models }) => models.speech.ready,
  confirm: ({ speechTool }) => speechTool.confirmSubmit(),
  shown: ({ models }) => [models.speech.voice?.id, models.speech.text],
  path: SUBMISSION.path,
  sent: ({ timbre, text }) => [timbre, text],
})

test('speech opens as a work, and its draft stays locked until a new one is begun', async () => {
  const { app, state, account } = await signedInApp()
  await write(app)
  await Promise.all([app.speechTool.confirmSubmit(), app.speechTool.confirmSubmit()])
  expect([state.page, state.detail?.textPreview, app.totalCredits]).toEqual([
    'detail',
    SCRIPT,
    account().balance,
  ])
  app.navigation.back()
  expect([state.page, app.models.speech.locked]).toEqual(['speech', true])
  await app.speechTool.newSpeechDraft()
  expect([app.models.speech.ready, account().charges]).toEqual([true, 1])
})

test.each(['en-US', 'zh-CN'] as const)('a new script in %s is in that language', async (locale) => {
  const { app, state } = await signedInApp()
  state.locale = locale
  await nextTick()
  expect(locale).toContain(app.models.speech.language)
})

test('credits bought outside the app count when one comes back to it', async () => {
  const { app, service } = await signedInApp()
  const { accounts, credits } = service.sandbox
  const user = accounts.byToken(app.models.flow.token)!
  credits.spend(user, credits.balance(user).total, 'Spent')
  await write(app)
  expect(app.models.speech.ready).toBe(false)
  credits.raise(user, 'purchase', 500, 'packs', 'Bought')
  await app.navigation.show()
  expect(app.models.speech.ready).toBe(true)
  await vi.waitFor(() => expect(app.totalCredits).toBe(500))
})

test.each(['lose-reply', 'refuse'] as const)(
  'speech that meets "%s" leaves the video form as it was',
  async (effect) => {
    const { app, service } = await signedInApp()
    const { batch, flow, taskForm } = app.models
    const videos = [service.addAsset(PHONE_NUMBER), service.addAsset(PHONE_NUMBER)]
    await app.tools.useAssets(videos, toolOf('erase'))
    await app.sources.applyRegions([{ x: 0, y: 0, width: 1, height: 0.5 }])
    await write(app)
    service.fault({ ...SUBMISSION, effect })
    await app.speechTool.confirmSubmit()
    if (app.resume.unfinished) await app.resume.open()
    await app.tools.openTool(toolOf('erase'))
    expect([flow.video?.name, batch.assets, taskForm.regions.length]).toEqual([videos[0]!.name, videos, 1])
    expect(app.quotes.canSubmit).toBe(true)
  },
)

test('speech that never arrived is offered again from any tool, and its script outlives a refusal', async () => {
  const { app, phone, service } = await signedInApp()
  await write(app)
  service.fault({ ...SUBMISSION, effect: 'never-arrives' })
  await app.speechTool.confirmSubmit()

  const { models, speechTool, state, tools } = await reloadedApp(phone)
  await tools.openTool(toolOf('erase'))
  await vi.waitFor(() => expect([state.page, speechTool.state.speechRetryOpen]).toEqual(['speech', true]))
  service.fault({ ...SUBMISSION, effect: 'refuse', message: 'Not today.' })
  await speechTool.retrySpeechSubmit()
  expect(state.notice).toBe('Not today.')
  await speechTool.giveUp()
  expect(models.speech).toMatchObject({ text: SCRIPT, voice: { name: '清岚' }, ready: true })
})

test.each([{ text: '改过的文稿。' }, { volume: 80 }])(
  'speech that was given up and arrives late does not stand in for one with %j',
  async (change) => {
    const { app, service, state } = await signedInApp()
    const { models, speechTool } = app
    await write(app)
    service.fault({ ...SUBMISSION, effect: 'hold' })
    await speechTool.confirmSubmit()
    await speechTool.resume()
    models.speech.update(change)
    await speechTool.giveUp()
    await service.deliver()
    await speechTool.confirmSubmit()
    const spoken = models.speech.signature()
    await models.speech.useHistory(state.detail!.id)
    expect(models.speech.signature()).toBe(spoken)
  },
)

test('speech that was given up here and sent again by another tab is paid again only when it is confirmed here', async () => {
  const { app, phone, service, account } = await signedInApp()
  await write(app)
  service.fault({ ...SUBMISSION, effect: 'never-arrives' })
  await app.speechTool.confirmSubmit()
  const other = await reloadedApp(phone)
  for (const tab of [app, other]) await tab.speechTool.resume()
  await app.speechTool.giveUp()
  await other.speechTool.retrySpeechSubmit()
  expect([app.state.page, app.models.speech.ready, account().charges]).toEqual(['speech', true, 1])
  await app.speechTool.confirmSubmit()
  expect([app.state.page, account().charges]).toEqual(['detail', 2])
})
