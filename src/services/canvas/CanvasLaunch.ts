import { deepCopy } from '@/session/jsonValues'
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
import { partialRunRequest } from './launchRequests'

/** What the held quote is the price of. */
interface QuotedLaunch {
  endpoint: string
  request: RunRequest | PartialRunRequest
  graphJson: string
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
  #quoted: QuotedLaunch | undefined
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
    const { quote, canvas, id } = model
    const quoted = this.#quoted
    if (model.busy || model.pending || !quote || !quoted || !canvas) return undefined
    if (JSON.stringify(model.graph) !== quoted.graphJson) throw new Error('QUOTE_CHANGED')
    if (!quote.sufficient) throw new Error('INSUFFICIENT_CREDITS')
    if (quote.unestimatedNodes > 0) throw new Error('canvas.run.unestimated')

    const { endpoint, graphJson, request } = quoted
    const launch = { canvasId: id, version: canvas.version, graphJson, endpoint }
    const authorizedCredits = quote.estimatedCredits
    // Another tab may have left a launch unconfirmed; that one comes first.
    this.order.restore()
    if (this.order.pending) return undefined
    this.#token = quote.quoteToken
    return this.#launch(() =>
      this.order.submit((idempotencyKey) => ({
        ...launch,
        request: { ...request, idempotencyKey },
        authorizedCredits,
      })),
    )
  }

  async recover() {
    return this.order.pending && this.#launch(() => this.order.lookUp())
  }

  /** Sends the pending request at a new quote, within the credits that were confirmed for it. */
  async requote() {
    const renewToken = async (record: PendingCanvasRun) => {
      this.#token = await this.#newToken(record)
    }
    return this.order.pending && this.#launch(() => this.order.sendAgain(renewToken))
  }

  /** Frees a canvas whose request can't be settled. Its run may exist, so the history is brought up to date. */
  async drop() {
    if (this.model.busy || !this.order.mayGiveUp) return
    this.order.giveUp()
    await this.model.refreshRuns()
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
        if (messageOf(error) === 'ARRIVED_EARLIER') await model.refreshRuns()
        throw error
      }
    })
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
}
