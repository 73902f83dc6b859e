import { messageOf } from './messageOf'
import {
  awaitsSpeechTask,
  isUsableSpeech,
  isValidPending,
  speechOrder,
  speechQuoteBody,
  speechTaskType,
  type PendingSpeechSubmission,
  type SpeechInput,
  type SpeechQuote,
} from './pendingSpeech'
import type { SessionFlow } from './SessionFlow'
import { sendRecord } from './submission'
import { isCredits } from './valueChecks'

// The input of a speech task exists only on the phone until the service has accepted it, so it goes into protected storage
// before it is sent.

/** The speech submission that may be sent again, or nothing. */
export function openSpeech({ pendingSpeech, recovery }: SessionFlow) {
  const valid = pendingSpeech && recovery && isValidPending(pendingSpeech, recovery)
  return valid ? { ...pendingSpeech } : undefined
}

export async function submitSpeech(flow: SessionFlow, input: SpeechInput, confirmedCredits: number) {
  if (flow.busy || !flow.owner) throw new Error('BUSY')
  if (flow.recovery?.submitStarted) throw new Error('ALREADY_SUBMITTED')
  flow.refuseUnknown()
  if (!isUsableSpeech(input)) throw new Error('INVALID_SPEECH')
  await flow.exclusively(async (ended) => {
    flow.submitting = true
    checkPrice(await flow.quoteSpeechSubmission(input), confirmedCredits)
    const requestId = await flow.paid.begin(speechOrder(flow, input, confirmedCredits))
    if (ended()) throw new Error('SESSION_CHANGED')
    // Another tab may have submitted meanwhile, and both share one protected slot.
    flow.refuseUnknown()
    const { owner } = flow
    const taskType = speechTaskType(input)
    const submission = { ...input, taskType, requestId, authorizedCredits: confirmedCredits }
    await flow.storePendingSpeech(submission)
    flow.video = undefined
    flow.takeRecovery({ owner, fileId: 0, assetId: 0, taskId: 0, taskType, submitStarted: true, requestId })
    await send(flow, submission)
  })
}

export async function storePendingSpeech(flow: SessionFlow, record: PendingSpeechSubmission) {
  const { owner } = flow
  const ended = flow.sessionEnded()
  if (flow.openElsewhere()) throw new Error('SUBMIT_UNKNOWN')
  try {
    await slotOf(flow, owner)?.write(JSON.stringify({ version: 1, owner, input: record }))
  } catch {
    throw new Error('SECURE_STORAGE_ERROR')
  }
  if (ended()) throw new Error('SESSION_CHANGED')
  flow.pendingSpeech = { ...record }
}

export async function loadPendingSpeech(flow: SessionFlow) {
  const { owner, recovery } = flow
  const slot = slotOf(flow, owner)
  if (!slot) return
  const replaced = flow.recordReplaced()
  flow.pendingSpeech = undefined
  if (!awaitsSpeechTask(recovery)) {
    await slot.remove().catch(() => undefined)
    return
  }
  try {
    const text = await slot.read()
    if (replaced() || !text) return
    const { version, owner: writer, input } = Object(JSON.parse(text))
    const usable = version === 1 && writer === owner && input && isValidPending(input, recovery)
    if (usable) flow.pendingSpeech = input
    else await slot.remove()
  } catch {
    flow.storageError = 'SECURE_STORAGE_ERROR'
  }
}

export async function clearPendingSpeech(flow: SessionFlow, owner: number) {
  if (flow.owner === owner) flow.pendingSpeech = undefined
  try {
    await slotOf(flow, owner)?.remove()
  } catch {
    flow.storageError = 'SECURE_STORAGE_ERROR'
  }
}

export async function quoteSpeech(flow: SessionFlow, input: SpeechInput) {
  const quote = await flow.api<SpeechQuote | null>('/task/text-dubbing/quote', 'POST', speechQuoteBody(input))
  // Going on without a price would read as having found the submission.
  if (!quote) throw new Error('QUOTE_CHANGED')
  return quote
}

/** The price of sending the pending speech again, or nothing when the earlier submission was found. */
export async function prepareSpeechRetry(flow: SessionFlow) {
  if (flow.busy || !awaitsSpeechTask(flow.recovery)) throw new Error('BUSY')
  return flow.exclusively(async () => {
    if (!openSpeech(flow)) await flow.loadPendingSpeech()
    const quote = await quotePending(flow)
    if (quote) checkCredits(quote)
    return quote
  })
}

export async function retrySpeech(flow: SessionFlow, confirmedCredits: number) {
  if (flow.busy || !openSpeech(flow)) throw new Error('BUSY')
  await flow.exclusively(async () => {
    const quote = await quotePending(flow)
    if (!quote) return
    checkPrice(quote, confirmedCredits)
    const submission = { ...openSpeech(flow)!, authorizedCredits: confirmedCredits }
    await flow.storePendingSpeech(submission)
    await send(flow, submission)
  })
}

/** The protected place of the script. All tabs share it, so it is not this tab's while another's submission is open. */
function slotOf(flow: SessionFlow, owner: number) {
  return flow.openElsewhere() ? undefined : flow.platform.secureSpeechSubmission?.(owner)
}

/** Looks the earlier submission up; when the service does not know it, asks what sending it again would cost. */
async function quotePending(flow: SessionFlow) {
  try {
    await flow.refresh()
  } catch (error) {
    if (messageOf(error) !== 'SUBMIT_UNKNOWN') throw error
  }
  if (flow.recovery?.taskId) return undefined
  const pending = openSpeech(flow)
  if (!pending) throw new Error('SUBMIT_UNKNOWN')
  return flow.quoteSpeechSubmission(pending)
}

const send = (flow: SessionFlow, submission: PendingSpeechSubmission) =>
  sendRecord(flow, flow.recovery!, speechOrder(flow, submission, submission.authorizedCredits))

function checkCredits({ canSubmit, credits, availableCredits }: SpeechQuote) {
  const enough = isCredits(credits) && availableCredits >= credits
  if (!canSubmit || !enough) throw new Error('INSUFFICIENT_CREDITS')
}

function checkPrice(quote: SpeechQuote, confirmedCredits: number) {
  checkCredits(quote)
  if (!isCredits(confirmedCredits) || quote.credits > confirmedCredits) throw new Error('QUOTE_CHANGED')
}
