import { expect, test, vi } from 'vitest'
import type { AssetRecord, VoiceRecord } from '@/session/records'
import { sweepFaults } from '@/testing/sweepFaults'
import {
  PHONE_NUMBER,
  reloadedApp,
  signedInApp,
  toolOf,
  type SignedInApp as SignedIn,
} from '@/testing/testApp'
import type { AppController } from '../AppController'

const VIDEO = { duration: 12, width: 640, height: 360 }

async function importVideos({ app, phone }: SignedIn, count: number) {
  const { collections, mediaImport } = app.models
  phone.pick(
    ...Array.from({ length: count }, (_, index) => ({ name: `${index}.mp4`, size: 2048 + index, ...VIDEO })),
  )
  await mediaImport.choose('video')
  await mediaImport.upload()
  const assets: AssetRecord[] = []
  for (const { assetId } of mediaImport.files) assets.push(await collections.assetDetail(assetId))
  mediaImport.clear()
  return assets
}

async function pickPortrait({ app, phone }: SignedIn, size = 2048) {
  phone.pick({ name: 'face.png', size })
  await app.places.pickImage()
  app.models.taskForm.portraitAgreed = true
}

async function headSwap(user: SignedIn, videos: AssetRecord[], portraitSize?: number) {
  const { create, sources, tools } = user.app
  await tools.openTool(toolOf('face'))
  await create.setFaceMode('head')
  await sources.selectVideoAssets(videos)
  await pickPortrait(user, portraitSize)
}

/** Each way to pay for videos, up to its price. */
const WAYS = {
  async single(user: SignedIn) {
    await user.app.tools.useAssets(await importVideos(user, 1), toolOf('erase'))
  },
  async batch(user: SignedIn) {
    await user.app.tools.useAssets(await importVideos(user, 3), toolOf('translate'))
  },
  async swap(user: SignedIn) {
    await headSwap(user, await importVideos(user, 2))
  },
  async face(user: SignedIn) {
    await user.app.tools.useAssets(await importVideos(user, 2), toolOf('face'))
    await pickPortrait(user)
  },
  async lip(user: SignedIn) {
    await user.app.tools.useAssets(await importVideos(user, 1), toolOf('lip'))
    user.phone.pick({ name: 'voice.mp3' })
    await user.app.places.uploadLipAudio()
  },
}

/** Submits videos of the library from an empty form. */
async function submitAnew(
  user: SignedIn,
  way: keyof typeof WAYS,
  { tool, unpaidOnly }: { tool: string; unpaidOnly: boolean },
) {
  const app = await reloadedApp(user.phone)
  await app.tools.openTool(toolOf(tool))
  await app.sources.clearSource()
  await app.assets.loadAssets()
  const paid = unpaidOnly ? user.account().tasks.map(({ assetId }) => assetId) : []
  const videos = app.models.library.assets.records.filter(
    ({ id, kind }) => kind === 'video' && !paid.includes(id),
  )
  if (!unpaidOnly) Object.assign(app.models.taskForm, OTHER_OPTIONS)
  if (way === 'swap') await headSwap({ ...user, app }, videos, unpaidOnly ? undefined : 3072)
  else await app.sources.selectVideoAssets(videos)
  await app.quotes.confirmSubmit()
}

const OTHER_OPTIONS = { removeSubtitle: true, eraseMode: 2, regions: [{ x: 0, y: 0, width: 1, height: 0.5 }] }

const waysOut = {
  async 'sent again'({ models, resume }: AppController) {
    if (resume.unfinished) await resume.open()
    if (models.batch.pending) await resume.resumeBatch()
    if (models.personSwap.pending) await resume.resumePerson()
    if (models.flow.mayGiveUp) await resume.giveUp()
  },
  async 'given up'({ models, resume }: AppController) {
    if (resume.unfinished) await resume.open()
    if (models.flow.mayGiveUp) await resume.giveUp()
    else if (resume.unfinished) await resume.giveUpBatch()
  },
}

