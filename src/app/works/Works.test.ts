import { afterEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import type { WorkRecord } from '@/session/records'
import { PHONE_NUMBER, signedInApp } from '@/testing/testApp'
import type { AppController } from '../AppController'

afterEach(() => vi.useRealTimers())

const isErasedVideo = ({ taskType, status }: WorkRecord) => taskType === 12 && status === 1

/** The app with some works, and one of its finished videos opened. */
async function openedVideo() {
  const signedIn = await signedInApp()
  const { app, service } = signedIn
  service.fill(PHONE_NUMBER, { works: 20 })
  await app.works.loadWorks()
  const work = app.models.library.works.records.find(isErasedVideo)!
  await app.detail.openWork(work)
  return { ...signedIn, work }
}

test('the tab chosen last has its own media, also after a visit to another page', async () => {
  const { app, service, state } = await openedVideo()
  const result = state.detailUrl
  service.fault({ method: 'GET', path: '/task/*/download-plan', effect: 'delay', ms: 50 })
  const slow = app.detail.setDetailSource('result')
  await app.detail.setDetailSource('original')
  const original = state.detailUrl
  await slow
  expect(original).not.toBe(result)
  expect(state.detailUrl).toBe(original)

  app.navigation.go('account')
  app.navigation.back()
  await vi.waitFor(() => expect(state.detailUrl).toBe(original))
})

test('a cover is fetched once, and again when its address has run out', async () => {
  const { app, service, state } = await signedInApp()
  service.fill(PHONE_NUMBER, { works: 3 })
  const asked = vi.spyOn(app.models.library, 'mediaUrls')
  await app.works.loadWorks()
  const [[id, address]] = Object.entries(state.covers) as [[string, string]]
  await app.works.loadWorks()
  expect(asked).toHaveBeenCalledTimes(1)

  await app.works.pictureLost(address)
  expect(asked).toHaveBeenLastCalledWith([Number(id)])
  expect(state.covers[id]).toBeTruthy()
  // A file that can't be fetched at all is not asked for without end.
  await app.works.pictureLost(state.covers[id]!)
  expect(asked).toHaveBeenCalledTimes(2)
  await app.works.loadWorks()
  expect(asked).toHaveBeenCalledTimes(3)
})

test('a work that ends on its own page has ended in the list too', async () => {
  const { app, state, work } = await openedVideo()
  const { works } = app.models.library
  works.update({ ...work, status: 0, progress: 40 })
  await app.detail.refreshDetail()
  expect(state.detail?.status).toBe(1)
  expect(works.records.find(({ id }) => id === work.id)).toMatchObject({ status: 1, progress: 100 })
})

test.each<[string, (app: AppController, work: WorkRecord) => unknown]>([
  ['at home', (app) => app.models.library.works.search().then(() => app.runner.schedule(0))],
  ['on its own page', (app, work) => app.detail.openWork(work).then(app.navigation.back)],
])('what a work gives back that fails %s shows at home, though it comes later', async (_, look) => {
  const { app, account, service } = await signedInApp()
  const { generation, library } = app.models
  await generation.load('image')
  generation.prompt = '[fail]'
  await generation.submit(generation.estimatedCredits!)
  const { accounts, credits, tasks } = service.sandbox
  for (const task of tasks.all.values()) task.length = 0
  tasks.settle()
  vi.useFakeTimers({ now: Date.now() + 60_000 })
  await look(app, await library.work(account().tasks[0]!.id))
  await vi.advanceTimersByTimeAsync(100)
  credits.raise(accounts.byPhone(PHONE_NUMBER)!, 'grant', 40, 'packs', '')
  await vi.advanceTimersByTimeAsync(3000)
  expect([library.works.records[0]!.status, app.totalCredits]).toEqual([2, account().balance])
  app.navigation.dispose()
})

test('a work that ended while its list was out of sight has ended when the list is back', async () => {
  const { app, state, work } = await openedVideo()
  const { works } = app.models.library
  const listed = () => works.records.find(({ id }) => id === work.id)?.status
  await app.works.openWorks()
  app.navigation.go('account')
  works.update({ ...work, status: 0 })
  app.navigation.back()
  await vi.waitFor(() => expect(listed()).toBe(1))

  app.navigation.hide()
  works.update({ ...work, status: 0, coverS3Id: null })
  await nextTick()
  state.covers = {}
  const asked = vi.spyOn(app.models.library, 'mediaUrls')
  await app.navigation.show()
  expect(listed()).toBe(1)
  expect(asked).toHaveBeenCalledTimes(1)
})

test('more works than a page holds stand in their order right after they were paid', async () => {
  const { app } = await signedInApp()
  const { generation, library } = app.models
  await generation.load('image')
  for (let index = 0; index < 21; index++) {
    generation.prompt = `Lake ${index}`
    await generation.submit(generation.estimatedCredits!)
  }
  const { works } = library
  await works.search()
  const ids = works.records.map(({ id }) => id)
  expect([ids, works.total]).toEqual([ids.toSorted((a, b) => b - a), 21])
})

test('work that another phone has started is at home when the app is taken up again', async () => {
  const { app, service } = await signedInApp()
  app.navigation.hide()
  service.fill(PHONE_NUMBER, { works: 1 })
  await app.navigation.show()
  await vi.waitFor(() => expect(app.models.library.works.total).toBe(1))
})

test('the way back shows the work that was left, though another was opened since', async () => {
  const { app, state, work } = await openedVideo()
  await app.works.openWorks()
  await app.detail.openWork(app.models.library.works.records.find(({ status }) => status === 2)!)
  app.navigation.back()
  app.navigation.back()
  expect([state.page, state.detail?.id]).toEqual(['detail', work.id])
})

test('a task that is fetched late pulls nobody off the next page', async () => {
  const { app, state, work } = await openedVideo()
  app.navigation.go('rights')
  const opening = app.detail.openTaskId(work.id)
  app.navigation.go('support')
  await opening
  expect(state.page).toBe('support')
})

test.each([
  ['/task/*/download-plan', 'status', 'requestServiceUnavailable'],
  ['/file/create/temporary/urls', 'never-arrives', 'requestNetworkFailed'],
] as const)('a download that fails at %s says why', async (path, effect, text) => {
  const { app, service, work } = await openedVideo()
  service.fault({ method: '*', path, effect })
  await expect(app.works.downloadWork(work)).rejects.toThrow(app.t(text))
})
