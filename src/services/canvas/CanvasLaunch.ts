import { deepCopy } from '@/session/jsonValues'
import { messageOf } from '@/session/messageOf'
import { arrivedEarlier, isAnswered, isRefusal, taskIdOf } from '@/session/paidSubmission'
import { workKey } from '@/session/PaidWorks'
import { partialRunsPath, runsPath } from './CanvasDrafts'
import type { CanvasModel } from './CanvasModel'
import type {
  CanvasQuote,
  CanvasRecord,
  LaunchItem,
  PartialMode,
  PartialRunRequest,
  PendingCanvasRun,
  RecordId,
  RunRequest,
} from './canvasRecords'
import { graphSignature } from './graphSignature'
import { partialRunRequest } from './launchRequests'

/** What the held quote is the price of. */
interface QuotedLaunch {
  endpoint: string
  request: RunRequest | PartialRunRequest
  graphJson: string
}

/** Without a token the service starts nothing: it only names the run, if the request has reached it before. */
const NO_TOKEN = ''

/** Failures that an answer of the service has led to. */
const UNFIT_ANSWERS = ['QUOTE_CHANGED', 'CANVAS_DRAFT_CONFLICT', 'SUBMIT_UNKNOWN']

/** A reply came back without a run. None says that there is no run, only that asking once more may be in vain. */
const isAnswer = (error: unknown) => isAnswered(error) || UNFIT_ANSWERS.includes(messageOf(error))

/** What stands for a run among the paid works, which hold small numbers only. */
const noteOf = (runId: RecordId | undefined) => (runId ? taskIdOf(Number(runId)) || 1 : 0)

const isPrice = ({ estimatedCredits, quoteToken }: CanvasQuote) =>
  Number.isSafeInteger(estimatedCredits) && estimatedCredits >= 0 && Boolean(quoteToken)

/**
 * The paid way of a run: quoted, confirmed, stored on the device, and only then sent. The service runs an idempotency
 * key once, so a request whose reply was lost can be sent again.
 */
export class CanvasLaunch {
  #quoted: QuotedLaunch | undefined

  constructor(private readonly model: CanvasModel) {}

  async prepareRun(items?: LaunchItem[]) {
    const { model } = this
    if (await model.ensureSaved())
      await this.#quote(runsPath(model.id), { items: items ?? model.launchItems() })
  }

  async preparePartial(startNodeKey: string, mode: PartialMode) {
    const { model } = this
    if (!(await model.ensureSaved())) return
    const { run, currentItem } = model
    const base = run && currentItem && { runId: run.id, item: currentItem }
    const request = partialRunRequest(model, model.catalogByKey, { startNodeKey, mode }, base)
    await this.#quote(partialRunsPath(model.id), request)
  }

  invalidateQuote() {
    this.model.quote = undefined
    this.#quoted = undefined
  }

