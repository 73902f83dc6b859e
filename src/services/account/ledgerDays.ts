import { formatLocalDateTime } from '@/services/tasks/workFilter'
import { parseServiceTime, serviceTimeText } from './serviceTime'

const DAY = 86_400_000

/** Two days of the phone's own calendar as YYYY-MM-DD; a day that is not chosen is empty. */
export interface DayRange {
  start: string
  end: string
}

export const NO_TIMES = { startTime: '', endTime: '' }

export const isValidRange = ({ start, end }: DayRange) => Boolean(start && end) && start <= end

/** Today and as many days before it. */
export function lastDays(count: number, now = Date.now()): DayRange {
  return { start: localDateText(now - count * DAY), end: localDateText(now) }
}

/** From the first second of the first day to the last of the last, as times of the service. */
export function ledgerTimes({ start, end }: DayRange) {
  return {
    startTime: serviceTimeText(Date.parse(`${start}T00:00:00`)),
    endTime: serviceTimeText(Date.parse(`${end}T23:59:59`)),
  }
}

/** The phone's day at a time of the service; empty when the text is no time. */
export function ledgerDateOf(text: string) {
  const instant = parseServiceTime(text)
  return Number.isNaN(instant) ? '' : localDateText(instant)
}

const localDateText = (instant: number) => formatLocalDateTime(new Date(instant)).slice(0, 10)
