import { mediaTime } from '@/app/format'
import type { WorkRecord } from '@/session/records'

/** Month, day, hours and minutes of the work's start; empty when unknown. */
export function workTime({ createTime }: WorkRecord) {
  return createTime?.slice(5, 16).replace('T', ' ') ?? ''
}

/** The length of the work's media, "—" for none that can be read; empty when the work names none. */
export function workDuration({ timeSpan }: WorkRecord) {
  return timeSpan ? mediaTime(Number(timeSpan)) : ''
}
