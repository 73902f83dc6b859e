import { afterEach, expect, test, vi } from 'vitest'
import { PHONE_NUMBER, reloadedApp, signedInApp, type SignedInApp } from '@/testing/testApp'
import { fromTemplate, untilStill } from '@/testing/testCanvas'
import type { CanvasModel } from './CanvasModel'
import { CANVAS_TEMPLATES } from './canvasTemplates'
import { inLanguages } from './launchRequests'
import { awaitsImages, canRefresh, isOutdated } from './runResults'

afterEach(() => void vi.useRealTimers())

async function withTemplate(key: string) {
  const user = await signedInApp()
  return { user, service: user.service, canvas: await fromTemplate(user.app, user, key) }
}

async function reopened({ phone }: SignedInApp, id: string) {
  const { canvas } = (await reloadedApp(phone)).models
  await canvas.open(id)
  return canvas
}

async function run(canvas: CanvasModel, user: SignedInApp, prepare = canvas.prepareRun()) {
  await prepare
  const price = canvas.quote!.estimatedCredits
  await canvas.confirmRun()
  await untilStill(canvas, user)
  return price
}

const nodeOf = (canvas: CanvasModel, key: string) =>
  canvas.currentItem!.nodes.find(({ nodeKey }) => nodeKey === key)!
const dataOf = (canvas: CanvasModel, key: string) => canvas.nodes.find(({ id }) => id === key)!.data
const states = (canvas: CanvasModel) => canvas.currentItem!.nodes.map(({ state }) => state)
const setParam = (canvas: CanvasModel, key: string, params: object) =>
  canvas.updateParams(key, { ...dataOf(canvas, key).params, ...params })

test.each(CANVAS_TEMPLATES.map(({ key }) => key))(
  'the template %s runs to files, at its quoted price',
  async (key) => {
    const { user, service, canvas } = await withTemplate(key)
    const { balance } = user.account()
    const price = await run(canvas, user)
    for (const node of canvas.currentItem!.nodes)
      if (awaitsImages(node.state)) await canvas.selectImages(node.id, [0, 1])
    expect([canvas.run!.status, canvas.historical, canvas.dirty]).toEqual(['SUCCESS', false, false])
    expect(balance - user.account().balance).toBe(price)

    const last = canvas.currentItem!.nodes.at(-1)!
    const { url } = await canvas.artifactDownload(last.id, 0)
    expect((await (await service.fetch(url)).blob()).size).toBeGreaterThan(1000)
    const assets = user.account().assets.length
    await canvas.saveAllArtifacts(last.id)
    await canvas.saveArtifact(last.id, 0)
    expect(user.account().assets).toHaveLength(assets + last.artifacts!.length)
    expect((await user.app.models.library.work(last.taskId!)).status).toBe(1)
  },
)

test('every other step of the catalogue makes a file too', async () => {
  const user = await signedInApp()
  const { canvas, library } = user.app.models
  await canvas.list()
  canvas.newCanvas('all')
  const [video, face] = (['video', 'image'] as const).map((kind) => {
    const key = canvas.addResource(kind)!
    canvas.bindAssets(key, [
      user.service.addAsset(PHONE_NUMBER, { name: kind === 'video' ? 'a.mp4' : 'a.jpg' }),
    ])
    return key
  })
  const step = (capability: string, ...inputs: [source: string | undefined, port: string][]) => {
    const key = canvas.addCapability(capability)!
    for (const [source, port] of inputs) canvas.connect(source!, key, port)
    return key
  }
  const speech = step('audio.tts')
  const dubbed = step('video.dub', [video, 'originalVideo'], [speech, 'source'])
  const swapped = step('video.head_swap', [video, 'source'], [face, 'targetFace'])
  const joined = step('video.assemble', [dubbed, 'segments'], [swapped, 'segments'])
  for (const last of ['subtitle.translate', 'multispeaker.translate', 'audio.separate'])
    step(last, [joined, 'source'])
  await expect(canvas.prepareRun()).rejects.toMatchObject({ code: 18003 })

  setParam(canvas, speech, { text: 'Good morning.', timbre: (await library.recommendedVoices('en'))[0]!.id })
  await run(canvas, user)
  const kinds = canvas.currentItem!.nodes.map(({ artifacts }) => artifacts?.[0]?.mediaKind)
  expect(kinds.join(' ')).toBe('audio video video video video video audio')
})

