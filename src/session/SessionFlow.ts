import { sendPaid, submissionPath } from './paidSubmission'
import {
  awaitsSpeechTask,
  isUsableSpeech,
  isValidPending,
  speechQuoteBody,
  speechTaskType,
  speechWork,
  type PendingSpeechSubmission,
  type SpeechInput,
  type SpeechQuote,
} from './pendingSpeech'
import { TaskWorkbench } from './TaskWorkbench'
import { isCredits } from './valueChecks'

/**
 * The session, the single-task workbench and, in this file, the speech submission. The input of a speech task exists only
 * here until the service has accepted it, so it goes into protected storage before it is sent.
 */
export class SessionFlow extends TaskWorkbench {
  /** The speech submission that may be sent again, or nothing. */
  get pendingSpeechSubmission(): PendingSpeechSubmission | undefined {
    const { pendingSpeech, recovery, owner } = this
    if (!pendingSpeech || !owner || this.pendingSpeechOwner !== owner) return undefined
    if (recovery?.owner !== owner || !awaitsSpeechTask(recovery)) return undefined
    return isValidPending(pendingSpeech, recovery) ? { ...pendingSpeech } : undefined
  }

  async submitSpeech(input: SpeechInput, confirmedCredits: number) {
    if (this.busy || !this.owner) throw new Error('BUSY')
    if (this.recovery?.submitStarted) throw new Error('ALREADY_SUBMITTED')
    this.refuseUnknown()
    if (!isUsableSpeech(input)) throw new Error('INVALID_SPEECH')
    await this.exclusively(async () => {
      const ended = this.sessionEnded()
      const quote = await this.quoteSpeechSubmission(input)
      if (ended()) throw new Error('SESSION_CHANGED')
      checkSpeechPrice(quote, confirmedCredits)
      const requestId = await this.requestIdFor(speechWork(input))
      if (ended()) throw new Error('SESSION_CHANGED')
      // Another tab may have submitted meanwhile, and both share one protected slot.
      this.refuseUnknown()

      const { owner } = this
      const taskType = speechTaskType(input)
      this.video = undefined
      this.takeRecovery({ owner, fileId: 0, assetId: 0, taskId: 0, taskType, submitStarted: true, requestId })
      const replaced = this.recordReplaced()
      const submission = { ...input, taskType, requestId, authorizedCredits: confirmedCredits }
      try {
        await this.storePendingSpeech(submission)
      } catch (error) {
        if (!replaced()) this.takeRecovery(undefined)
        if (this.pendingSpeechOwner === owner) this.pendingSpeech = undefined
        throw error
      }
      if (replaced()) throw new Error('SESSION_CHANGED')
      await this.#send(submission, replaced)
    })
  }

  async storePendingSpeech(record: PendingSpeechSubmission) {
    const { owner } = this
    const ended = this.sessionEnded()
    if (this.openElsewhere()) throw new Error('SUBMIT_UNKNOWN')
    const slot = this.#slot(owner)
    if (slot) {
      try {
        await slot.write(JSON.stringify({ version: 1, owner, input: record }))
      } catch {
        throw new Error('SECURE_STORAGE_ERROR')
      }
    }
    if (ended()) throw new Error('SESSION_CHANGED')
    this.pendingSpeech = { ...record }
    this.pendingSpeechOwner = owner
  }

  async loadPendingSpeech() {
    const { owner, recovery } = this
    const slot = this.#slot(owner)
    if (!slot) return
    const replaced = this.recordReplaced()
    this.pendingSpeech = undefined
    this.pendingSpeechOwner = 0
    if (!awaitsSpeechTask(recovery)) {
      await slot.remove().catch(() => undefined)
      return
    }
    try {
      const text = await slot.read()
      if (replaced() || !text) return
      const document = JSON.parse(text)
      const own = document?.version === 1 && document.owner === owner
      if (own && document.input && isValidPending(document.input, recovery)) {
        this.pendingSpeech = document.input
        this.pendingSpeechOwner = owner
      } else {
        await slot.remove()
      }
    } catch {
      this.storageError = 'SECURE_STORAGE_ERROR'
    }
  }

