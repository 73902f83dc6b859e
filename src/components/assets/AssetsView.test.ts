import { expect, test, vi } from 'vitest'
import { CollectionsStore } from '@/services/tasks/CollectionsStore'
import { testUser } from '@/testing/testUser'
import { AssetsView } from './AssetsView'

/** The assets page of a user with the given clips, just opened. */
async function assetsPage(...names: string[]) {
  const { service, library, importAssets } = testUser()
  await importAssets(...names.map((name) => ({ name })))
  const collections = new CollectionsStore(library)
  const open = async () => {
    const view = new AssetsView(collections)
    await view.start()
    return view
  }
  const listed = () => library.assets.records.map((asset) => asset.name)
  return { service, library, collections, importAssets, open, listed, view: await open() }
}

test('selecting the page leaves ticks alone that a search hides', async () => {
  const { library, collections, view } = await assetsPage('sea.mp4', 'sand.mp4', 'sky.mp4')
  const [sky, sand, sea] = library.assets.records.map(({ id }) => id)
  collections.toggleAsset(sky!)
  await library.assets.search('s')
  await library.assets.search('sa')
  view.toggleAllOnPage()
  expect(collections.selectedAssets).toEqual([sky, sand])
  await library.assets.search('s')
  view.toggleAllOnPage()
  expect(collections.selectedAssets).toEqual([sky, sand, sea])
  await library.assets.search('sa')
  view.toggleAllOnPage()
  expect(collections.selectedAssets).toEqual([sky, sea])
})

test('an asset whose deletion lost its reply leaves the list at the second attempt', async () => {
  const { service, library, collections, view, listed } = await assetsPage('sea.mp4', 'sand.mp4')
  const [sand] = library.assets.records
  const confirm = () => view.submit(() => collections.deleteAssets(view.pendingDeleteIds))
  service.fault({ method: 'POST', path: '/asset/batch-delete', effect: 'lose-reply' })
  view.openDelete([sand!.id])
  await confirm()
  expect([view.librarySheet, listed().length]).toEqual(['delete', 2])
  await confirm()
  await expect.poll(listed).toEqual(['sea.mp4'])
  expect(view.pageError).not.toBe('')
})

test('a detail that fails after another was opened says nothing there', async () => {
  const { service, library, view } = await assetsPage('sea.mp4', 'sand.mp4')
  const [sand, sea] = library.assets.records
  service.fault({ method: 'GET', path: `/asset/${sand!.id}`, effect: 'refuse' })
  await Promise.all([view.openDetail(sand!), view.openDetail(sea!)])
  expect([view.currentAsset?.name, view.pageError]).toEqual(['sea.mp4', ''])
  expect(view.previewAddress).not.toBe('')
})

test('every visit shows what was added meanwhile', async () => {
  const { importAssets, open, listed } = await assetsPage('sea.mp4')
  await importAssets({ name: 'new.mp4' })
  await open()
  expect(listed()).toContain('new.mp4')
})

test('a preview whose address has expired is asked for again, but not without end', async () => {
  const { library, view } = await assetsPage('sea.mp4')
  const [sea] = library.assets.records
  // The list hands the bare function to its rows.
  const { forget } = view.previews
  await forget(sea!)
  expect(view.previews.addresses[sea!.id]).toContain('://')
  await forget(sea!)
  expect(view.previews.addresses[sea!.id]).toBe('')

  vi.setSystemTime(Date.now() + 3600_000)
  await forget(sea!)
  expect(view.previews.addresses[sea!.id]).toContain('://')
  vi.useRealTimers()
})
