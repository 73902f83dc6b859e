import type { AccountLibrary } from '@/session/AccountLibrary'
import { PAGE_SIZE } from '@/session/PagedList'

export interface NumberedPage<Row> {
  rows: Row[]
  total: number
  hasMore: boolean
}

/** One page of the account's lists, whose counts stand beside the result. Pages count from 1. */
export async function numberedPage<T>(
  library: AccountLibrary,
  path: string,
  pageIndex: number,
  filter: object,
): Promise<NumberedPage<T>> {
  const body = { pageIndex, pageSize: PAGE_SIZE, ...filter }
  const { result, totalCount, pageTotal } = await library.response(path, 'POST', body)
  const rows: T[] = Array.isArray(result) ? result : []
  return { rows, total: totalCount ?? rows.length, hasMore: pageIndex < (pageTotal ?? 1) }
}