test('work on the board outlives a reload, saved or not, with its assets', async () => {
  const { user, canvas } = await withTemplate('dramaRestyle')
  const { canvas: resumed } = (await reloadedApp(user.phone)).models
  await resumed.resumeDraft()
  expect([resumed.graph, dataOf(resumed, 'sourceShot').resourceAssets?.[0]?.name]).toEqual([
    canvas.graph,
    'sourceShot.mp4',
  ])

  await canvas.save()
  expect([canvas.unsavedDraft, (await reopened(user, canvas.id)).dirty]).toEqual([undefined, false])
  setParam(canvas, 'restyledShot', { prompt: 'ink' })
  const again = await reopened(user, canvas.id)
  expect([again.dirty, again.graph, again.launchItems()]).toEqual([true, canvas.graph, canvas.launchItems()])
})

test.each(['saved', 'unsaved'])(
  'two tabs that take turns at one %s canvas keep the work of both',
  async (kind) => {
    const { user, canvas } = await withTemplate('storyboard')
    if (kind === 'saved') await canvas.save()
    user.app.navigation.go('canvas')
    user.app.navigation.hide()
    const { canvas: other } = (await reloadedApp(user.phone)).models
    await (canvas.id ? other.open(canvas.id) : other.resumeDraft())
    setParam(other, 'motion', { prompt: 'there' })

    await user.app.navigation.show()
    setParam(canvas, 'concepts', { prompt: 'here' })
    const { nodes } = canvas.drafts.draft(canvas.id)!.graph
    expect(nodes.map(({ params }) => params?.prompt)).toEqual(['here', 'there'])
  },
)

test('a draft of another version is never saved over the service’s canvas', async () => {
  const { user, canvas } = await withTemplate('storyboard')
  await canvas.save()
  const saveElsewhere = (name: string) =>
    user.app.models.library.api(`/canvas/${canvas.id}`, 'PUT', { ...canvas.canvas, name })
  await saveElsewhere('first')
  await canvas.open(canvas.id)
  expect([canvas.draftConflict, canvas.name]).toEqual([false, 'first'])

  await saveElsewhere('elsewhere')
  setParam(canvas, 'motion', { prompt: 'mine' })
  await expect(canvas.save()).rejects.toMatchObject({ code: 18001 })
  await canvas.open(canvas.id)
  await expect(canvas.save()).rejects.toThrow('CANVAS_DRAFT_CONFLICT')
  await canvas.discardDraft()
  expect([canvas.draftConflict, canvas.name, canvas.dirty]).toEqual([false, 'elsewhere', false])
})

test('edits of a canvas that was saved elsewhere go on as a canvas of their own, in one tab', async () => {
  const { user, canvas } = await withTemplate('dramaRestyle')
  await canvas.save()
  setParam(canvas, 'restyledShot', { prompt: 'mine' })
  const items = canvas.launchItems()
  const elsewhere = { ...canvas.canvas, name: 'elsewhere' }
  await user.app.models.library.api(`/canvas/${canvas.id}`, 'PUT', elsewhere)
  await canvas.open(canvas.id)
  const other = await reopened(user, canvas.id)

  await other.restoreDraft()
  expect([other.name, other.launchItems()]).toEqual(['dramaRestyle', items])
  expect(await other.save()).toBe(true)
  expect(other.canvas!.graphJson).toContain('mine')
  await canvas.restoreDraft()
  expect([canvas.draftConflict, canvas.name, canvas.dirty]).toEqual([false, 'elsewhere', false])
})

