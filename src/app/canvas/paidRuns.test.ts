import { expect, test, vi } from 'vitest'
import { openDialogs } from '@/platform/dialogs'
import type { CanvasRunNode } from '@/services/canvas/canvasRecords'
import { sweepFaults } from '@/testing/sweepFaults'
import { PHONE_NUMBER, reloadedApp, signedInApp, toolOf } from '@/testing/testApp'
import { fromTemplate, untilStill } from '@/testing/testCanvas'
import type { AppController } from '../AppController'

const attempt = (work: Promise<unknown>) => work.catch(() => undefined)

async function openOnlyCanvas({ models: { canvas } }: AppController) {
  await canvas.list()
  await canvas.open(canvas.canvases[0]!.id)
  return canvas
}

const waysOut = {
  async 'sent again'(app: AppController) {
    const canvas = await openOnlyCanvas(app)
    await attempt(canvas.recoverRun())
    await canvas.requotePending()
  },
  async dropped(app: AppController) {
    const canvas = await openOnlyCanvas(app)
    await attempt(canvas.recoverRun())
    await canvas.dropPending()
  },
}

const QUOTES = {
  'a canvas run': ({ models }: AppController) => models.canvas.prepareRun(),
  'a partial run': ({ models }: AppController) => models.canvas.preparePartial('translate', 'NODE_ONLY'),
}

for (const [name, quote] of Object.entries(QUOTES)) {
  sweepFaults({
    name,
    prepare: (app, user) => fromTemplate(app, user, 'videoLocalization').then(() => quote(app)),
    start: (app) => attempt(app.models.canvas.confirmRun()),
    waysOut,
    again: (app) => quote(app).then(app.models.canvas.confirmRun),
  })
}

async function quoted() {
  const user = await signedInApp()
  const canvas = await fromTemplate(user.app, user, 'storyboard')
  await canvas.prepareRun()
  return { user, service: user.service, canvas }
}

test('a run that was accepted is no failure, though it can’t be read', async () => {
  const { service, canvas } = await quoted()
  service.fault({ method: 'GET', path: '*', effect: 'never-arrives', times: 3 })
  expect(await canvas.confirmRun()).toMatch(/^\d+$/)
  expect([canvas.pending, canvas.quote, Boolean(canvas.error)]).toEqual([undefined, undefined, true])
  expect(canvas.run?.status).toBe('PENDING')
})

test('a run that the service doesn’t list yet is shown to who opens its canvas again, also after a reload', async () => {
  const { user, service, canvas } = await quoted()
  service.lag(5000)
  // What nobody has asked for before is up to date.
  await Promise.all([canvas.refreshRuns(), user.app.models.library.api('/canvas')])
  const runId = await canvas.confirmRun()
  for (const { models } of [user.app, await reloadedApp(user.phone)]) {
    await models.canvas.list()
    expect(models.canvas.canvases[0]!.latestRunStatus).toBeTruthy()
    await models.canvas.open(canvas.id)
    expect(String(models.canvas.run?.id)).toBe(runId)
  }
})

test('a run that has ended out of sight has ended in the list', async () => {
  const { user, canvas } = await quoted()
  await canvas.confirmRun()
  user.app.navigation.go('canvas')
  await canvas.list()
  await untilStill(canvas, user)
  await user.app.navigation.show()
  expect(canvas.canvases[0]!.latestRunStatus).toBe('SUCCESS')
})

test('an edited board still shows its pictures to who comes back an hour later', async () => {
  const { user, canvas } = await quoted()
  await canvas.confirmRun()
  await untilStill(canvas, user)
  user.app.navigation.go('canvas')
  const [concepts] = canvas.nodes
  canvas.updateParams(concepts!.id, { ...concepts!.data.params, prompt: 'ink' })
  const covers = () => canvas.nodes.map(({ data }) => data.coverUrl)
  const before = covers()
  vi.setSystemTime(Date.now() + 3600_000)
  await user.app.navigation.show()
  vi.useRealTimers()
  for (const [index, cover] of covers().entries()) {
    expect(cover).toContain('://')
    expect(cover).not.toBe(before[index])
  }
})

