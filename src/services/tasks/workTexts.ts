import { localizedText } from '@/i18n/locale'
import { localizedMessage, lookupText } from '@/i18n/texts'
import { mediaTime } from '@/session/format'
import { isRunning } from '@/session/isRunning'
import type { FailureFields, FailureInfo, WorkRecord } from '@/session/records'
import { normalizeSpeechWork, parseFailureInfo } from '@/session/workFailures'

const FAILED = { text: 'failed', tone: 'status-error' }
const STATES: Record<number, typeof FAILED> = {
  0: { text: 'processing', tone: 'status-pending' },
  1: { text: 'success', tone: 'status-success' },
}

/** A flat text key and a look for the state. A work that was cancelled is not on its way any more. */
export function workState({ status }: Pick<WorkRecord, 'status'>) {
  return STATES[status] ?? FAILED
}

/** What the speakers' roles of an unfinished work wait for, by `castStatus`. */
const CAST_KEYS: Record<number, string> = {
  0: 'castAwaiting',
  2: 'castExpired',
  3: 'castCancelled',
}

/** Month, day, hours and minutes of the work's start; empty when unknown. */
export function workTime({ createTime }: WorkRecord) {
  return createTime?.slice(5, 16).replace('T', ' ') ?? ''
}

/** The length of the work's media, "—" for none that can be read; empty when the work names none. */
export function workDuration(work: WorkRecord) {
  const { timeSpan } = normalizeSpeechWork(work)
  return timeSpan ? mediaTime(Number(timeSpan)) : ''
}

/** The name of a status filter; the empty one lets every work pass. */
export function statusLabel(status: string, locale: string) {
  return lookupText(status ? workState({ status: Number(status) }).text : 'all', locale)
}

const castKey = ({ status, castStatus }: WorkRecord) =>
  status === 1 ? undefined : CAST_KEYS[castStatus ?? -1]

/** The look of `workStatusText`: what is told about the speakers' roles is a sentence, not a word on a ground. */
export function workStatusTone(work: WorkRecord) {
  return castKey(work) ? 'status-sentence' : workState(work).tone
}

export function workStatusText(work: WorkRecord, locale: string) {
  const cast = castKey(work)
  return cast
    ? localizedMessage(`workRecords.taskStatus.${cast}Desc`, locale)
    : lookupText(workState(work).text, locale)
}

/** The state in a word or two. A work that waits for its roles waits for the user, and makes no progress. */
export function workTag(work: WorkRecord, locale: string) {
  const { text, tone } = workState(work)
  const cast = castKey(work)
  if (cast) return { text: localizedMessage(`myProjects.detail.taskChip.${cast}`, locale), tone }
  return { text: lookupText(text, locale), tone, progress: isRunning(work) ? work.progress : undefined }
}

/** Why the work failed, in the user's language where the service gives it. */
export function workFailureText({ failureInfo, errorMessage, retryInfo }: FailureFields, locale: string) {
  const reasonOf = (info?: FailureInfo | null) => localizedText(info?.message, info?.messageEn, locale)
  return reasonOf(failureInfo) || errorMessage || reasonOf(parseFailureInfo(retryInfo ?? ''))
}