test.each([
  ['the first reload', 0, 'GET'],
  ['a later reload', 1, 'GET'],
  ['the reply of an update', 1, 'PUT'],
])('losing %s makes no second canvas and no conflict', async (_, earlierSaves, method) => {
  for (const reloads of [false, true]) {
    const { user, service, canvas } = await withTemplate('storyboard')
    if (earlierSaves) await canvas.save()
    setParam(canvas, 'motion', { prompt: 'first' })
    service.fault({ method, path: '/canvas/*', effect: 'lose-reply' })
    await expect(canvas.save()).rejects.toThrow()
    setParam(canvas, 'motion', { prompt: 'second' })
    const next = reloads ? await reopened(user, canvas.id) : canvas
    expect(await next.save()).toBe(true)
    expect(next.canvas!.graphJson).toContain('second')
    await next.list()
    expect([next.canvases.length, next.unsavedDraft]).toEqual([1, undefined])
  }
})

test.each(['lose-reply', 'never-arrives'] as const)(
  'a first save that met %s makes one canvas, and leaves its older twin alone',
  async (effect) => {
    const { user, service, canvas } = await withTemplate('storyboard')
    await canvas.save()
    const twin = canvas.canvas!
    await fromTemplate(user.app, user, 'storyboard')
    service.fault({ method: 'POST', path: '/canvas', effect })
    await expect(canvas.save()).rejects.toThrow()

    const { canvas: resumed, library } = (await reloadedApp(user.phone)).models
    await resumed.resumeDraft()
    // Its canvas may have been run from the list, with another node of that key.
    const added = resumed.addResource('image')!
    expect(added).not.toBe('res1')
    resumed.removeNode(added)
    setParam(resumed, 'motion', { prompt: 'second' })
    expect(await resumed.save()).toBe(true)
    expect(resumed.canvas!.graphJson).toContain('second')
    await resumed.list()
    expect([resumed.canvases.length, resumed.unsavedDraft]).toEqual([2, undefined])
    expect(await library.api(`/canvas/${twin.id}`)).toEqual(twin)
  },
)

test('a change that was taken back after its save lost the reply is not run', async () => {
  const { service, canvas } = await withTemplate('storyboard')
  await canvas.save()
  setParam(canvas, 'concepts', { imageCount: 4 })
  service.fault({ method: 'PUT', path: '/canvas/*', effect: 'lose-reply' })
  await expect(canvas.save()).rejects.toThrow()
  setParam(canvas, 'concepts', { imageCount: 1 })
  await canvas.prepareRun()
  await canvas.confirmRun()
  expect([canvas.run?.canvasVersion, canvas.historical]).toEqual([3, false])
})

test('of two canvases that are opened in a row the second stays', async () => {
  const { user, service, canvas } = await withTemplate('storyboard')
  await canvas.save()
  const first = canvas.id
  await (await fromTemplate(user.app, user, 'productPitch')).save()
  service.fault({ method: 'GET', path: `/canvas/${first}`, effect: 'delay', ms: 20 })
  const second = canvas.id
  await Promise.all([canvas.open(first), canvas.open(second)])
  expect([canvas.name, canvas.loading]).toEqual(['productPitch', false])
})

test('a partial run executes and charges its own nodes, in the language of its item', async () => {
  const { user, service, canvas } = await withTemplate('videoLocalization')
  const videos = ['a.mp4', 'b.mp4'].map((name) => service.addAsset(PHONE_NUMBER, { name }))
  canvas.bindAssets('sourceVideo', videos)
  await run(canvas, user, canvas.prepareRun(inLanguages(canvas.launchItems(), ['translate'], ['ja', 'ko'])))
  const labels = canvas.run!.items!.map(({ assetName, destLang }) => `${assetName} ${destLang}`)
  expect(labels).toEqual(['a.mp4 ja', 'a.mp4 ko', 'b.mp4 ja', 'b.mp4 ko'])

  canvas.selectItem(3)
  await expect(canvas.preparePartial('translate', 'NODE_ONLY')).rejects.toThrow('singleAssetOnly')
  const { tasks, balance } = user.account()
  const price = await run(canvas, user, canvas.preparePartial('faceSwap', 'WITH_DOWNSTREAM'))
  expect(canvas.currentItem).toMatchObject({ assetName: 'b.mp4', destLang: 'ko' })
  expect(canvas.currentItem!.nodes.map(({ reused }) => reused)).toEqual([true, true, false, false])
  expect([user.account().tasks.length - tasks.length, balance - user.account().balance]).toEqual([2, price])

  // A language that the step was given since the run counts.
  canvas.bindAssets('sourceVideo', videos.slice(1))
  setParam(canvas, 'translate', { destLang: 'fr' })
  await run(canvas, user, canvas.preparePartial('translate', 'NODE_ONLY'))
  expect(canvas.currentItem!.destLang).toBe('fr')
  expect(nodeOf(canvas, 'translate').artifacts?.[0]?.name).toContain('-fr-')
})