test('credits bought outside the app count when one comes back to a run that lacked them', async () => {
  const { user, canvas } = await quoted()
  const { accounts, credits } = user.service.sandbox
  const person = accounts.byPhone(PHONE_NUMBER)!
  credits.spend(person, credits.balance(person).total, 'Spent')
  await canvas.prepareRun()
  expect(canvas.canConfirm).toBe(false)
  credits.raise(person, 'purchase', 500, 'packs', 'Bought')
  user.app.navigation.go('canvas')
  await user.app.navigation.show()
  expect(canvas.canConfirm).toBe(true)
})

test('a price holds for the graph that was quoted', async () => {
  const { canvas } = await quoted()
  canvas.nodes[0]!.data.params!.imageCount = 4
  await expect(canvas.confirmRun()).rejects.toThrow('QUOTE_CHANGED')
})

test('a price that the service has refused is not offered again', async () => {
  const { service, canvas } = await quoted()
  service.fault({ method: 'POST', path: '*/runs', effect: 'refuse' })
  await attempt(canvas.confirmRun())
  expect([canvas.quote, canvas.editable]).toEqual([undefined, true])
})

test('with a full storage a canvas can be edited, but no launch is sent', async () => {
  const { user, canvas } = await quoted()
  const app = await reloadedApp({
    ...user.phone,
    storeDraft() {
      throw new Error('full')
    },
  })
  const full = await openOnlyCanvas(app)
  full.arrange()
  expect([full.draftFailed, canvas.draftFailed]).toEqual([true, false])
  await openOnlyCanvas(app)
  expect(full.dirty).toBe(true)
  await full.prepareRun()
  await expect(full.confirmRun()).rejects.toThrow('full')
  expect([full.editable, full.canvas!.version - canvas.canvas!.version, user.account().charges]).toEqual([
    true,
    1,
    0,
  ])
})

test('a launch that one tab has lost sight of comes before a new one in another', async () => {
  const { user, service, canvas } = await quoted()
  const other = await openOnlyCanvas(await reloadedApp(user.phone))
  await other.preparePartial('concepts', 'NODE_ONLY')
  service.fault({ method: 'POST', path: '*/runs', effect: 'lose-reply' })
  await attempt(canvas.confirmRun())
  expect(await other.confirmRun()).toBeUndefined()
  expect(await other.recoverRun()).toBe(await canvas.recoverRun())
  expect(user.account().charges).toBe(1)
})

test('a request can be dropped once a look-up has brought no run, whatever came back', async () => {
  const { user, service, canvas } = await quoted()
  service.fault({ method: 'POST', path: '*/runs', effect: 'never-arrives', times: 2 })
  await attempt(canvas.confirmRun())
  await canvas.dropPending()
  expect([canvas.editable, canvas.mayGiveUp]).toEqual([false, false])
  await attempt(canvas.recoverRun())
  await canvas.dropPending()
  expect(canvas.editable).toBe(true)
  expect((await openOnlyCanvas(await reloadedApp(user.phone))).pending).toBeUndefined()
})

test.each([
  { effect: 'refuse', code: 500 },
  { effect: 'status', status: 403, message: '<html></html>' },
] as const)(
  'a run whose check is answered with %o can be dropped, is in the history, and is not taken for a new one',
  async (fault) => {
    const { user, service, canvas } = await quoted()
    service.fault({ method: 'POST', path: '*/runs', effect: 'lose-reply' })
    await attempt(canvas.confirmRun())
    service.fault({ method: 'POST', path: '*/runs', ...fault })
    await attempt(canvas.recoverRun())
    await canvas.dropPending()
    expect([canvas.editable, canvas.runs.length, user.account().charges]).toEqual([true, 1, 1])
    await canvas.prepareRun()
    await expect(canvas.confirmRun()).rejects.toThrow('ARRIVED_EARLIER')
    await canvas.confirmRun()
    expect([canvas.runs.length, user.account().charges]).toEqual([2, 2])
  },
)