for (const [way, tool, expected] of [
  ['single', 'erase', 1],
  ['batch', 'translate', 3],
  ['swap', 'face', 2],
] as const) {
  sweepFaults({
    name: `a ${way} submission`,
    expected,
    prepare: (_, user) => WAYS[way](user),
    start: (app) => app.quotes.confirmSubmit(),
    waysOut,
    again: (_, user) => submitAnew(user, way, { tool, unpaidOnly: true }),
    other: (_, user) => submitAnew(user, way, { tool, unpaidOnly: false }),
  })
}

test.each([
  ['single', 1],
  ['batch', 3],
  ['swap', 2],
  ['face', 2],
  ['lip', 1],
] as const)(
  'a %s submission that was given up and arrives late is paid once, though its files were uploaded anew',
  async (way, videos) => {
    const user = await signedInApp()
    const { app, service } = user
    await WAYS[way](user)
    service.fault({ method: 'POST', path: '*/submissions', effect: 'hold' })
    await app.quotes.confirmSubmit()
    await waysOut['given up'](app)
    await WAYS[way](user)
    await app.quotes.confirmSubmit()
    await service.deliver()
    expect(user.account().charges).toBe(videos)
  },
)

const chosenIn = ({ models }: AppController) => [
  models.batch.assets.map(({ id }) => id),
  models.taskForm.payload(),
]

test.each([
  ['single', 'erase'],
  ['batch', 'translate'],
  ['swap', 'face'],
  ['face', 'face'],
  ['lip', 'lip'],
] as const)('a %s form comes back after a reload as it was chosen', async (way, tool) => {
  const user = await signedInApp()
  await WAYS[way](user)
  const regions = [{ x: 0, y: 0.8, width: 1, height: 0.2 }]
  Object.assign(user.app.models.taskForm, { destLang: 'ko', eraseMode: 2, originalLang: 'ja', regions })
  await user.app.quotes.estimate()
  for (const isSent of [false, true]) {
    user.service.fault({ method: 'POST', path: '*/submissions', effect: 'never-arrives' })
    if (isSent) await user.app.quotes.confirmSubmit()
    const app = await reloadedApp(user.phone)
    if (isSent) await waysOut['given up'](app)
    await app.tools.openTool(toolOf(tool))
    app.models.taskForm.portraitAgreed = true
    expect([app.quotes.canSubmit, ...chosenIn(app)]).toEqual([true, ...chosenIn(user.app)])
  }
})

test('a place of subtitles comes back from a form that was stored while all tools shared one', async () => {
  const user = await signedInApp()
  const { flow, taskForm } = user.app.models
  await WAYS.batch(user)
  Object.assign(taskForm, { subtitleSource: 'screen', regions: [{ x: 0, y: 0.8, width: 1, height: 0.2 }] })
  await user.app.quotes.estimate()
  Object.assign(flow.recovery!.form!, { drawn: undefined, regions: taskForm.regions })
  flow.note()
  const app = await reloadedApp(user.phone)
  await app.tools.openTool(toolOf('translate'))
  expect([app.quotes.canSubmit, ...chosenIn(app)]).toEqual([true, ...chosenIn(user.app)])
})

test.each<[string, keyof typeof WAYS, (user: SignedIn) => unknown]>([
  ['portrait', 'face', ({ app }) => app.places.pickImage()],
  [
    'portrait of the library',
    'face',
    ({ app, service }) => app.places.selectPortrait([service.addAsset(PHONE_NUMBER, { name: 'new.png' })]),
  ],
  ['sound', 'lip', ({ app }) => app.places.uploadLipAudio()],
])('a %s that fails to arrive leaves the one before it in the order', async (_, way, choose) => {
  const user = await signedInApp()
  const { app, phone, service } = user
  await WAYS[way](user)
  const before = chosenIn(app)
  phone.pick({ name: way === 'lip' ? 'new.mp3' : 'new.png' })
  service.fault({ method: 'POST', path: '/file/*', effect: 'never-arrives' })
  await choose(user)
  expect(app.state.notice).not.toBe('')
  await vi.waitFor(() => expect(app.quotes.canSubmit).toBe(true))
  expect(chosenIn(app)).toEqual(before)
})

