import type { WorkScope } from '@/session/AccountLibrary'
import { TASK_TYPE_CATALOG, type TaskTypeGroup } from '@/session/catalog'
import type { ScopeKpi } from './CollectionsStore'

const DAY_MS = 86_400_000

/** Their works are listed under "all" alone. */
const WITHOUT_CHIP = ['audioSeparation', 'videoDubbing']

/** The categories that hold works, with their numbers of works. */
export function workCategories(kpi?: ScopeKpi) {
  if (!kpi) return []
  return TASK_TYPE_CATALOG.filter(({ key }) => !WITHOUT_CHIP.includes(key))
    .map((group) => ({ ...group, count: categoryCount(group, kpi) }))
    .filter(({ count }) => count > 0)
}

/** The product's own total counts before the sum of the task types, which other products may share. */
function categoryCount({ product, taskTypes }: TaskTypeGroup, { taskByProduct, taskByType }: ScopeKpi) {
  const ofProduct = product && taskByProduct?.[product]?.total
  if (typeof ofProduct === 'number') return ofProduct
  return taskTypes.reduce((sum, type) => sum + (taskByType?.[type]?.total ?? 0), 0)
}

/** The category that a scope stands for, recognised by its task types in their order and its product. */
export function categoryOfScope({ taskTypes, product = '' }: WorkScope) {
  const types = taskTypes.join()
  const group = TASK_TYPE_CATALOG.find(
    (item) => item.taskTypes.join() === types && (item.product ?? '') === product,
  )
  return group?.key ?? 'all'
}

const two = (value: number) => String(value).padStart(2, '0')

/** A moment in local time as YYYY-MM-DD HH:MM:SS. */
export function formatLocalDateTime(moment: Date) {
  const date = [moment.getFullYear(), two(moment.getMonth() + 1), two(moment.getDate())].join('-')
  const time = [moment.getHours(), moment.getMinutes(), moment.getSeconds()].map(two).join(':')
  return `${date} ${time}`
}

/** Whole days, because a day that is picked in place of one of them keeps its time. */
export function lastDays(days: number) {
  const now = Date.now()
  return {
    start: `${formatLocalDateTime(new Date(now - days * DAY_MS)).slice(0, 10)} 00:00:00`,
    end: `${formatLocalDateTime(new Date(now)).slice(0, 10)} 23:59:59`,
  }
}

/** Both ends or none, and no end before its start. */
export function isRangeValid(start: string, end: string) {
  if (!start && !end) return true
  const [from, to] = [start, end].map((time) => new Date(time.replace(' ', 'T')).getTime())
  return from! <= to!
}