  async confirm() {
    const { model } = this
    const { quote, canvas, drafts, id } = model
    const quoted = this.#quoted
    if (model.busy || model.pending || !quote || !quoted || !canvas) return undefined
    if (JSON.stringify(model.graph) !== quoted.graphJson) throw new Error('QUOTE_CHANGED')
    if (!quote.sufficient) throw new Error('INSUFFICIENT_CREDITS')
    if (quote.unestimatedNodes > 0) throw new Error('canvas.run.unestimated')

    // A launch that was dropped may still be on its way; asked for again, it goes under the same key.
    const { paid } = model.library
    const work = workKey('canvas', quoted.endpoint, quoted.request, graphSignature(model.graph))
    const idempotencyKey = paid.requestId(work)
    const record: PendingCanvasRun = {
      canvasId: id,
      version: canvas.version,
      graphJson: quoted.graphJson,
      endpoint: quoted.endpoint,
      request: { ...quoted.request, idempotencyKey },
      authorizedCredits: quote.estimatedCredits,
    }
    return model.whileBusy(async (current) => {
      if (await arrivedEarlier(paid, idempotencyKey, () => this.#findRun(record))) {
        await model.refreshRuns()
        throw new Error('ARRIVED_EARLIER')
      }
      if (!current()) return undefined
      // Another tab may have left a launch unconfirmed, also just now; that one comes first.
      model.pending = drafts.pending(id)
      model.pendingVerdict = 'unknown'
      if (model.pending) return undefined
      paid.sending(work, idempotencyKey)
      drafts.storePending(record)
      model.pending = record
      return this.#send(record, quote.quoteToken, current)
    })
  }

  recover() {
    return this.#withPending(async (record, current) => {
      try {
        return await this.#send(record, NO_TOKEN, current)
      } catch (error) {
        if (current()) this.model.pendingVerdict = isAnswer(error) ? 'unnamed' : 'unknown'
        throw error
      }
    })
  }

  /** Sends the pending request at a new quote, within the credits that were confirmed for it. */
  requote() {
    const { model } = this
    return this.#withPending(async (record, current) => {
      try {
        const token = await this.#newToken(record)
        return current() ? await this.#send(record, token, current) : undefined
      } catch (error) {
        if (current())
          model.pendingVerdict =
            isAnswer(error) && model.pendingVerdict !== 'unknown' ? 'hopeless' : 'unknown'
        throw error
      }
    })
  }

  /** Frees a canvas whose request can't be settled. Its run may exist, so the history is brought up to date. */
  async drop() {
    const { model } = this
    if (!model.pending || model.busy || model.pendingVerdict !== 'hopeless') return
    model.drafts.removePending(model.pending)
    model.pending = undefined
    await model.refreshRuns()
  }

  #quote(endpoint: string, request: QuotedLaunch['request']) {
    const { model } = this
    const graphJson = JSON.stringify(model.graph)
    this.invalidateQuote()
    return model.whileBusy(async (current) => {
      const quote = await model.library.api<CanvasQuote>(`${endpoint}/quote`, 'POST', request)
      if (!current()) return
      if (JSON.stringify(model.graph) !== graphJson || !isPrice(quote)) throw new Error('QUOTE_CHANGED')
      this.#quoted = { endpoint, request: deepCopy(request), graphJson }
      model.quote = quote
    })
  }

  async #withPending(
    work: (record: PendingCanvasRun, current: () => boolean) => Promise<string | undefined>,
  ) {
    const { pending, busy } = this.model
    return pending && !busy ? this.model.whileBusy((current) => work(pending, current)) : undefined
  }

  async #newToken({ canvasId, version, endpoint, request, authorizedCredits }: PendingCanvasRun) {
    const { library } = this.model
    const stored = await library.api<CanvasRecord>(`/canvas/${canvasId}`)
    if (stored.version !== version) throw new Error('CANVAS_DRAFT_CONFLICT')
    const quote = await library.api<CanvasQuote>(`${endpoint}/quote`, 'POST', request)
    const fits = isPrice(quote) && quote.sufficient && quote.estimatedCredits <= authorizedCredits
    if (!fits || quote.unestimatedNodes > 0) throw new Error('QUOTE_CHANGED')
    return quote.quoteToken
  }

  /** The run of a request that may have been sent; 0 when the service names none. */
  async #findRun(record: PendingCanvasRun) {
    try {
      return noteOf((await this.#post(record, NO_TOKEN))?.runId)
    } catch (error) {
      if (isRefusal(error)) return 0
      throw error
    }
  }

  #post({ endpoint, request }: PendingCanvasRun, quoteToken: string) {
    return this.model.library.api<{ runId?: RecordId } | null>(endpoint, 'POST', { ...request, quoteToken })
  }

  async #send(record: PendingCanvasRun, quoteToken: string, current: () => boolean) {
    const { model } = this
    const reply = await this.#post(record, quoteToken)
    if (!current()) return undefined
    if (!reply?.runId) throw new Error('SUBMIT_UNKNOWN')
    model.library.paid.accepted(record.request.idempotencyKey, noteOf(reply.runId))
    model.drafts.removePending(record)
    model.pending = undefined
    await model.showLaunched(reply.runId, record)
    if (!current()) return undefined
    this.invalidateQuote()
    return String(reply.runId)
  }
}