test.each(['on its way', 'deleted', 'more than the phone has room for'])(
  'a video does not come back without its sound, which is %s',
  async (fate) => {
    const user = await signedInApp()
    const { collections, mediaImport, taskForm } = user.app.models
    await WAYS.lip(user)
    if (fate === 'deleted') await collections.deleteAssets([taskForm.lipAudio!.id])
    else if (fate !== 'on its way') {
      const { items } = user.phone
      items.set = (key, text) => {
        if (text.includes('longer')) throw new Error('QuotaExceededError')
        return Map.prototype.set.call(items, key, text)
      }
      await user.app.places.selectLipAudio([{ ...taskForm.lipAudio!, name: 'longer.mp3' }])
    } else {
      user.service.fault({ method: 'POST', path: '/file/app-upload/*/complete', effect: 'delay', ms: 200 })
      user.phone.pick({ name: 'newer.mp3' })
      void user.app.places.uploadLipAudio()
      await vi.waitFor(() => expect(mediaImport.busy).toBe(true), { interval: 1 })
    }
    const app = await reloadedApp(user.phone)
    await app.tools.openTool(toolOf('lip'))
    await vi.waitFor(() => expect(app.models.flow.recovery).toBeUndefined())
    expect([app.models.flow.video, app.quotes.canSubmit]).toEqual([undefined, false])
  },
)

test('a voice that is deleted right after a reload leaves the rest of the form', async () => {
  const user = await signedInApp()
  await WAYS.batch(user)
  const { models, voiceLibrary } = await reloadedApp(user.phone)
  user.service.fault({ method: 'GET', path: '/timbre/selection/detail', effect: 'refuse' })
  await voiceLibrary.forget(user.app.models.taskForm.voice!)
  expect([models.flow.video?.name, models.batch.assets.length]).toEqual(['0.mp4', 3])
})

test('a video that is refused right after a reload is named, and leaves those that were chosen before', async () => {
  const user = await signedInApp()
  await WAYS.batch(user)
  const { models, state, tools } = await reloadedApp(user.phone)
  const videos = [12, 3].map((seconds) =>
    user.service.addAsset(PHONE_NUMBER, { name: `${seconds}.mp4`, seconds }),
  )
  await tools.useAssets(videos, toolOf('translate'))
  expect(state.notice).toBe('3.mp4: 短于 5 秒')
  await expect.poll(() => state.quote?.cost).toBeGreaterThan(0)
  expect(models.batch.assets).toHaveLength(3)
})

test('a video that is chosen while a deleted one is looked up stays', async () => {
  const user = await signedInApp()
  const [chosen, deleted] = await importVideos(user, 2)
  await user.app.tools.useAssets([deleted!], toolOf('erase'))
  await user.app.models.collections.deleteAssets([deleted!.id])
  const app = await reloadedApp(user.phone)
  const limits = { method: 'GET', path: '/user/right/video/param/limit' }
  user.service.fault({ ...limits, effect: 'delay', ms: 50, times: 2 })
  await app.tools.useAssets([chosen!], toolOf('erase'))
  expect(app.models.flow.video?.name).toBe(chosen!.name)
})

test.each(['video', 'portrait'])(
  'a sound of the library is taken right after a reload, though the earlier %s was deleted',
  async (deleted) => {
    const user = await signedInApp()
    const { app, phone, service } = user
    const [portrait, sound] = ['face.png', 'voice.wav'].map((name) =>
      service.addAsset(PHONE_NUMBER, { name }),
    )
    await WAYS.face(user)
    await app.places.selectPortrait([portrait!])
    const { batch, collections } = app.models
    await collections.deleteAssets([deleted === 'video' ? batch.assets[0]!.id : portrait!.id])
    const { models, tools } = await reloadedApp(phone)
    await tools.useAssets([sound!], toolOf('lip'))
    expect([models.flow.video, models.taskForm.lipAudio?.name]).toEqual([undefined, 'voice.wav'])
  },
)

