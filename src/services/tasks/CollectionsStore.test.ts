import { afterEach, expect, test, vi } from 'vitest'
import { noteWrite } from '@/session/readList'
import { PHONE_NUMBER, testUser } from '@/testing/testUser'
import { CollectionsStore } from './CollectionsStore'

afterEach(() => void vi.useRealTimers())

/** The library of a user with a group for each name and one clip in each of them. */
async function groupedLibrary(...names: string[]) {
  const { service, library, importAssets } = testUser()
  const store = new CollectionsStore(library)
  const clips = await importAssets(...names.map((name) => ({ name: `${name}.mp4` })))
  for (const name of names) await store.saveGroup(undefined, name, '')
  const groupOf = (name: string) => store.groups.find((group) => group.name === name)!
  for (const [index, name] of names.entries()) await store.moveAssets([clips[index]!.id], groupOf(name).id)
  const listed = () => library.assets.records.map((asset) => asset.name)
  return { service, library, store, clips, groupOf, listed }
}

test('of two groups chosen in a row only the second shows, and the first fails in silence', async () => {
  const { service, store, groupOf, listed } = await groupedLibrary('drama', 'ads')
  await store.group(groupOf('ads').id)
  await store.saveRole(undefined, 'Host', undefined, 2)
  service.fault({ method: 'GET', path: '/project/*/roles', effect: 'refuse' })
  await Promise.all([store.group(groupOf('drama').id), store.group(groupOf('ads').id)])
  expect([store.error, store.loading]).toEqual(['', false])
  expect(listed()).toEqual(['ads.mp4'])
  expect(store.roles).toMatchObject([{ name: 'Host', gender: 2, timbreId: null }])
})

test('the assets of a deleted group stay, and the page falls back to all groups', async () => {
  const { library, store, groupOf, listed } = await groupedLibrary('drama', 'ads')
  await store.group(groupOf('ads').id)
  await store.deleteGroup(groupOf('drama'))
  expect([library.assetProjectId, listed()]).toEqual([groupOf('ads').id, ['ads.mp4']])
  await store.deleteGroup(groupOf('ads'))
  expect(library.assetProjectId).toBeUndefined()
  expect(listed()).toHaveLength(2)
  expect(store.groups).toMatchObject([{ isDefault: 1, assetCount: 2 }])
})

test('what the service would refuse is not sent', async () => {
  const { service, store, clips, groupOf } = await groupedLibrary('drama')
  const [clip] = clips
  const home = store.groups.find((group) => group.isDefault)!
  const before = service.log().length
  for (const [refused, code] of [
    [() => store.renameAsset(clip!, '  '), 'INVALID_NAME'],
    [() => store.renameAsset(clip!, 'x'.repeat(256)), 'INVALID_NAME'],
    [() => store.saveGroup(groupOf('drama'), 'x'.repeat(65), ''), 'INVALID_NAME'],
    [() => store.saveGroup(undefined, 'ads', 'x'.repeat(256)), 'INVALID_NAME'],
    [() => store.saveRole(undefined, 'Host'), 'INVALID_NAME'],
    [() => store.moveAssets([], home.id), 'INVALID_GROUP'],
    [() => store.moveAssets([clip!.id], 987), 'INVALID_GROUP'],
    [() => store.deleteGroup(home), 'DEFAULT_GROUP'],
  ] as const)
    await expect(refused()).rejects.toThrow(code)
  expect(service.log()).toHaveLength(before)
})

test('one change at a time, until the session ends', async () => {
  const { service, store, clips } = await groupedLibrary('drama')
  const [clip] = clips
  const first = store.renameAsset(clip!, 'first.mp4')
  await expect(store.renameAsset(clip!, 'second.mp4')).rejects.toThrow('BUSY')
  store.clear()
  expect(store.busy).toBe(false)
  service.fault({ method: 'PATCH', path: '*', effect: 'delay', ms: 100 })
  const next = store.renameAsset(clip!, 'third.mp4')
  await first
  expect(store.busy).toBe(true)
  await next
  expect([store.busy, (await store.assetDetail(clip!.id)).name]).toEqual([false, 'third.mp4'])
})

test('a list that can’t be read once all it showed was deleted is no empty one', async () => {
  const { service, library } = testUser()
  const { assets } = library
  service.fill(PHONE_NUMBER, { assets: 25 })
  await assets.search()
  service.fault({ method: 'GET', path: '/asset/list', effect: 'never-arrives', times: 2 })
  await new CollectionsStore(library).deleteAssets(assets.records.map(({ id }) => id))
  expect(assets.failure).toBeTruthy()
})

test('a page that arrives before the answer to a deletion leaves no asset out', async () => {
  const { service, library, phone } = testUser()
  const { assets } = library
  service.fill(PHONE_NUMBER, { assets: 50 })
  await assets.search()
  const { request } = phone
  phone.request = async (path, method, ...rest) => {
    const reply = await request<never>(path, method, ...rest)
    if (method === 'POST') await assets.more()
    return reply
  }
  await new CollectionsStore(library).deleteAssets([assets.records[0]!.id])
  while (assets.records.length < assets.total) await assets.more()
  expect(assets.records).toHaveLength(49)
})

test('a page that arrives after the answer to a deletion leaves no asset out', async () => {
  const { service, library } = testUser()
  const { assets } = library
  service.fill(PHONE_NUMBER, { assets: 50 })
  await assets.search()
  service.fault({ method: 'GET', path: '/asset/list', effect: 'delay', ms: 50 })
  const adding = assets.more()
  await new CollectionsStore(library).deleteAssets([assets.records[0]!.id])
  await adding
  while (assets.records.length < assets.total) await assets.more()
  expect(assets.records).toHaveLength(49)
})

test('a list that was read again during a deletion keeps its place and its count', async () => {
  const { service, library, phone } = testUser()
  const { assets } = library
  service.fill(PHONE_NUMBER, { assets: 50 })
  vi.useFakeTimers()
  noteWrite(library)
  await assets.search()
  await assets.more()
  const { request } = phone
  phone.request = async (path, method, ...rest) => {
    const reply = await request<never>(path, method, ...rest)
    if (method === 'POST') await vi.advanceTimersByTimeAsync(2000)
    return reply
  }
  await new CollectionsStore(library).deleteAssets([assets.records[30]!.id])
  expect([assets.records.length, assets.total]).toEqual([40, 49])
})
