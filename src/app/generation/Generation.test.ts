import { expect, test, vi } from 'vitest'
import type { AppController } from '@/app/AppController'
import type { MobileMode } from '@/services/generation/records'
import { sweepChoices } from '@/testing/sweepChoices'
import { sweepFaults } from '@/testing/sweepFaults'
import { PHONE_NUMBER, reloadedApp, signedInApp, toolOf, type SignedInApp } from '@/testing/testApp'

const VIDEO_PATH = '/video/generation/submissions'

/** Opens a tool as its screen does, and writes a prompt. */
async function opened(app: AppController, tool: 'image' | 'generate', count = 1) {
  await app.tools.openTool(toolOf(tool))
  const store = app.models.generation
  await store.load()
  if (!store.pending) Object.assign(store, { prompt: 'A lake at night', count })
  return store
}

const generate = ({ models }: AppController) =>
  models.generation.submit(models.generation.estimatedCredits ?? -1)
const quietly = (step: Promise<unknown>) => step.catch(() => {})

function finishAll({ service }: SignedInApp) {
  for (const task of service.sandbox.tasks.all.values()) task.length = 0
}

for (const [name, tool, expected] of [
  ['a set of images', 'image', 1],
  ['each of three videos', 'generate', 3],
] as const) {
  sweepFaults({
    name,
    expected,
    prepare: (app) => opened(app, tool, 3),
    start: (app) => quietly(generate(app)),
    waysOut: {
      query: async (app) => quietly((await opened(app, tool)).sendPending()),
      'given up': async (app) => (await opened(app, tool)).giveUp(),
    },
    again: async (app, user) => {
      await opened(app, tool, 3 - user.account().charges)
      await generate(app)
    },
    async other(app) {
      const store = await opened(app, tool, 3)
      store.prompt = 'A lake at noon'
      await quietly(generate(app))
    },
  })
}

sweepChoices({
  name: 'a video between two frames',
  async prepare(app, { service }) {
    const store = await opened(app, 'generate')
    store.setMobileMode('frames')
    // Chosen for another mode, and not seen in this one.
    store.addReferences([service.addAsset(PHONE_NUMBER, { name: 'hidden.jpg' })])
  },
  places: {
    frame: [
      ({ models }, { service }) =>
        models.generation.addReferences([service.addAsset(PHONE_NUMBER, { name: 'a.jpg' })], 'first'),
      ({ models }, { phone }) => {
        phone.pick({ name: 'b.jpg' })
        return models.generation.uploadReferences('image', 'first')
      },
    ],
  },
  ready: ({ models }) => models.generation.estimatedCredits !== undefined,
  confirm: generate,
  shown: ({ models }) => [models.generation.firstFrame?.id],
  path: VIDEO_PATH,
  sent: ({ task }) => [task.refImageAssetId, ...task.elementImageAssetIds],
})

test('each kind keeps its form until the session ends, also while the other is open', async () => {
  const { app, phone } = await signedInApp()
  const store = await opened(app, 'image', 3)
  const chosen = { model: 'seedream_5_pro', resolution: '2k', aspectRatio: '16:9', count: 3 }
  store.selectModel(chosen.model)
  Object.assign(store, chosen)
  await store.load()
  expect(store).toMatchObject(chosen)
  phone.pick({ name: 'a.jpg' })
  const { library } = app.models
  vi.spyOn(library, 'asset').mockImplementationOnce(async (id) => {
    await app.tools.openTool(toolOf('generate'))
    return library.asset(id)
  })
  await store.uploadReferences('image', 'first')
  const { refImageAssetId } = store.payload()
  expect(refImageAssetId).toBeGreaterThan(0)
  await app.tools.openTool(toolOf('generate'))
  expect(store).toMatchObject({ count: 1, prompt: '', firstFrame: undefined })
  store.count = 2
  expect(await opened(app, 'image', 3)).toMatchObject(chosen)
  expect(store.payload()).toMatchObject({ refImageAssetId })
  expect(store.urls[refImageAssetId!]).toBeTruthy()
  await app.navigation.logout()
  expect(store).toMatchObject({ count: 1, model: '', firstFrame: undefined })
  await app.tools.openTool(toolOf('generate'))
  expect(store.count).toBe(1)
})

