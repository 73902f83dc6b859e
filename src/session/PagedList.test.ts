/*
 * Checks which replies a PagedList accepts and how it reads itself again after a write. The first
 * test holds the replies back and settles them by hand; the second runs on fake timers over a
 * changing array of ids, cut into pages of twenty.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { testUser } from '@/testing/testUser'
import { PagedList } from './PagedList'
import { noteWrite } from './readList'
import type { PageResult } from './records'

type Page = PageResult<{ id: number }>

const { library } = testUser()

afterEach(() => void vi.useRealTimers())

const page = (total: number, ...ids: number[]) => ({
  records: ids.map((id) => ({ id })),
  total,
  current: 1,
  size: 20,
})

test('only the newest request writes, and a cleared list stays empty', async () => {
  const replies: ((reply: Page | Promise<never>) => void)[] = []
  // Each request leaves its resolver here, so `replies[n]` settles request n, counted from 0.
  // Resolving with a rejected promise makes it fail.
  const list = new PagedList<{ id: number }>(library, () => new Promise((resolve) => replies.push(resolve)))
  const first = list.search()
  replies[0]!(page(4, 1, 2))
  await first
  const more = list.more()
  void list.more()
  const search = list.search('new')
  // The first search, one `more` and the new search: the second `more` sent nothing while the
  // first was under way.
  expect(replies).toHaveLength(3)
  replies[1]!(Promise.reject(new Error('late')))
  await more
  // The replaced request failed, but the list is still loading for the newer one and shows no
  // error.
  expect(list).toMatchObject({ loading: true, error: '' })
  replies[2]!(page(1, 9))
  await search
  expect(list).toMatchObject({ records: [{ id: 9 }], page: 1, total: 1, loading: false })

  const outdated = list.search()
  list.remove(9)
  // The reply still lists 9, which was removed after the request went out, so only 8 may appear.
  replies[3]!(page(2, 9, 8))
  await outdated
  expect(list.records).toEqual([{ id: 8 }])

  const late = list.search()
  list.clear()
  replies[4]!(page(1, 9))
  await late
  expect(list).toMatchObject({ records: [], total: 0, loading: false, keyword: 'new' })
})

test('after a write the list is read again in its place until it tells of it, but never once it is cleared', async () => {
  vi.useFakeTimers()
  let ids = Array.from({ length: 30 }, (_, index) => 30 - index)
  const load = vi.fn(async (number: number) => {
    const records = ids.slice(20 * (number - 1), 20 * number).map((id) => ({ id, name: 'old' }))
    return { records, total: ids.length, current: number, size: 20 }
  })
  const list = new PagedList<{ id: number; name: string }>(library, load)
  await list.search()
  noteWrite(library)
  await list.more()
  list.update({ id: 30, name: 'new' })
  list.keyword = 'half a wo'
  await vi.advanceTimersByTimeAsync(3000)
  // One search, one `more`, then both pages read again. The half-typed keyword isn't used for
  // that.
  expect(load).toHaveBeenCalledTimes(4)
  expect(load).toHaveBeenLastCalledWith(2, '', '')
  expect(list.records[0]).toEqual({ id: 30, name: 'new' })

  ids = [31, ...ids]
  await vi.advanceTimersByTimeAsync(3000)
  expect(list.records.map(({ id }) => id)).toEqual(ids)
  expect(list).toMatchObject({ page: 2, total: 31, loading: false })

  // What was deleted may fill a whole page of what the service still lists.
  for (const id of ids.slice(0, 20)) list.remove(id)
  noteWrite(library)
  ids = [32, ...ids]
  await vi.advanceTimersByTimeAsync(15_000)
  // The ids 31 to 12 are removed, which is twenty records. That leaves the new 32 and, from index
  // 21 on, 11 to 1.
  expect(list.records.map(({ id }) => id)).toEqual([32, ...ids.slice(21)])

  list.clear()
  // Forgets the earlier calls, so the check below counts only what happens after the list was
  // cleared.
  load.mockClear()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(load).not.toHaveBeenCalled()
})