test('a step made anew in another run leaves the next ones out of date, with nothing to refresh them from', async () => {
  const { user, canvas } = await withTemplate('videoLocalization')
  await run(canvas, user)
  const first = canvas.run!.id
  await run(canvas, user, canvas.preparePartial('translate', 'NODE_ONLY'))
  await canvas.refreshRuns()
  await canvas.loadRun(first)
  const keys = canvas.currentItem!.nodes.map(({ nodeKey }) => nodeKey)
  expect(keys.filter((key) => isOutdated(canvas, key))).toEqual(['lipSync', 'faceSwap', 'cleanup'])
  expect(keys.filter((key) => canRefresh(canvas, key))).toEqual([])
})

test('a run waits for the pick; another pick later leaves the next step out of date', async () => {
  const { user, canvas } = await withTemplate('storyboard')
  setParam(canvas, 'concepts', { imageCount: 2 })
  await run(canvas, user)
  expect([canvas.run!.status, ...states(canvas)]).toEqual([
    'AWAITING_SELECTION',
    'AWAITING_SELECTION',
    'WAITING',
  ])
  await canvas.selectImages(nodeOf(canvas, 'concepts').id, [1])
  await untilStill(canvas, user)
  await canvas.selectImages(nodeOf(canvas, 'concepts').id, [0])
  expect(dataOf(canvas, 'motion')).toMatchObject({ state: 'SUCCESS', stale: true })
  expect(canRefresh(canvas, 'motion')).toBe(true)

  canvas.nodes[0]!.position.x += 50
  expect(canvas.historical).toBe(false)
  setParam(canvas, 'motion', { duration: 5 })
  expect([canvas.historical, canvas.canSelectImages(nodeOf(canvas, 'concepts'))]).toEqual([true, false])
  await canvas.loadRun(canvas.run!.id)
  expect(dataOf(canvas, 'motion').mediaUrl).toBeUndefined()
  await canvas.showMaterials()
  expect(dataOf(canvas, 'motion').mediaUrl).toBeTruthy()

  // Made again from the same image, it would be no newer.
  setParam(canvas, 'concepts', { prompt: 'ink' })
  await run(canvas, user, canvas.preparePartial('motion', 'NODE_ONLY'))
  await canvas.refreshRuns()
  expect([isOutdated(canvas, 'motion'), canRefresh(canvas, 'motion')]).toEqual([true, false])
  await canvas.selectImages(nodeOf(canvas, 'concepts').id, [1])
  expect(canRefresh(canvas, 'motion')).toBe(true)
})

test('a run that goes on only a moment after its pick is followed', async () => {
  const { user, canvas } = await withTemplate('storyboard')
  setParam(canvas, 'concepts', { imageCount: 2 })
  await run(canvas, user)
  user.service.clock(0)
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  canvas.resume()
  const { library } = canvas
  const api = library.api.bind(library)
  const waiting = await api(`/canvas/runs/${canvas.run!.id}`)
  const late = vi
    .spyOn(library, 'api')
    .mockImplementation((path, ...call) =>
      path.startsWith('/canvas/runs/') ? Promise.resolve(structuredClone(waiting)) : api(path, ...call),
    )
  await canvas.selectImages(nodeOf(canvas, 'concepts').id, [1])
  expect(canvas.run!.status).toBe('AWAITING_SELECTION')
  late.mockRestore()
  await vi.advanceTimersByTimeAsync(2000)
  await vi.waitFor(() => expect(canvas.run!.status).toBe('RUNNING'))
  canvas.pause()
})

