import { ServiceError } from '@/platform/ServiceError'
import { uuid4 } from '@/platform/uuid4'

/** What one feature brings to a paid submission: how its record is kept, and its two requests. */
interface PaidSubmission {
  /** Stores on the device whether the submission may have reached the service. A failed write stops the submission. */
  mark: (started: boolean) => void
  /** Asks the service for the task of the request id. */
  lookUp: () => Promise<unknown>
  /** Sends the submission with its request id. */
  send: () => Promise<unknown>
}

/** The id in a reply that names a task, else 0. */
export function taskIdOf(reply: unknown) {
  return typeof reply === 'number' && Number.isSafeInteger(reply) && reply > 0 ? reply : 0
}

/** By video and kind of task. What the service does not know yet may still be on its way there. */
const givenUp = new Map<string, string>()

export function giveUpRequest(videoId: number, kind: number | string, requestId: string) {
  givenUp.set(`${videoId} ${kind}`, requestId)
}

/** The request id of a new task; the one that was given up before it, so that both can't be charged. */
export function newRequestId(videoId: number, kind: number | string) {
  const task = `${videoId} ${kind}`
  const requestId = givenUp.get(task) ?? uuid4()
  givenUp.delete(task)
  return requestId
}

/**
 * Sends a submission whose record is already stored and gives the id of its task. A lost reply leaves the record started,
 * so that the next attempt looks the task up first. A refusal that the service answered, and whose request id it does
 * not know, frees the record again: nothing was charged.
 */
export async function sendPaid({ mark, lookUp, send }: PaidSubmission) {
  try {
    mark(true)
  } catch (error) {
    markQuietly(mark, false)
    throw error
  }
  try {
    const taskId = taskIdOf(await send())
    if (!taskId) throw new Error('SUBMIT_UNKNOWN')
    return taskId
  } catch (error) {
    if (!isRefusal(error)) throw error
    let found: unknown
    try {
      found = await lookUp()
    } catch {
      throw error
    }
    const taskId = taskIdOf(found)
    if (taskId) return taskId
    if (isNoTask(found)) markQuietly(mark, false)
    throw error
  }
}

/** The service answered and said no, so the failure is not about the connection or the session. */
export function isRefusal(error: unknown) {
  return error instanceof ServiceError && error.code !== 201
}

/** The clean answer that no task has this request id. */
export function isNoTask(reply: unknown) {
  return reply === null || reply === undefined || reply === 0
}

function markQuietly(mark: PaidSubmission['mark'], started: boolean) {
  try {
    mark(started)
  } catch {
    // The store is full; what counts is that nothing is charged.
  }
}