test('the rest of a batch that is given up right after a reload keeps its sound', async () => {
  const user = await signedInApp()
  const { app, service } = user
  await app.tools.useAssets(await importVideos(user, 2), toolOf('lip'))
  await app.places.selectLipAudio([service.addAsset(PHONE_NUMBER, { name: 'voice.wav' })])
  service.fault({ method: 'POST', path: '/task/submissions', effect: 'never-arrives', skip: 1 })
  await app.quotes.confirmSubmit()
  const { models, resume } = await reloadedApp(user.phone)
  await resume.giveUpBatch()
  expect([models.flow.video?.name, models.taskForm.lipAudio?.name]).toEqual(['1.mp4', 'voice.wav'])
})

test.each([1, 2])(
  'a given-up translation of %i videos that arrives late does not stand in for one into another language',
  async (count) => {
    const user = await signedInApp()
    const { app, service } = user
    await app.tools.useAssets(await importVideos(user, count), toolOf('translate'))
    service.fault({ method: 'POST', path: '/task/submissions', effect: 'hold' })
    await app.quotes.confirmSubmit()
    await waysOut['given up'](app)
    await service.deliver()
    app.models.taskForm.destLang = 'ja'
    await app.quotes.estimate()
    await app.quotes.confirmSubmit()
    expect(user.account().tasks).toHaveLength(1 + count)
  },
)

test('what an earlier batch has started is part of the same one that goes on, and is paid once', async () => {
  const user = await signedInApp()
  const { app, service } = user
  await WAYS.batch(user)
  for (const effect of ['hold', 'refuse'] as const) {
    service.fault({ method: 'POST', path: '/task/submissions', effect })
    await app.quotes.confirmSubmit()
    if (effect === 'hold') await app.resume.giveUpBatch()
  }
  await service.deliver()
  await app.resume.resumeBatch()
  expect([app.resume.unfinished, user.account().charges]).toEqual([false, 3])
})

test('the rest of a given-up batch names the video that has arrived, and pays only the others', async () => {
  const user = await signedInApp()
  const { app, service } = user
  await WAYS.batch(user)
  const regions = [{ x: 0, y: 0.8, width: 1, height: 0.2 }]
  Object.assign(app.models.taskForm, { subtitleSource: 'screen', regions })
  service.fault({ method: 'POST', path: '/task/submissions', effect: 'hold', skip: 1 })
  await app.quotes.confirmSubmit()
  await app.resume.giveUpBatch()
  await service.deliver()
  await app.quotes.confirmSubmit()
  expect(app.state.notice).toContain('1.mp4')
  expect(app.models.batch.assets.map(({ name }) => name)).toEqual(['2.mp4'])
  await app.quotes.confirmSubmit()
  expect(user.account().charges).toBe(3)
})

test('a swap given up in another tool leaves no paid video in the form, though the others do not fit it', async () => {
  const user = await signedInApp()
  const { app, service } = user
  const videos = [12, 12, 3].map((seconds) => service.addAsset(PHONE_NUMBER, { seconds }))
  await headSwap(user, videos)
  service.fault({ method: 'POST', path: '*/submissions', effect: 'never-arrives', skip: 1 })
  await app.quotes.confirmSubmit()
  await app.tools.openTool(toolOf('translate'))
  await app.resume.giveUpBatch()
  expect(app.models.batch.assets).toEqual(videos.slice(1))
})