test('a reference image stays when the one that is to replace it does not arrive', async () => {
  const { app, phone, service } = await signedInApp()
  const store = await opened(app, 'image')
  phone.pick({ name: 'a.jpg' })
  await store.uploadReferences('image', 'first')
  const order = store.payload()
  service.fault({ method: 'POST', path: '/file/app-upload/media', effect: 'never-arrives' })
  phone.pick({ name: 'b.jpg' })
  await quietly(store.uploadReferences('image', 'first'))
  expect(store.payload()).toEqual(order)

  service.fault({ method: 'POST', path: '/file/app-upload/media', effect: 'delay', ms: 200 })
  phone.pick({ name: 'c.jpg' })
  const late = store.uploadReferences('image', 'first')
  await vi.waitFor(() => expect(store.media.busy).toBe(true))
  expect(store.validate).toThrow('BUSY')
  store.cancelUpload()
  store.validate()
  await late
  expect(store.payload()).toEqual(order)
})

test('a prompt goes on naming the same references when one is removed', async () => {
  const { app, service } = await signedInApp()
  const store = await opened(app, 'generate')
  const names = ['a.jpg', 'b.mp4', 'c.jpg', 'd.jpg']
  store.addReferences(names.map((name) => service.addAsset(PHONE_NUMBER, { name })))
  store.prompt = '@图片1看@图片2和@图片3，@视频1，@图片10，a@图片b.com'
  store.removeReference(0)
  expect(store.prompt).toBe('@图片3看@图片1和@图片2，@视频1，@图片10，a@图片b.com')
  store.addReferences([service.addAsset(PHONE_NUMBER, { name: 'new.jpg' })])
  expect(store.references.map(({ name }) => name)).toEqual(['b.mp4', 'c.jpg', 'd.jpg', 'new.jpg'])
})

test('for every model and mode, the estimate is what the service charges', async () => {
  const user = await signedInApp()
  const { app, service } = user
  const picture = service.addAsset(PHONE_NUMBER, { name: 'a.jpg' })
  const clip = service.addAsset(PHONE_NUMBER, { name: 'b.mp4', seconds: 2.4 })
  const paysEstimate = async () => {
    service.sandbox.credits.welcome(service.sandbox.accounts.byPhone(PHONE_NUMBER)!)
    const before = user.account().balance
    await generate(app)
    const store = app.models.generation
    expect(before - user.account().balance, JSON.stringify(store.payload())).toBe(store.estimatedCredits)
  }

  const store = await opened(app, 'generate', 2)
  Object.assign(store, { references: [picture, clip], firstFrame: picture })
  for (const mode of ['text', 'ref', 'frames'] as MobileMode[]) {
    store.setMobileMode(mode)
    for (const model of store.models.filter((listed) => store.modelFitsMode(listed))) {
      store.selectModel(model.code)
      for (const resolution of store.resolutions) {
        store.chooseResolution(resolution)
        store.duration = store.durations.at(-1)!
        await paysEstimate()
      }
    }
  }
  await opened(app, 'image')
  for (const model of store.models) {
    store.count = 9
    store.selectModel(model.code)
    for (const resolution of store.resolutions) {
      store.chooseResolution(resolution)
      await paysEstimate()
    }
  }
}, 30_000)

test('a refusal frees the form, which offers only the videos that are still missing', async () => {
  const user = await signedInApp()
  const store = await opened(user.app, 'generate', 3)
  user.service.fault({ method: 'POST', path: VIDEO_PATH, effect: 'refuse', skip: 1, message: 'No' })
  await expect(generate(user.app)).rejects.toThrow('No')
  expect(store).toMatchObject({ pending: undefined, busy: false, error: 'No', count: 1, historyTotal: 2 })
  await generate(user.app)
  expect(user.account().charges).toBe(3)
})

test('a lost reply is told before the list has loaded, not after a look-up that went well', async () => {
  const user = await signedInApp()
  const store = await opened(user.app, 'generate', 2)
  user.service.fault({ method: 'POST', path: VIDEO_PATH, effect: 'lose-reply', skip: 1 })
  await expect(generate(user.app)).rejects.toThrow('request:fail')
  expect(store).toMatchObject({ unconfirmed: true, historyLoading: true })
})

test('a video that arrives after its press was given up is not paid again with the next press', async () => {
  const user = await signedInApp()
  const { app, service } = user
  const store = await opened(app, 'generate', 3)
  service.fault({ method: 'POST', path: VIDEO_PATH, effect: 'hold', skip: 2 })
  await quietly(generate(app))
  await expect(generate(app)).rejects.toThrow('SUBMIT_UNKNOWN')
  service.fault({ method: 'POST', path: VIDEO_PATH, effect: 'refuse' })
  await quietly(store.sendPending())
  await store.giveUp()
  await service.deliver()
  await expect(generate(app)).rejects.toThrow('ARRIVED_EARLIER')
  expect([store.count, user.account().charges]).toEqual([1, 3])
  await generate(app)
  expect(user.account().charges).toBe(4)
})

