import { expect, test, vi } from 'vitest'
import { troubleAt } from '@/platform/testPlatform'
import { TOOL_CATALOG } from '@/session/catalog'
import type { AssetRecord } from '@/session/records'
import type { AppController } from './AppController'
import { reloadedApp, signedInApp } from './testApp'

type SignedIn = Awaited<ReturnType<typeof signedInApp>>

const VIDEO = { duration: 12, width: 640, height: 360 }

async function importVideos({ app, phone }: SignedIn, count: number) {
  const { collections, mediaImport } = app.models
  phone.pick(...Array.from({ length: count }, (_, index) => ({ name: `${index}.mp4`, ...VIDEO })))
  await mediaImport.choose('video')
  await mediaImport.upload()
  const assets: AssetRecord[] = []
  for (const { assetId } of mediaImport.files) assets.push(await collections.assetDetail(assetId))
  return assets
}

const toolOf = (key: string) => TOOL_CATALOG.find((tool) => tool.key === key)!

/** Each way to pay for videos, up to its price. */
const WAYS = {
  async single(user: SignedIn) {
    await user.app.tools.useAssets(await importVideos(user, 1), toolOf('erase'))
  },
  async batch(user: SignedIn) {
    await user.app.tools.useAssets(await importVideos(user, 3), toolOf('translate'))
  },
  async swap(user: SignedIn) {
    const { app, phone } = user
    await app.tools.openTool(toolOf('face'))
    await app.swap.setFaceMode('head')
    await app.sources.selectVideoAssets(await importVideos(user, 2))
    phone.pick({ name: 'face.png' })
    await app.swap.pickImage()
    app.state.portraitAgreed = true
  },
}

/** Takes the next steps that the app offers, until nothing is open. */
async function goOn(app: AppController) {
  const { models, resume } = app
  if (resume.unfinished) await resume.open()
  if (models.batch.pending) await resume.resumeBatch()
  if (models.personSwap.pending) await resume.resumePerson()
  if (models.flow.unclaimed) await resume.giveUp()
}

const sweep = (['single', 'batch', 'swap'] as const).flatMap((way) =>
  (['lose-reply', 'never-arrives', 'refuse'] as const).map((effect) => [way, effect] as const),
)

test.each(sweep)(
  '%s: whatever request meets "%s", every video is charged once or none is',
  async (way, effect) => {
    // Back on the home screen every task has its id.
    for (let n = 1, page = ''; page !== 'home'; n++) {
      const user = await signedInApp()
      await WAYS[way](user)
      const videos = user.app.models.batch.assets.length
      troubleAt(user, n, effect)
      await user.app.quotes.confirmSubmit()
      page = user.state.page

      const app = await reloadedApp(user.phone)
      await goOn(app)
      expect(app.resume.unfinished).toBe(false)
      const { charges, tasks } = user.account()
      expect([0, videos]).toContain(tasks.length)
      expect(new Set(tasks.map(({ assetId }) => assetId)).size).toBe(tasks.length)
      expect(charges).toBe(tasks.length)
      await app.tools.openTool(toolOf('erase'))
      expect(app.sources.locked).toBe(false)
    }
  },
)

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

test('a video given up while its submission is still on its way is charged once when it is sent again', async () => {
  const user = await signedInApp()
  const { app, phone } = user
  await WAYS.batch(user)
  const { request } = phone
  let arrive: (() => unknown) | undefined
  phone.request = (path, method, ...rest) => {
    const last = user.account().tasks.length === 2
    if (arrive || !last || method !== 'POST') return request(path, method, ...rest)
    arrive = () => request(path, method, ...rest)
    return Promise.reject(new Error('request:fail timeout'))
  }
  await app.quotes.confirmSubmit()
  await app.resume.giveUpBatch()
  await arrive?.()
  await app.quotes.confirmSubmit()
  expect([app.state.page, user.account().tasks.length]).toEqual(['home', 3])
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

test('a batch given up half way leaves the videos to choose that have no task', async () => {
  const user = await signedInApp()
  const { app } = user
  await WAYS.batch(user)
  // The limits and the first video pass.
  troubleAt(user, 3, 'refuse')
  await app.quotes.confirmSubmit()
  await app.resume.giveUpBatch()
  expect(app.models.batch.assets.map(({ name }) => name)).toEqual(['1.mp4', '2.mp4'])
  await app.quotes.confirmSubmit()
  const { tasks } = user.account()
  expect(tasks.map(({ assetName }) => assetName).toSorted()).toEqual(['0.mp4', '1.mp4', '2.mp4'])
})