test('a submission is not given up while a look-up may still find it', async () => {
  const user = await signedInApp()
  const { app, service } = user
  await WAYS.single(user)
  service.fault({ method: 'POST', path: '/task/submissions', effect: 'lose-reply' })
  await app.quotes.confirmSubmit()
  const lookUp = { method: 'GET', path: '/task/submissions/*' } as const
  service.fault({ ...lookUp, effect: 'never-arrives' })
  await app.resume.open()
  service.fault({ ...lookUp, effect: 'delay', ms: 50 })
  await Promise.all([app.resume.open(), app.resume.giveUp()])
  expect([app.state.page, app.resume.unfinished]).toEqual(['home', false])
  await app.tools.openTool(toolOf('erase'))
  expect([app.models.flow.video, app.quotes.canSubmit]).toEqual([undefined, false])
})

test('a batch that another tab has finished is not offered again', async () => {
  const user = await signedInApp()
  const { app, service } = user
  await WAYS.batch(user)
  service.fault({ method: 'POST', path: '/task/submissions', effect: 'never-arrives', skip: 1 })
  await app.quotes.confirmSubmit()
  await (await reloadedApp(user.phone)).resume.resumeBatch()
  await app.resume.giveUpBatch()
  expect([app.state.page, app.quotes.canSubmit, user.account().charges]).toEqual(['home', false, 3])
  expect(app.models.batch.assets).toEqual([])
})

test('a confirmed task is paid once and as it was confirmed, whatever is tapped during its checks', async () => {
  const user = await signedInApp()
  const { app, service } = user
  await WAYS.batch(user)
  service.fault({ method: 'GET', path: '/user/right/video/param/limit', effect: 'delay', ms: 50 })
  const first = app.quotes.confirmSubmit()
  expect([app.quotes.canSubmit, app.sources.locked]).toEqual([false, true])
  app.navigation.back()
  await Promise.all([first, app.quotes.confirmSubmit(), app.tools.openTool(toolOf('erase'))])
  expect(user.account().tasks.map(({ taskType }) => taskType)).toEqual([1, 1, 1])
})

test('a video chosen right after an upload is the one that is priced and paid', async () => {
  const user = await signedInApp()
  const { app, phone, service } = user
  const { batch, flow } = app.models
  const library = await importVideos(user, 1)
  await app.tools.openTool(toolOf('erase'))
  phone.pick({ name: 'new.mp4', ...VIDEO })
  await app.sources.choose()
  service.fault({ method: 'GET', path: '/asset/*', effect: 'delay', ms: 50 })
  const upload = app.sources.upload()
  await vi.waitFor(() => expect([flow.busy, flow.progress]).toEqual([false, 100]))
  await app.sources.selectVideoAssets(library)
  await upload
  expect(batch.assets.map(({ id }) => id)).toEqual([flow.recovery!.assetId])
})

test('a new video that the library has yet to measure has its price, and a swap of it once it is measured', async () => {
  const { app, phone } = await signedInApp()
  const { library } = app.models
  const asset = library.asset.bind(library)
  const unmeasured = vi
    .spyOn(library, 'asset')
    .mockImplementation(async (id) => ({ ...(await asset(id)), timeSpan: '0' }))
  await app.tools.openTool(toolOf('lip'))
  phone.pick({ name: 'new.mp4', ...VIDEO })
  await app.sources.choose()
  const price = app.state.quote!.cost
  await app.sources.upload()
  expect(app.state.quote!.cost).toBe(price)

  await app.tools.openTool(toolOf('face'))
  await app.create.setFaceMode('head')
  expect([app.state.quote, app.state.quoteError]).toEqual([null, '处理中'])
  unmeasured.mockRestore()
  await app.quotes.estimate()
  expect(app.state.quote!.cost).toBeGreaterThan(0)
})

test('a sound chosen while an older one is being uploaded stays', async () => {
  const { app, phone, service } = await signedInApp()
  const { mediaImport, taskForm } = app.models
  await app.tools.openTool(toolOf('lip'))
  service.fault({ method: 'POST', path: '/file/app-upload/*/complete', effect: 'delay', ms: 200 })
  phone.pick({ name: 'older.mp3' })
  const upload = app.places.uploadLipAudio()
  await vi.waitFor(() => expect(mediaImport.busy).toBe(true), { interval: 1 })
  const chosen = service.addAsset(PHONE_NUMBER, { name: 'newer.mp3' })
  await app.tools.useAssets([chosen], toolOf('lip'))
  await upload
  expect(taskForm.lipAudio?.id).toBe(chosen.id)
})