test('a canvas that is opened with a run shows it until it is over, and then what was made last', async () => {
  const { user, canvas } = await withTemplate('storyboard')
  setParam(canvas, 'concepts', { imageCount: 2 })
  await run(canvas, user)
  const first = canvas.run!.id
  setParam(canvas, 'motion', { prompt: 'rain' })
  await run(canvas, user)
  const newest = nodeOf(canvas, 'concepts').id
  await canvas.open(canvas.id, first)
  expect(canvas.run!.id).toBe(first)
  expect([canvas.historical, canvas.canSelectImages(nodeOf(canvas, 'concepts'))]).toEqual([true, true])
  await canvas.selectImages(nodeOf(canvas, 'concepts').id, [1])
  await untilStill(canvas, user)
  await canvas.open(canvas.id, first)
  expect(nodeOf(canvas, 'concepts').id).toBe(newest)

  // What is being made is followed, and an edit takes nothing off the board.
  user.service.clock(0)
  await canvas.preparePartial('concepts', 'NODE_ONLY')
  const last = (await canvas.confirmRun())!
  for (const runId of [first, undefined]) {
    await canvas.open(canvas.id, runId)
    expect(String(canvas.run!.id)).toBe(last)
  }
  user.service.fault({ method: 'GET', path: `/canvas/runs/${last}`, effect: 'never-arrives' })
  await canvas.open(canvas.id)
  expect(String(canvas.run?.id)).toBe(last)
  await untilStill(canvas, user)
  await canvas.selectImages(nodeOf(canvas, 'concepts').id, [0])
  setParam(canvas, 'motion', { prompt: 'ink' })
  await canvas.open(canvas.id, last)
  expect([canvas.run, dataOf(canvas, 'concepts').state]).toEqual([undefined, 'SUCCESS'])
})

test('a step is made from the picture that is shown, not from the latest one', async () => {
  const { user, service, canvas } = await withTemplate('productPitch')
  setParam(canvas, 'heroVisual', { imageCount: 2 })
  const pick = async (index: number) => {
    await canvas.selectImages(nodeOf(canvas, 'heroVisual').id, [index])
    await untilStill(canvas, user)
  }
  await run(canvas, user)
  await pick(0)
  const { id } = canvas.run!
  const shown = nodeOf(canvas, 'heroVisual').taskId
  const overtake = async () => {
    await run(canvas, user, canvas.preparePartial('heroVisual', 'NODE_ONLY'))
    await pick(0)
    await canvas.loadRun(id)
  }

  await overtake()
  await pick(1)
  expect(canRefresh(canvas, 'productVideo')).toBe(true)
  await run(canvas, user, canvas.preparePartial('productVideo', 'WITH_DOWNSTREAM', true))
  expect(nodeOf(canvas, 'heroVisual')).toMatchObject({ taskId: shown, selectedIndices: [1] })

  await overtake()
  setParam(canvas, 'productVideo', { prompt: 'slow' })
  await run(canvas, user, canvas.preparePartial('productVideo', 'NODE_ONLY'))
  expect(nodeOf(canvas, 'heroVisual').taskId).toBe(shown)

  canvas.bindAssets('productImage', [service.addAsset(PHONE_NUMBER, { name: 'other.jpg' })])
  await expect(canvas.preparePartial('heroVisual', 'NODE_ONLY', true)).rejects.toThrow('inputChanged')
})

test('a new step has no result of a deleted one', async () => {
  const { user, canvas } = await withTemplate('storyboard')
  const replacePicture = (key: string) => {
    canvas.removeNode(key)
    const added = canvas.addCapability('image.generate')!
    setParam(canvas, added, { prompt: 'ink' })
    canvas.connect(added, 'motion', 'referenceImage')
    return added
  }
  const made = replacePicture('concepts')
  await run(canvas, user)
  replacePicture(made)
  await expect(canvas.preparePartial('motion', 'NODE_ONLY')).rejects.toMatchObject({ code: 18004 })
})