test('three videos are three, also when one of them arrives after its press was given up', async () => {
  const user = await signedInApp()
  const { app, service } = user
  const store = await opened(app, 'generate', 3)
  service.fault({ method: 'POST', path: VIDEO_PATH, effect: 'hold', skip: 1 })
  await quietly(generate(app))
  await store.giveUp()
  await service.deliver()
  await expect(generate(app)).rejects.toThrow('ARRIVED_EARLIER')
  expect([store.count, store.historyTotal]).toEqual([1, 2])
  await generate(app)
  expect(user.account().charges).toBe(3)
})

test('a late video is the first of the next press, whatever its count', async () => {
  const user = await signedInApp()
  const { app, service } = user
  const store = await opened(app, 'generate', 3)
  service.fault({ method: 'POST', path: VIDEO_PATH, effect: 'hold' })
  await quietly(generate(app))
  await store.giveUp()
  store.count = 1
  await generate(app)
  await service.deliver()
  expect(user.account().charges).toBe(1)
})

test('a press that is refused for a raised price shows the new one, and keeps the settings', async () => {
  const user = await signedInApp()
  const store = await opened(user.app, 'image')
  store.aspectRatio = '16:9'
  const price = store.estimatedCredits
  store.imageRates = { [store.model]: { [store.resolution]: 1 } }
  await expect(generate(user.app)).rejects.toThrow()
  expect(store).toMatchObject({ estimatedCredits: price, aspectRatio: '16:9', busy: false })
})

test('a reload shows the open press with its settings; what a second tab finished is not sent again', async () => {
  const user = await signedInApp()
  const first = await opened(user.app, 'generate', 3)
  first.setMobileMode('frames')
  first.addReferences([user.service.addAsset(PHONE_NUMBER, { name: 'a.jpg' })], 'first')
  first.selectModel('minimax_h3')
  first.duration = 8
  user.service.fault({ method: 'POST', path: VIDEO_PATH, effect: 'lose-reply', skip: 1 })
  await quietly(generate(user.app))

  const app = await reloadedApp(user.phone)
  user.service.fault({ method: 'GET', path: '/video/generation/models', effect: 'never-arrives' })
  expect((await opened(app, 'generate')).prompt).toBe(first.prompt)
  const second = await opened(app, 'generate')
  expect(second).toMatchObject({ unconfirmed: true, model: 'minimax_h3', duration: 8, count: 3 })
  expect(second.payload()).toEqual(first.payload())

  // Settled before its reference could be had, it leaves that in the form all the same.
  const third = (await reloadedApp(user.phone)).models.generation
  user.service.fault({ method: 'GET', path: '/asset/*', effect: 'never-arrives' })
  const loading = third.load()
  await third.sendPending()
  await loading
  expect(third.firstFrame).toEqual(first.firstFrame)
  await second.sendPending()
  await first.sendPending()
  expect(user.sent(VIDEO_PATH)).toBe(3)
  expect(first.pending).toBeUndefined()
  expect(new Set(first.history.map(({ drawId }) => drawId)).size).toBe(1)
  expect(first.history.map(({ drawIndex }) => drawIndex)).toEqual([2, 1, 0])
})

test.each<[string, object, number]>([
  ['five items', {}, 5],
  ['a fractional price', { credits: 1.5 }, 1],
  ['another path', { path: '/order/create' }, 1],
])('a stored press with %s is not taken up', async (_, change, length) => {
  const { app, phone, credential } = await signedInApp()
  const item = { requestId: 'a', credits: 1, path: VIDEO_PATH, task: {}, ...change }
  const { owner } = credential
  phone.storeDraft!(owner, 'generation:video', { owner, items: Array.from({ length }, () => item) })
  expect((await opened(app, 'generate')).pending).toBeUndefined()
})

test('the form keeps what a model offers, and high resolutions are for those who have paid', async () => {
  const { app } = await signedInApp()
  const store = await opened(app, 'image')
  store.selectModel('seedream_5_pro')
  store.count = 9
  await opened(app, 'generate', store.count)
  store.selectModel('hailuo_2_3')
  expect(store).toMatchObject({ count: 4, resolution: '768P', duration: 5, aspectRatio: '16:9' })
  store.duration = 10
  store.chooseResolution('1080P')
  expect(store.duration).toBe(5)
  store.validate()
  app.models.library.rights!.packageRemainingQuota = 0
  expect(store.validate).toThrow('paidOnlySettingTip')
  store.setMobileMode('frames')
  expect(store.model).toBe('seedance_2_0')
  expect(store.validate).toThrow('REFERENCE_REQUIRED')
})

