import { isRefusal } from '@/session/isRefusal'
import { messageOf } from '@/session/messageOf'
import { OpenOrder } from '@/session/OpenOrder'
import { noneIfRefused, orderKey } from '@/session/SentOrders'
import { isPendingRun, partialRunsPath, pendingKey, runsPath } from './CanvasDrafts'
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
import { deletedInput, executedNodes, partialRunRequest } from './launchRequests'
import { checkPrompts } from './params/promptLimits'

/** What the held quote is the price of. */
interface QuotedRun extends Omit<PendingCanvasRun, 'request' | 'authorizedCredits'> {
  request: RunRequest | PartialRunRequest
}

/** Without a token the service starts nothing: it only names the run, if the request has reached it before. */
const NO_TOKEN = ''

const isPrice = ({ estimatedCredits, quoteToken }: CanvasQuote) =>
  Number.isSafeInteger(estimatedCredits) && estimatedCredits >= 0 && Boolean(quoteToken)

/**
 * The paid way of a run: quoted, confirmed, stored on the device, and only then sent. The service runs an idempotency
 * key once, so a request whose reply was lost can be sent again.
 */
export class CanvasLaunch {
  readonly order: OpenOrder<PendingCanvasRun, string>
  #quoted: QuotedRun | undefined
  #token = NO_TOKEN

  constructor(private readonly model: CanvasModel) {
    this.order = new OpenOrder<PendingCanvasRun, string>(model.library, {
      draftKey: () => pendingKey(model.id),
      isWhole: (record) => isPendingRun(record, model.id),
      idOf: ({ request }) => request.idempotencyKey,
      paid: ({ endpoint, graphJson, request: { idempotencyKey: _, ...request } }) => {
        const post = async (idempotencyKey: string, quoteToken: string) => {
          const body = { ...request, idempotencyKey, quoteToken }
          const reply = await model.library.api<{ runId?: RecordId } | null>(endpoint, 'POST', body)
          return String(reply?.runId ?? '') || 0
        }
        return {
          key: orderKey('canvas', endpoint, request, graphSignature(JSON.parse(graphJson))),
          send: (key) => post(key, this.#token),
          find: (key) => post(key, NO_TOKEN).catch(noneIfRefused),
        }
      },
    })
  }

  prepareRun(items?: LaunchItem[]) {
    this.invalidateQuote()
    return this.#quote(runsPath, () => ({ items: items ?? this.model.launchItems() }))
  }

  preparePartial(startNodeKey: string, mode: PartialMode, fromRun?: boolean) {
    this.invalidateQuote()
    return this.#quote(partialRunsPath, () => partialRunRequest(this.model, startNodeKey, mode, fromRun))
  }

  /** Asks again for a price that the balance didn't cover. */
  async renewQuote() {
    const quoted = this.#quoted
    if (!quoted || this.model.quote?.sufficient) return
    await this.#quote(
      () => quoted.endpoint,
      () => quoted.request,
    )
  }

  invalidateQuote() {
    this.model.quote = undefined
    this.#quoted = undefined
  }

  async confirm() {
    const { model, order } = this
    const { quote } = model
    const quoted = this.#quoted
    if (model.busy || !quote || !quoted) return undefined
    if (JSON.stringify(model.graph) !== quoted.graphJson) throw new Error('QUOTE_CHANGED')
    if (!quote.sufficient) throw new Error('INSUFFICIENT_CREDITS')
    if (quote.unestimatedNodes > 0) throw new Error('canvas.run.unestimated')

    // Another tab may have left a launch unconfirmed; that one comes first.
    order.restore()
    if (order.pending) return undefined
    this.#token = quote.quoteToken
    return this.#launch(() =>
      order.submit((idempotencyKey) => ({
        ...quoted,
        request: { ...quoted.request, idempotencyKey },
        authorizedCredits: quote.estimatedCredits,
      })),
    )
  }

  async recover() {
    return this.order.pending && this.#launch(() => this.order.lookUp())
  }

  /** Sends the pending request at a new quote, within the credits that were confirmed for it. */
  async requote() {
    const { order } = this
    return order.pending && this.#launch(() => order.sendAgain((record) => this.#renewToken(record)))
  }

  /** Frees a canvas whose request can't be settled. Its run may exist, so the history is brought up to date. */
  async drop() {
    if (this.model.busy || !this.order.mayGiveUp) return
    this.order.giveUp()
    await this.model.refreshRuns()
  }

  async #quote(pathOf: typeof runsPath, requestOf: () => QuotedRun['request']) {
    const { model } = this
    if (!(await model.ensureSaved())) return
    const quoted: QuotedRun = {
      canvasId: model.id,
      version: model.canvas!.version,
      graphJson: JSON.stringify(model.graph),
      endpoint: pathOf(model.id),
      request: requestOf(),
    }
    await model.whileBusy(async (current) => {
      await checkPrompts(model.library, executedNodes(model, quoted.request))
      const quote = await model.library
        .api<CanvasQuote>(`${quoted.endpoint}/quote`, 'POST', quoted.request)
        .catch(async (error: unknown) => {
          throw (isRefusal(error) && (await deletedInput(model))) || error
        })
      if (!current()) return
      if (!isPrice(quote)) throw new Error('QUOTE_CHANGED')
      this.#quoted = quoted
      model.quote = quote
    })
  }

  /** Shows the run that an order has started, and gives its id. */
  async #launch(start: () => Promise<string | 0>) {
    const { model, order } = this
    if (model.busy) return undefined
    return model.whileBusy(async (current) => {
      try {
        const runId = await start()
        const launched = order.pending
        if (!runId || !launched) throw new Error('SUBMIT_UNKNOWN')
        order.drop()
        await model.showLaunched(runId, launched)
        if (!current()) return undefined
        this.invalidateQuote()
        return runId
      } catch (error) {
        if (!current()) return undefined
        // The service would refuse this price again.
        if (isRefusal(error)) this.invalidateQuote()
        if (messageOf(error) === 'ARRIVED_EARLIER') await model.refreshRuns()
        throw error
      }
    })
  }

  async #renewToken({ canvasId, version, endpoint, request, authorizedCredits }: PendingCanvasRun) {
    const { library } = this.model
    const stored = await library.api<CanvasRecord>(`/canvas/${canvasId}`)
    if (stored.version !== version) throw new Error('CANVAS_DRAFT_CONFLICT')
    const quote = await library.api<CanvasQuote>(`${endpoint}/quote`, 'POST', request)
    const fits = isPrice(quote) && quote.sufficient && quote.estimatedCredits <= authorizedCredits
    if (!fits || quote.unestimatedNodes > 0) throw new Error('QUOTE_CHANGED')
    this.#token = quote.quoteToken
  }
}