test('an item of a long batch is picked and made again where it is', async () => {
  const { user, service, canvas } = await withTemplate('productPitch')
  const names = Array.from({ length: 22 }, (_, index) => `${index + 1}.jpg`)
  const assets = names.map((name) => service.addAsset(PHONE_NUMBER, { name }))
  canvas.bindAssets('productImage', assets)
  setParam(canvas, 'heroVisual', { imageCount: 2 })
  // The same picture in every item.
  const [picture, step] = [canvas.addResource('image')!, canvas.addCapability('image.generate')!]
  setParam(canvas, step, { prompt: 'ink' })
  canvas.bindAssets(picture, assets.slice(-1))
  canvas.connect(picture, step, 'referenceImage')
  await run(canvas, user)
  await canvas.loadRun(canvas.run!.id, 2)
  canvas.selectItem(1)
  await canvas.selectImages(nodeOf(canvas, 'heroVisual').id, [1])
  expect([canvas.runPage, canvas.currentItem!.assetName]).toEqual([2, '22.jpg'])

  await run(canvas, user, canvas.preparePartial('heroVisual', 'NODE_ONLY', true))
  expect(canvas.run!.items!.map(({ assetName }) => assetName)).toEqual(['22.jpg'])
})

test('a run that is refused for a deleted voice or asset names its node', async () => {
  const { user, canvas } = await withTemplate('videoLocalization')
  setParam(canvas, 'translate', { timbre: '404' })
  const refused = (messageKey: string, nodeKey: string) =>
    expect(canvas.prepareRun()).rejects.toMatchObject({ message: messageKey, nodeKey })
  await refused('canvas.param.voiceDeleted', 'translate')
  setParam(canvas, 'translate', { timbre: 'VOICE_CLONE' })
  await user.app.models.collections.deleteAssets(dataOf(canvas, 'targetFace').runtimeAssetIds!)
  await refused('canvas.resource.deleted', 'targetFace')
})

test('a failed step costs nothing until it is retried, and an erase by hand waits for its region', async () => {
  const { user, service, canvas } = await withTemplate('videoLocalization')
  canvas.bindAssets('sourceVideo', [service.addAsset(PHONE_NUMBER, { name: '[fail].mp4' })])
  setParam(canvas, 'cleanup', { subtitleRemoval: 2 })
  const { balance } = user.account()
  const price = await run(canvas, user)
  expect([...states(canvas), user.account().balance]).toEqual([
    'FAILED',
    'SKIPPED',
    'SKIPPED',
    'SKIPPED',
    balance,
  ])

  service.fault({ method: 'POST', path: '*/retry', effect: 'lose-reply' })
  await expect(canvas.retryNode(nodeOf(canvas, 'translate').id)).rejects.toThrow()
  expect(nodeOf(canvas, 'translate').state).not.toBe('FAILED')
  await untilStill(canvas, user)
  const { id, state } = nodeOf(canvas, 'cleanup')
  expect([state, canvas.run!.status]).toEqual(['AWAITING_INPUT', 'RUNNING'])
  expect((await service.fetch((await canvas.runtimePreview(id)).previewUrl)).status).toBe(200)
  await expect(canvas.submitRegions(id, [{ x: 0.9, y: 0, width: 0.5, height: 0.5 }])).rejects.toThrow()
  await canvas.submitRegions(id, [{ x: 0.1, y: 0, width: 0.5, height: 0.5 }])
  await untilStill(canvas, user)
  expect([canvas.run!.status, user.account().balance]).toEqual(['SUCCESS', balance - price])
})

test('a run is polled while it goes on and is in sight, also after a failed poll', async () => {
  const { user, service, canvas } = await withTemplate('storyboard')
  service.clock(0)
  await canvas.prepareRun()
  await canvas.confirmRun()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  canvas.resume()
  // As when a draft was discarded.
  await canvas.open(canvas.id)
  const polls = () => user.sent(`/canvas/runs/${canvas.run!.id}?`)
  const before = polls()
  service.fault({ method: 'GET', path: '/canvas/runs/*', effect: 'status' })
  await vi.advanceTimersByTimeAsync(4000)
  await vi.waitUntil(() => canvas.error)
  await vi.advanceTimersByTimeAsync(4000)
  await vi.waitUntil(() => !canvas.error)
  canvas.pause()
  await vi.advanceTimersByTimeAsync(20_000)
  expect(polls() - before).toBe(2)

  canvas.resume()
  await canvas.cancelRun()
  await vi.advanceTimersByTimeAsync(20_000)
  expect([canvas.run!.status, canvas.runs[0]!.status, polls() - before]).toEqual([
    'CANCELLED',
    'CANCELLED',
    3,
  ])
})

