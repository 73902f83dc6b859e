import type { SubmissionRecovery } from '@/platform/types'
import { fastResult } from './fastResult'
import type { CostQuote, PageResult, TaskStatus, WorkRecord } from './records'
import { findTask, taskOrder, videoOrderKey, type PaidOrder } from './SentOrders'
import type { SessionFlow } from './SessionFlow'
import { taskQuoteBody, type TaskFields } from './taskQuoteBody'
import { ERASE, FACE_SWAP, SPEECH_TASKS, TRANSLATIONS, VIDEO_TASKS } from './taskTypes'
import { isCredits } from './valueChecks'

const TASKS_PER_PAGE = 100

export interface FreeQuota {
  needPay: boolean
  enabled: boolean
  remaining: number
}

/** What the create screen submits: the task's fields, the consent and the credits that the user confirmed. */
export type SubmissionInput = TaskFields & {
  imageS3Id?: number
  portraitAgreed?: boolean
  confirmedCost?: number
  /** The bytes of the portrait or the sound that goes with the video. */
  companionSize?: number
}

/** Submits the task of the video in hand. */
export async function submitVideo(flow: SessionFlow, input: SubmissionInput) {
  const { recovery, video } = flow
  if (flow.busy || !recovery || recovery.assetId <= 0) throw new Error('NO_ASSET')
  if (recovery.submitStarted) throw new Error('ALREADY_SUBMITTED')
  flow.refuseUnknown()
  const { portraitAgreed, confirmedCost, companionSize, ...fields } = input
  const task = { assetId: recovery.assetId, ...fields }
  const key = videoOrderKey(task, video?.size, companionSize)
  const order = taskOrder(flow, key, '/task/submissions', { task, authorizedCredits: confirmedCost })
  await flow.exclusively(async (ended) => {
    flow.submitting = true
    await checkTask(flow, input)
    await checkPrice(flow, input, video?.duration ?? 0)
    const requestId = await flow.paid.begin(order)
    if (ended()) throw new Error('SESSION_CHANGED')
    await sendRecord(flow, Object.assign(recovery, { requestId, taskType: Number(task.taskType) }), order)
  })
}

/** Sends the order of the record in hand, which stands on the device before anything leaves it. */
export async function sendRecord(flow: SessionFlow, recovery: SubmissionRecovery, order: PaidOrder) {
  const free = () => {
    recovery.submitStarted = false
    flow.note()
  }
  recovery.submitStarted = true
  try {
    flow.remember()
  } catch (error) {
    free()
    throw error
  }
  await takeTask(flow, recovery, await flow.paid.send(recovery.requestId!, order, free))
  // The task exists and is paid, so a failure to fetch it is no failure of the submission.
  await flow.refresh().catch(() => {})
}

/** Finds the task of a started record and fetches the known one. */
export async function refreshTask(flow: SessionFlow) {
  const { recovery } = flow
  if (!recovery) return
  const replaced = flow.recordReplaced()
  if (flow.submissionUnknown) {
    const { requestId } = recovery
    flow.lookUps++
    const search = requestId ? flow.paid.ask(requestId, findTask(flow)) : newTaskOf(flow, recovery)
    const taskId = await search.finally(() => {
      if (replaced()) return
      flow.lookUps--
      flow.mayGiveUp = true
    })
    if (replaced()) return
    if (!taskId) throw new Error('SUBMIT_UNKNOWN')
    await takeTask(flow, recovery, taskId)
    if (replaced()) return
  }
  if (!recovery.taskId) return
  const task = await flow.api<TaskStatus>(`/task/${recovery.taskId}`)
  if (!replaced()) flow.task = task
}

/** Gives up a submission of which a look-up knew nothing. It may still arrive; the very same one would then be it. */
export function giveUpSubmission(flow: SessionFlow) {
  const { recovery } = flow
  if (flow.busy || flow.lookUps) throw new Error('BUSY')
  if (!recovery || !flow.submissionUnknown || !flow.mayGiveUp) throw new Error('SUBMIT_UNKNOWN')
  // Another tab may have found its task meanwhile.
  recovery.taskId = flow.paid.taskOf(recovery.requestId ?? '')
  recovery.submitStarted = recovery.taskId > 0
  flow.note()
  flow.mayGiveUp = false
  flow.recoveryError = ''
}

/** Every task of one type that was made from an asset. */
export async function taskIdsOf(flow: SessionFlow, assetId: number, taskType: number) {
  const ids: number[] = []
  for (let page = 1; ; page++) {
    const path = `/task/list?assetId=${assetId}&taskType=${taskType}&page=${page}&size=${TASKS_PER_PAGE}`
    const { records, total } = await flow.api<PageResult<WorkRecord>>(path)
    ids.push(...records.map((record) => record.id))
    if (records.length < TASKS_PER_PAGE || (total && ids.length >= total)) return ids
  }
}

export async function resultOf(flow: SessionFlow) {
  const { recovery } = flow
  if (!recovery || flow.task?.status !== 1) throw new Error('RESULT_NOT_READY')
  const replaced = flow.recordReplaced()
  const result = await fastResult(flow, recovery.taskId)
  if (replaced()) throw new Error('RESULT_NOT_READY')
  flow.resultUrl = result.url
  return result
}

async function takeTask(flow: SessionFlow, recovery: SubmissionRecovery, taskId: number) {
  const replaced = flow.recordReplaced()
  recovery.taskId = taskId
  flow.mayGiveUp = false
  if (SPEECH_TASKS.includes(recovery.taskType ?? 0)) await flow.clearPendingSpeech(recovery.owner)
  if (!replaced()) flow.note()
}

/** The one task that appeared since the submission, for records that hold no request id. */
async function newTaskOf(flow: SessionFlow, { assetId, taskType, priorTaskIds }: SubmissionRecovery) {
  const ids = await taskIdsOf(flow, assetId, taskType ?? ERASE)
  const fresh = ids.filter((id) => !priorTaskIds?.includes(id))
  return fresh.length === 1 ? fresh[0]! : 0
}

async function checkTask(flow: SessionFlow, input: SubmissionInput) {
  const { imageS3Id, portraitAgreed, originalLang, destLang } = input
  const taskType = Number(input.taskType)
  if (!VIDEO_TASKS.includes(taskType)) throw new Error('INVALID_TOOL')
  if (taskType === ERASE && (await flow.quota()).needPay) throw new Error('PAYMENT_NOT_READY')
  if (taskType === FACE_SWAP && (!imageS3Id || portraitAgreed !== true)) throw new Error('CONSENT_REQUIRED')
  const sameLanguage = !originalLang || !destLang || originalLang === destLang
  if (TRANSLATIONS.includes(taskType) && sameLanguage) throw new Error('INVALID_LANGUAGE')
}

async function checkPrice(flow: SessionFlow, input: SubmissionInput, seconds: number) {
  const { cost, remaining } = await flow.api<CostQuote>(
    '/user/right/take/off/right/describe',
    'POST',
    taskQuoteBody(input, seconds),
  )
  const enough = Number.isFinite(cost) && cost >= 0 && Number.isFinite(remaining) && remaining >= cost
  if (!enough) throw new Error('INSUFFICIENT_CREDITS')
  if (!isCredits(input.confirmedCost) || cost > input.confirmedCost) throw new Error('QUOTE_CHANGED')
}