test('assets of the library become references; reuse brings them back unless the user types meanwhile', async () => {
  const { app, service } = await signedInApp()
  const assets = ['a.jpg', 'b.mp4'].map((name) => service.addAsset(PHONE_NUMBER, { name }))
  await app.tools.useAssets(assets, toolOf('generate'))
  const store = await opened(app, 'generate')
  store.duration = 7
  const task = store.payload()
  expect(task.referenceAssetIds).toEqual(assets.map(({ id }) => id))
  await generate(app)

  store.setMobileMode('text')
  Object.assign(store, { references: [], urls: {}, duration: 5 })
  const overtaken = store.reuse(store.history[0]!)
  store.prompt = 'Something else'
  await overtaken
  expect(store).toMatchObject({ prompt: 'Something else', references: [], reusing: false })
  expect(await store.reuse(store.history[0]!)).toBe(false)
  expect(store.payload()).toEqual(task)
  expect(Object.keys(store.urls)).toEqual([String(assets[0]!.id)])

  service.sandbox.library.assets.delete(assets[1]!.id)
  expect(await store.reuse(store.history[0]!)).toBe(true)
  expect(store.payload().referenceAssetIds).toEqual([assets[0]!.id])
})

test('a picture of the library is in the video, also after a model that takes no frames', async () => {
  const { app, service } = await signedInApp()
  const store = await opened(app, 'generate')
  store.setMobileMode('ref')
  store.selectModel('wan3_0_video')
  const picture = service.addAsset(PHONE_NUMBER, { name: 'a.jpg' })
  await app.tools.useAssets([picture], toolOf('generate'))
  await store.load()
  expect(store.payload().refImageAssetId).toBe(picture.id)
})

test('images are chosen, kept once and deleted when they have finished', async () => {
  const user = await signedInApp()
  const store = await opened(user.app, 'image', 2)
  await generate(user.app)
  await expect(store.deleteHistory(store.history[0]!)).rejects.toThrow('TASK_RUNNING')
  store.prompt = 'A lake [fail]'
  await generate(user.app)
  finishAll(user)
  await store.loadHistory()
  const [failed, done] = store.history
  expect(failed).toMatchObject({ status: 2, failReason: expect.any(String) })

  await store.selectImage(done!, 1)
  await Promise.all([store.saveImage(done!, 1), store.saveImage(done!, 1)])
  await store.deleteHistory(failed!)
  await store.loadHistory()
  expect(store.history).toMatchObject([{ selectedIndex: 1 }])
  expect(store.historyTotal).toBe(1)
  // As after an hour.
  vi.setSystemTime(Date.now() + 3600_000)
  store.history[0]!.artifacts![0]!.url = ''
  await user.app.navigation.show()
  expect(store.history[0]!.artifacts![0]!.url).toContain('://')
  vi.useRealTimers()
  expect(user.account().assets).toMatchObject([{ kind: 'image', media: { width: 960, height: 960 } }])
})

test('while one is being made, and after an hour away, the list keeps its further pages, and shows what was paid when its own load failed', async () => {
  const user = await signedInApp()
  const { app, service } = user
  const store = await opened(app, 'generate')
  for (const prompt of ['Dawn', 'Noon', 'Dusk', 'Night']) {
    finishAll(user)
    Object.assign(store, { prompt, count: 4 })
    await generate(app)
  }
  await Promise.all([app.page.poll!.tick(), store.loadHistory(true)])
  await app.page.poll!.tick()
  vi.setSystemTime(Date.now() + 3600_000)
  await app.navigation.show()
  vi.useRealTimers()
  expect(store.history).toHaveLength(16)

  service.fault({ method: 'GET', path: '/video/generation/history', effect: 'refuse' })
  store.prompt = 'Dawn again'
  await generate(app)
  await app.page.poll!.tick()
  expect(store.history[0]!.prompt).toBe('Dawn again')
})

test('what was just generated is listed once, at once, until it is deleted, though the history of the service lags', async () => {
  const user = await signedInApp()
  const { app, service } = user
  const store = await opened(app, 'generate', 2)
  service.lag(60_000)
  await store.loadHistory()
  await generate(app)
  Object.assign(store, { prompt: 'A lake at noon', count: 1 })
  await generate(app)
  const listed = () => [
    store.historyTotal,
    ...store.history.map(({ prompt, drawIndex }) => [prompt, drawIndex]),
  ]
  const started = [3, ['A lake at noon', 0], ['A lake at night', 1], ['A lake at night', 0]]
  expect(listed()).toEqual(started)
  service.lag(0)
  await store.generated.follow('video')
  expect(listed()).toEqual(started)

  finishAll(user)
  const { collections, library } = app.models
  await collections.deleteWork(await library.work(store.history[0]!.taskId))
  await store.loadHistory()
  expect(store.historyTotal).toBe(2)

  service.lag(60_000)
  await library.works.search()
  await store.deleteHistory(store.history[0]!)
  await library.works.search()
  expect(library.works.records).toHaveLength(1)
})