test('a task that one tab has lost sight of is not started again in another', async () => {
  const user = await signedInApp()
  await WAYS.single(user)
  const other = await reloadedApp(user.phone)
  await other.tools.openTool(toolOf('erase'))
  expect(other.quotes.canSubmit).toBe(true)

  user.service.fault({ method: 'POST', path: '/task/submissions', effect: 'lose-reply' })
  await user.app.quotes.confirmSubmit()
  await other.quotes.confirmSubmit()
  expect(other.resume.unfinished).toBe(true)
  await other.resume.open()
  expect([other.state.page, other.resume.unfinished]).toEqual(['home', false])
  expect(user.account().tasks).toHaveLength(1)
})

test.each(['single', 'batch'] as const)(
  'a %s submission that one tab has left open comes before a new one of the other kind in another',
  async (way) => {
    const user = await signedInApp()
    const other = await reloadedApp(user.phone)
    const videos = await importVideos(user, way === 'single' ? 2 : 1)
    await WAYS[way](user)
    await other.tools.useAssets(videos, toolOf('translate'))
    user.service.fault({ method: 'POST', path: '/task/submissions', effect: 'lose-reply' })
    await user.app.quotes.confirmSubmit()
    await other.quotes.confirmSubmit()
    expect([other.resume.unfinished, user.account().tasks.length]).toEqual([true, 1])
  },
)

test('a refused video is named and stays in the form, and the others are made', async () => {
  const user = await signedInApp()
  const { app, service } = user
  await WAYS.batch(user)
  const refusal = { method: 'POST', path: '/task/submissions', effect: 'refuse' } as const
  service.fault({ ...refusal, skip: 1, message: 'It was deleted' })
  await app.quotes.confirmSubmit()
  expect(app.state.notice).toBe('未提交：1.mp4。It was deleted')
  expect([app.resume.unfinished, app.models.batch.assets.map(({ name }) => name)]).toEqual([false, ['1.mp4']])
  await app.quotes.confirmSubmit()
  const { tasks } = user.account()
  expect(tasks.map(({ assetName }) => assetName).toSorted()).toEqual(['0.mp4', '1.mp4', '2.mp4'])
})

test('a swap whose rate has risen gets its new price, and can then be paid', async () => {
  const user = await signedInApp()
  const { app, service, state } = user
  const { personSwap } = app.models
  const video = service.addAsset(PHONE_NUMBER)
  await headSwap(user, [video])
  const earlier = Object.entries(personSwap.rates).map(([key, rate]) => [key, rate / 2])
  personSwap.rates = Object.fromEntries(earlier)
  state.quote!.cost = personSwap.quote(video)!
  await app.quotes.confirmSubmit()
  await vi.waitFor(() => expect(app.quotes.canSubmit).toBe(true))
  await app.quotes.confirmSubmit()
  expect(user.account().charges).toBe(1)
})

test('a swap is priced against the balance of now', async () => {
  const user = await signedInApp()
  const app = await reloadedApp(user.phone)
  await WAYS.single(user)
  await user.app.quotes.confirmSubmit()
  await headSwap({ ...user, app }, [user.service.addAsset(PHONE_NUMBER)])
  expect(app.state.quote?.remaining).toBe(user.account().balance)
})

test('a swap has no price while its rate of now is unknown', async () => {
  const user = await signedInApp()
  await WAYS.swap(user)
  user.service.fault({ method: 'GET', path: '/video/generation/models', effect: 'never-arrives' })
  await user.app.quotes.estimate()
  expect([user.state.quote, user.state.quoteError !== '']).toEqual([null, true])
})

