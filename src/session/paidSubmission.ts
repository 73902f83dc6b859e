import { ServiceError } from '@/platform/ServiceError'
import { messageOf } from './messageOf'
import type { PaidWorks } from './PaidWorks'
import { isId } from './valueChecks'

/** What one feature brings to a paid submission: how its record is kept, and its two requests. */
interface PaidSubmission {
  /** The `workKey` that the request id was taken for. */
  work: string
  requestId: string
  /** Stores on the device whether the submission may have reached the service. A failed write stops the submission. */
  mark: (started: boolean) => void
  /** Asks the service for the task of the request id. Where it can't be asked, a refusal leaves the record started. */
  lookUp?: () => Promise<unknown>
  /** Sends the submission with its request id. */
  send: () => Promise<unknown>
}

/** The id in a reply that names a task, else 0. */
export function taskIdOf(reply: unknown) {
  return isId(reply) ? reply : 0
}

/**
 * Sends a submission whose record is already stored and gives the id of its task. A lost reply leaves the record started,
 * so that the next attempt looks the task up first. A refusal that the service answered, and whose request id it does
 * not know, frees the record again: nothing was charged.
 */
export async function sendPaid(paid: PaidWorks, { work, requestId, mark, lookUp, send }: PaidSubmission) {
  try {
    paid.sending(work, requestId)
    mark(true)
  } catch (error) {
    markQuietly(mark, false)
    throw error
  }
  try {
    const taskId = taskIdOf(await send())
    if (!taskId) throw new Error('SUBMIT_UNKNOWN')
    paid.accepted(requestId, taskId)
    return taskId
  } catch (error) {
    if (!isRefusal(error) || !lookUp) throw error
    const taskId = await findPaid(paid, requestId, lookUp).catch(() => undefined)
    if (taskId) return taskId
    if (taskId === 0) {
      paid.refused(requestId)
      markQuietly(mark, false)
    }
    throw error
  }
}

/**
 * Whether an id that an earlier attempt has lent to this work has its task after all. The service would answer with that
 * task, which may have been asked for with other options: the user is told instead, and nothing is sent.
 */
export async function arrivedEarlier(paid: PaidWorks, requestId: string, lookUp: () => Promise<unknown>) {
  if (!paid.wasSent(requestId)) return false
  const taskId = paid.taskOf(requestId) || (await findPaid(paid, requestId, lookUp))
  if (taskId) paid.told(requestId)
  return taskId > 0
}

/** The task of a request that may have been sent; 0 when the service clearly has none. */
export async function findPaid(paid: PaidWorks, requestId: string, lookUp: () => Promise<unknown>) {
  const reply = await lookUp()
  const taskId = taskIdOf(reply)
  if (taskId) paid.accepted(requestId, taskId)
  else if (!isNoTask(reply)) throw new Error('SUBMIT_UNKNOWN')
  return taskId
}

/** Where the service tells which task a request id has started. */
export const submissionPath = (requestId: string) => `/task/submissions/${encodeURIComponent(requestId)}`

/** The service answered and said no, so the failure is not about the connection or the session. */
export function isRefusal(error: unknown) {
  return error instanceof ServiceError && error.code !== 201
}

/** Something answered that the request has failed, if only a server's bare error page: sent again, it may go on doing so. */
export function isAnswered(error: unknown) {
  return isRefusal(error) || /^HTTP_\d+$/.test(messageOf(error))
}

/** The clean answer that no task has this request id. */
function isNoTask(reply: unknown) {
  return reply === null || reply === undefined || reply === 0 || reply === ''
}

function markQuietly(mark: PaidSubmission['mark'], started: boolean) {
  try {
    mark(started)
  } catch {
    // The store is full; what counts is that nothing is charged.
  }
}