test('an earlier run that is asked for slowly is shown, though the newest is being polled', async () => {
  const { user, service, canvas } = await withTemplate('storyboard')
  await run(canvas, user)
  const { id } = canvas.run!
  service.clock(0)
  await canvas.prepareRun()
  await canvas.confirmRun()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  canvas.resume()
  service.fault({ method: 'GET', path: '/canvas/runs/*', effect: 'delay', ms: 1000 })
  await vi.advanceTimersByTimeAsync(4000)
  service.fault({ method: 'GET', path: '/canvas/runs/*', effect: 'delay', ms: 6000 })
  const asked = canvas.loadRun(id)
  await vi.advanceTimersByTimeAsync(6000)
  await asked
  expect(canvas.run!.id).toBe(id)
})

test('while a run goes on its pictures keep their addresses, and a new pick brings its own file', async () => {
  const { user, service, canvas } = await withTemplate('storyboard')
  setParam(canvas, 'concepts', { imageCount: 2 })
  await run(canvas, user)
  service.clock(0)
  await canvas.selectImages(nodeOf(canvas, 'concepts').id, [0])
  const { id, coverUrl } = nodeOf(canvas, 'concepts')
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  canvas.resume()
  const poll = async () => {
    const shown = canvas.run
    await vi.advanceTimersByTimeAsync(4000)
    await vi.waitUntil(() => canvas.run !== shown)
  }
  // The service signs its addresses anew by then.
  vi.setSystemTime(Date.now() + 40 * 60_000)
  await poll()
  expect(nodeOf(canvas, 'concepts').coverUrl).toBe(coverUrl)

  service.fault({ method: 'GET', path: '/canvas/runs/*', effect: 'status' })
  await canvas.selectImages(id, [1])
  await poll()
  expect(nodeOf(canvas, 'concepts').artifacts).toMatchObject([{ index: 1 }])
})

test('nobody else reaches a canvas, its runs or its outputs', async () => {
  const { user, service, canvas } = await withTemplate('storyboard')
  await run(canvas, user)
  const { token } = service.signIn('13900139000')
  const output = `run-nodes/${nodeOf(canvas, 'motion').id}/artifacts/0/download`
  for (const path of [canvas.id, `runs/${canvas.run!.id}`, output]) {
    expect((await user.phone.request(`/canvas/${path}`, 'GET', null, token, false)).code).toBe(1004)
  }
})

test('references that were picked in a step give way to what an edge brings', async () => {
  const { canvas } = (await signedInApp()).app.models
  await canvas.list()
  canvas.newCanvas('test')
  const [picture, step] = [canvas.addResource('image')!, canvas.addCapability('video.generate')!]
  setParam(canvas, step, { referenceAssetIds: [1] })
  canvas.connect(picture, step, 'referenceImage')
  expect(dataOf(canvas, step).params).not.toHaveProperty('referenceAssetIds')
})

test('the canvases tell of what was just saved, renamed or deleted, however late the service lists it', async () => {
  const { service, canvas } = await withTemplate('storyboard')
  const { name } = canvas
  const names = async () => {
    await canvas.list()
    return canvas.canvases.map((summary) => summary.name)
  }
  service.lag(60_000)
  expect(await names()).toEqual([])
  await canvas.resumeDraft()
  await canvas.save()
  expect(await names()).toEqual([name])
  const { id } = canvas
  await canvas.open(id)
  canvas.name = 'Series'
  await canvas.save()
  expect(await names()).toEqual(['Series'])
  await canvas.deleteCanvas(id)
  expect(await names()).toEqual([])
})
