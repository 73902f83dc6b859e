import { expect, test } from 'vitest'
import { PagedList } from './PagedList'
import type { PageResult } from './records'

type Page = PageResult<{ id: number }>

const page = (total: number, ...ids: number[]) => ({
  records: ids.map((id) => ({ id })),
  total,
  current: 1,
  size: 20,
})

test('only the newest request writes, and a cleared list stays empty', async () => {
  const replies: ((reply: Page | Promise<never>) => void)[] = []
  const list = new PagedList<{ id: number }>(() => new Promise((resolve) => replies.push(resolve)))
  const first = list.search()
  replies[0]!(page(4, 1, 2))
  await first
  const more = list.more()
  void list.more()
  const search = list.search('new')
  expect(replies).toHaveLength(3)
  replies[1]!(Promise.reject(new Error('late')))
  await more
  expect(list).toMatchObject({ loading: true, error: '' })
  replies[2]!(page(1, 9))
  await search
  expect(list).toMatchObject({ records: [{ id: 9 }], page: 1, total: 1, loading: false })

  const outdated = list.search()
  list.remove(9)
  replies[3]!(page(2, 9, 8))
  await outdated
  expect(list.records).toEqual([{ id: 8 }])

  const late = list.search()
  list.clear()
  replies[4]!(page(1, 9))
  await late
  expect(list).toMatchObject({ records: [], total: 0, loading: false, keyword: 'new' })
})