test('subtitles have their price also when a voice chosen before did not load', async () => {
  const user = await signedInApp()
  const { models, places, quotes } = user.app
  await WAYS.batch(user)
  user.service.fault({ method: 'GET', path: '/timbre/selection/detail', effect: 'refuse' })
  const choice = places.chooseTaskVoice({ id: '1001' } as VoiceRecord)
  models.taskForm.translationMode = 'subtitle'
  await choice
  await vi.waitFor(() => expect(quotes.canSubmit).toBe(true))
})

test('what was priced and agreed to does not hold beside what another tab has left open', async () => {
  const user = await signedInApp()
  const other = await reloadedApp(user.phone)
  await WAYS.face({ ...user, app: other })
  await WAYS.swap(user)
  user.service.fault({ method: 'POST', path: '*/submissions', effect: 'never-arrives' })
  await user.app.quotes.confirmSubmit()
  await other.quotes.confirmSubmit()
  expect([other.state.quote, other.models.taskForm.portraitAgreed]).toEqual([null, false])
})

test('a video that another tab has left open takes over no price and no region', async () => {
  const user = await signedInApp()
  const app = await reloadedApp(user.phone)
  await WAYS.lip(user)
  await WAYS.single({ ...user, app })
  await app.sources.applyRegions([{ x: 0, y: 0, width: 1, height: 0.5 }])
  user.service.fault({ method: 'POST', path: '/task/submissions', effect: 'never-arrives' })
  await user.app.quotes.confirmSubmit()
  await app.sources.clearSource()
  expect(app.page.submission!().credits).toBeUndefined()
  await waysOut['given up'](app)
  expect(app.models.taskForm.regions).toEqual([])
})

test('a submission is done also when another tab has begun one before its work is shown', async () => {
  const user = await signedInApp()
  const { app, phone, service, state } = user
  const other = await reloadedApp(phone)
  await WAYS.lip({ ...user, app: other })
  await WAYS.single(user)
  const { request } = phone
  phone.request = async (...call) => {
    if (/^\/task\/\d+$/.test(call[0])) {
      phone.request = request
      service.fault({ method: 'POST', path: '/task/submissions', effect: 'never-arrives' })
      await other.quotes.confirmSubmit()
    }
    return request(...call)
  }
  await app.quotes.confirmSubmit()
  expect(state.page).toBe('home')
})

test('a price that comes back empty is a failure in words', async () => {
  const user = await signedInApp()
  user.service.fault({ method: 'POST', path: '/user/right/*', effect: 'refuse', code: 0 })
  await WAYS.single(user)
  expect(user.state.quoteError).toContain('服务暂时不可用')
})

test('a picker that had to wait does not open once the form is left', async () => {
  const user = await signedInApp()
  const { navigation, sources, state, tools } = user.app
  await WAYS.single(user)
  user.phone.pick({ name: 'late.mp4', ...VIDEO })
  for (const open of [sources.openRegion, sources.pickLibrary, sources.choose]) {
    await tools.openTool(toolOf('erase'))
    const opened = open()
    navigation.back()
    await opened
  }
  expect(state).toMatchObject({ regionOpen: false, assetPicker: '' })
  expect(user.app.models.flow.video?.name).toBe('0.mp4')
})

test('a library video whose address has run out is looked at under a new one', async () => {
  const user = await signedInApp()
  await WAYS.single(user)
  const { flow } = user.app.models
  flow.video!.path = 'run out'
  await user.app.sources.openRegion()
  expect([user.state.regionOpen, flow.video!.path]).toEqual([true, expect.stringContaining('://')])
})

test('a task that a gateway gave up on stays open until it is looked up', async () => {
  const user = await signedInApp()
  await WAYS.single(user)
  user.service.fault({ method: 'POST', path: '/task/submissions', effect: 'status', status: 504, code: 1500 })
  await user.app.quotes.confirmSubmit()
  expect(user.app.models.flow.unconfirmed).toBe(true)
})
