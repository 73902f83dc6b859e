import type { Input } from '../Input.ts'
import { ok, type ServiceContext } from '../replies.ts'

/** One page of a list whose counts stand beside the result. */
export function numberedPage(context: ServiceContext, body: Input, rows: object[]) {
  const index = body.whole('pageIndex', { min: 1 })
  const size = body.whole('pageSize', { min: 1, max: 200 })
  const result = rows.slice((index - 1) * size, index * size)
  return ok(context, result, { totalCount: rows.length, pageTotal: Math.ceil(rows.length / size) })
}
