import { expect, test, vi } from 'vitest'
import { CollectionsStore } from '@/services/tasks/CollectionsStore'
import type { WorkRecord } from '@/session/records'
import { testUser } from '@/testing/testUser'
import { WorksView } from './WorksView'

const PHONE = '13800138000'

/** The works page of a user with the given number of works, all loaded pages of 20. */
async function worksPage(works: number, save: (name: string) => void = () => {}) {
  const { service, library } = testUser()
  service.fill(PHONE, { works })
  await library.works.search()
  const collections = new CollectionsStore(library)
  const saved: number[] = []
  const download = async (work: WorkRecord) => {
    save(String(saved.length + 1))
    saved.push(work.id)
  }
  const view = new WorksView(collections, { refresh: () => void library.works.search(), download })
  return { service, library, collections, view, saved }
}

test.each([
  ['USER_CANCELLED', ''],
  ['No space left', 'No space left'],
])('a batch download ends at the second work when it fails with %s', async (failure, shown) => {
  const { library, collections, view, saved } = await worksPage(5, (turn) => {
    if (turn === '2') throw new Error(failure)
  })
  const ids = library.works.records.map(({ id }) => id)
  const second = library.works.records[3]!
  for (const index of [4, 1, 3]) collections.toggleWork(ids[index]!)
  await view.downloadSelected()
  expect(saved).toEqual([ids[1]])
  expect(view.pageError).toBe(shown && `${second.assetName}: ${shown}`)
  expect(view.batchDownloading).toBe(false)
  expect(collections.selectedWorks).toHaveLength(3)
})

test('a work that only the editor can export holds up no other download', async () => {
  let turn = 0
  const { library, collections, view, saved } = await worksPage(5, () => {
    if (++turn === 2) throw new Error('WEB_EDITOR_REQUIRED')
  })
  const [first, edited, last] = library.works.records.map(({ id }) => id)
  collections.selectedWorks = [first!, edited!, last!]
  await view.downloadSelected()
  expect([saved, view.editedWorks.map(({ id }) => id), view.pageError]).toEqual([[first, last], [edited], ''])
})

test('a search takes selected works off the list, not out of the download', async () => {
  const { library, collections, view, saved } = await worksPage(5)
  const ids = library.works.records.map(({ id }) => id)
  collections.selectedWorks = ids
  await library.works.search('nothing')
  await view.downloadSelected()
  expect([library.works.records, saved]).toEqual([[], ids])
})

test('works that moved up after a deletion are not skipped by the next page', async () => {
  const { service, library, view } = await worksPage(30)
  for (const work of library.works.records.filter(({ deletable }) => deletable).slice(0, 3)) {
    view.openDialog('delete', work)
    await view.confirmDelete()
  }
  expect(view.workDialog).toBe('')
  while (library.works.records.length < library.works.total) await library.works.more()
  expect(library.works.records.map(({ id }) => id)).toEqual(service.state(PHONE).tasks.map(({ id }) => id))
})

test('a refused deletion keeps the question open with its reason', async () => {
  const { service, library, view } = await worksPage(5)
  const work = library.works.records.find(({ deletable }) => deletable)!
  service.fault({ method: 'DELETE', path: '*', effect: 'refuse', message: 'Not now' })
  view.openDialog('delete', work)
  await view.confirmDelete()
  expect([view.workDialog, view.pageError]).toEqual(['delete', 'Not now'])
  expect(library.works.records).toHaveLength(5)
})

test('a work whose deletion was not confirmed leaves the list with the next try', async () => {
  const { service, library, view } = await worksPage(5)
  service.fault({ method: 'DELETE', path: '*', effect: 'lose-reply' })
  view.openDialog('delete', library.works.records[0]!)
  await view.confirmDelete()
  await view.confirmDelete()
  await vi.waitFor(() => expect(library.works.records).toHaveLength(4))
})