  async clearPendingSpeech(owner: number) {
    if (this.pendingSpeechOwner === owner) {
      this.pendingSpeech = undefined
      this.pendingSpeechOwner = 0
    }
    try {
      await this.#slot(owner)?.remove()
    } catch {
      this.storageError = 'SECURE_STORAGE_ERROR'
    }
  }

  async quoteSpeechSubmission(input: SpeechInput) {
    const path = '/task/text-dubbing/quote'
    const quote = await this.api<SpeechQuote | null>(path, 'POST', speechQuoteBody(input))
    // Going on without a price would read as having found the submission.
    if (!quote) throw new Error('QUOTE_CHANGED')
    return quote
  }

  /** The price of sending the pending speech again, or nothing when the earlier submission was found. */
  async prepareSpeechRetry() {
    if (this.busy || !awaitsSpeechTask(this.recovery)) throw new Error('BUSY')
    return this.exclusively(async () => {
      const replaced = this.recordReplaced()
      if (!this.pendingSpeechSubmission) await this.loadPendingSpeech()
      const quote = await this.#quotePending(replaced)
      if (quote) checkCredits(quote)
      return quote
    })
  }

  async retrySpeechSubmission(confirmedCredits: number) {
    if (this.busy || !this.pendingSpeechSubmission) throw new Error('BUSY')
    await this.exclusively(async () => {
      const replaced = this.recordReplaced()
      const quote = await this.#quotePending(replaced)
      if (!quote) return
      checkSpeechPrice(quote, confirmedCredits)
      const submission = { ...this.pendingSpeechSubmission!, authorizedCredits: confirmedCredits }
      await this.storePendingSpeech(submission)
      if (replaced()) throw new Error('SESSION_CHANGED')
      await this.#send(submission, replaced)
    })
  }

  /** The protected place of the script. All tabs share it, so it is not this tab's while another's submission is open. */
  #slot(owner: number) {
    return this.openElsewhere() ? undefined : this.platform.secureSpeechSubmission?.(owner)
  }

  /** Looks the earlier submission up; when the service does not know it, asks what sending it again would cost. */
  async #quotePending(replaced: () => boolean) {
    try {
      await this.refresh()
    } catch (error) {
      if (!(error instanceof Error) || error.message !== 'SUBMIT_UNKNOWN') throw error
    }
    if (replaced()) throw new Error('SESSION_CHANGED')
    if (this.recovery?.taskId) return undefined
    const pending = this.pendingSpeechSubmission
    if (!pending) throw new Error('SUBMIT_UNKNOWN')
    const quote = await this.quoteSpeechSubmission(pending)
    if (replaced()) throw new Error('SESSION_CHANGED')
    return quote
  }

  async #send(submission: PendingSpeechSubmission, replaced: () => boolean) {
    const recovery = this.recovery!
    const taskId = await sendPaid(this.paid, {
      work: speechWork(submission),
      requestId: submission.requestId,
      mark: (started) => {
        recovery.submitStarted = started
        this.remember()
      },
      lookUp: () => this.api(submissionPath(submission.requestId)),
      send: () => this.api('/task/text-dubbing/submissions', 'POST', submission),
    })
    if (replaced()) throw new Error('SESSION_CHANGED')
    recovery.taskId = taskId
    await this.clearPendingSpeech(recovery.owner)
    if (replaced()) throw new Error('SESSION_CHANGED')
    this.note()
    // The speech exists and is paid, so a failure to fetch it is no failure of the submission.
    await this.refresh().catch(() => {})
  }
}

function checkCredits({ canSubmit, credits, availableCredits }: SpeechQuote) {
  const enough = isCredits(credits) && availableCredits >= credits
  if (!canSubmit || !enough) throw new Error('INSUFFICIENT_CREDITS')
}

function checkSpeechPrice(quote: SpeechQuote, confirmedCredits: number) {
  checkCredits(quote)
  if (!isCredits(confirmedCredits) || quote.credits > confirmedCredits) throw new Error('QUOTE_CHANGED')
}