test('a launch that another tab loses while a dropped one is looked up keeps its record', async () => {
  const { user, service, canvas } = await quoted()
  const other = await openOnlyCanvas(await reloadedApp(user.phone))
  await other.preparePartial('concepts', 'NODE_ONLY')
  service.fault({ method: 'POST', path: '*/runs', effect: 'never-arrives' })
  await attempt(canvas.confirmRun())
  await attempt(canvas.recoverRun())
  await canvas.dropPending()

  await canvas.prepareRun()
  service.fault({ method: 'POST', path: '*/runs', effect: 'delay', ms: 100 })
  const again = attempt(canvas.confirmRun())
  service.fault({ method: 'POST', path: '*/partial-runs', effect: 'lose-reply' })
  await attempt(other.confirmRun())
  await again
  const { pending } = await openOnlyCanvas(await reloadedApp(user.phone))
  expect([pending?.endpoint, user.account().charges]).toEqual([other.pending!.endpoint, 1])
})

test('what the service said of a dropped request does not free the next one of another tab', async () => {
  const { user, service, canvas } = await quoted()
  service.fault({ method: 'POST', path: '*/runs', effect: 'never-arrives' })
  await attempt(canvas.confirmRun())
  await attempt(canvas.recoverRun())
  await canvas.dropPending()

  const other = await openOnlyCanvas(await reloadedApp(user.phone))
  await Promise.all([canvas.prepareRun(), other.preparePartial('concepts', 'NODE_ONLY')])
  service.fault({ method: 'POST', path: '*/partial-runs', effect: 'lose-reply' })
  await attempt(other.confirmRun())
  await canvas.confirmRun()
  await canvas.dropPending()
  expect(canvas.pending).toEqual(other.pending)
})

test('a tab does not pay for a graph that another has saved behind its back', async () => {
  const { user, canvas } = await quoted()
  const other = await openOnlyCanvas(await reloadedApp(user.phone))
  other.updateParams('concepts', { ...other.nodes[0]!.data.params, imageCount: 4 })
  await other.save()
  await expect(canvas.prepareRun()).rejects.toThrow('changedElsewhere')
  expect([canvas.quote, canvas.graph]).toEqual([undefined, other.graph])
})

test('a stored request that names another path is not taken up', async () => {
  const { user, service, canvas } = await quoted()
  service.fault({ method: 'POST', path: '*/runs', effect: 'never-arrives' })
  await attempt(canvas.confirmRun())
  const record = { ...canvas.pending, endpoint: '/user/checkin/do' }
  user.phone.storeDraft!(user.credential.owner, `canvas-pending:${canvas.id}`, record)
  expect((await openOnlyCanvas(await reloadedApp(user.phone))).pending).toBeUndefined()
})

test('assets of the library start a canvas, once the user has let the unsaved one go', async () => {
  const user = await signedInApp()
  const { app, service } = user
  const canvas = await fromTemplate(app, user, 'storyboard')
  const videos = ['a.mp4', 'b.mp4'].map((name) => service.addAsset(PHONE_NUMBER, { name }))
  for (const answer of [undefined, 0]) {
    expect(canvas.unsavedDraft?.name).toBe('storyboard')
    const used = app.tools.useAssets(videos, toolOf('canvas'))
    ;(await vi.waitUntil(() => openDialogs[0])).answer(answer)
    await used
  }
  expect([canvas.name, canvas.launchItems().length, app.isRoot]).toEqual(['a.mp4', 2, false])
  app.navigation.back()
  expect([app.state.page, app.isRoot]).toEqual(['canvas', true])
})

test('of several files, the first that fails to be saved ends it, and stays told', async () => {
  const { app, phone, state } = await signedInApp()
  const artifacts = [0, 1, 2].map((index) => ({ index, mediaKind: 'image' }))
  app.models.canvas.artifactDownload = async (_, index) => ({ url: `${index}`, fileName: '' })
  phone.saveImage = async (url) => {
    if (url === '1') throw new Error('DOWNLOAD_FAILED')
  }
  await app.canvas.downloadCanvasArtifacts({ id: 1, artifacts } as CanvasRunNode)
  expect(state.notice).toBe(app.t('detailMediaFailed'))
})
