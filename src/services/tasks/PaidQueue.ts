import type { PlatformAdapter } from '@/platform/types'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { inOneTab } from '@/session/inOneTab'
import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import { ArrivedEarlier, findTask, taskOrder } from '@/session/SentOrders'
import { draftPlace, StoredOrder } from '@/session/StoredOrder'

/** What is asked for in one task of a submission. */
export interface QueuedOrder {
  /** What the user agreed to pay for it. */
  credits: number
}

/** An order on its way to the service. */
export type PaidItem<Order extends QueuedOrder> = Order & {
  /** The service starts at most one task for it. */
  requestId: string
  /** The request may have reached the service. */
  started: boolean
  /** 0 until the service has named the task. */
  taskId: number
}

interface PaidRecord<Order extends QueuedOrder> {
  owner: number
  items: PaidItem<Order>[]
}

/** Some of the things asked for have their tasks, and some were not sent. The text of the key tells of the named ones. */
export class PartlyPaid extends Error {
  constructor(
    readonly textKey: string,
    readonly names: string[],
    cause: unknown,
  ) {
    super(messageOf(cause), { cause })
  }
}

/**
 * Several tasks that are submitted one by one, each paid exactly once: the whole submission is stored before its first
 * request, and an item that may have been sent is looked up before it is ever sent again.
 */
export abstract class PaidQueue<Order extends QueuedOrder> extends Model {
  /** The submission under way; while it exists no other one starts. */
  pending: PaidRecord<Order> | undefined = undefined
  busy = false
  /** A submission goes out for the first time, so nothing of it is in doubt. */
  submitting = false
  /** Why the last run stopped. */
  error = ''
  /** All that the last submission asked for. */
  items: PaidItem<Order>[] = []
  readonly #latest = new Latest()

  constructor(
    readonly platform: PlatformAdapter,
    readonly library: AccountLibrary,
    readonly owner: () => number,
  ) {
    super()
  }

  /** The draft that holds the record. */
  abstract readonly draftKey: string
  /** Whether the items of a stored submission can be taken up. */
  protected abstract areUsable(items: PaidItem<Order>[]): boolean
  /** The task to send and where, the `orderKey`, and what the user knows the order by, where the orders differ. */
  protected abstract describe(order: Order): { path: string; task: object; key: string; name?: string }
  /** Fails when an order may not be sent now. */
  protected async check(_order: Order): Promise<void> {}
  /** Shows what a run has started. */
  protected async showStarted(): Promise<void> {}

  /** The outcome of a submission is open. */
  get unconfirmed() {
    return this.pending !== undefined && !this.submitting
  }

  /** What the service has taken of the last submission; the device knows also what another tab has finished meanwhile. */
  get accepted() {
    const { paid } = this.library
    return this.items.filter(({ taskId, requestId }) => taskId || paid.taskOf(requestId))
  }

  /** The record stays on the device for the user's next sign-in. */
  clear() {
    this.#latest.drop()
    this.pending = undefined
    this.busy = this.submitting = false
    this.error = ''
  }

  /** A test that is true until the session ends. */
  follow() {
    return this.#latest.follow()
  }

  /** Takes up the unfinished submission that the device holds, or none. */
  restore() {
    this.pending = this.#stored.load()
    if (this.pending) this.items = this.pending.items
  }

  remember() {
    if (this.pending) this.#stored.update(this.pending)
  }

  /** Sends what is left of the submission. */
  async sendPending() {
    if (this.busy || !this.pending) return
    await this.#exclusively((current) => this.#sendAll(current))
  }

  /** Ends the submission without sending any more. Each item is looked up once; what is not found may still arrive. */
  async giveUp() {
    if (this.busy || !this.pending) return
    await this.#exclusively(async (current) => {
      for (const item of this.pending?.items ?? []) {
        await this.#lookUp(item).catch(() => {})
        if (!current()) return
      }
      this.#finish()
    })
  }

  /** Stores a new submission and sends it, for the total that the user has confirmed. */
  protected async start(orders: Order[], total: number) {
    if (this.busy || this.pending) throw new Error('SUBMIT_UNKNOWN')
    const sum = orders.reduce((all, { credits }) => all + credits, 0)
    if (!orders.every(({ credits }) => credits >= 0) || sum !== total) throw new Error('QUOTE_CHANGED')
    this.submitting = true
    this.items = []
    await this.#exclusively(async (current) => {
      if (this.pending) throw new Error('SUBMIT_UNKNOWN')
      const record = { owner: this.owner(), items: await this.#begin(orders) }
      if (!current()) return
      this.#stored.store(record)
      this.pending = record
      this.items = this.pending.items
      await this.#sendAll(current)
    })
  }

  get #stored() {
    const owner = this.owner()
    const isOpen = (record: Partial<PaidRecord<Order>>) =>
      record.owner === owner && record.items?.length && this.areUsable(record.items)
    const place = draftPlace(this.platform, owner, this.draftKey)
    return new StoredOrder<PaidRecord<Order>>(place, isOpen, ({ items }) => items[0]?.requestId)
  }

  async #exclusively(work: (current: () => boolean) => Promise<void>) {
    const current = this.follow()
    this.busy = true
    this.error = ''
    try {
      const alone = await inOneTab(`wembix-${this.draftKey}:${this.owner()}`, async () => {
        if (!current()) return
        // Another tab may have gone on with the record, or stored one of its own.
        this.restore()
        await work(current)
      })
      if (!alone) throw new Error('BUSY')
    } catch (error) {
      if (current()) this.error = messageOf(error)
      throw error
    } finally {
      const shown = current() && this.showStarted()
      // What is in doubt is told and can be looked up at once: told later, it would seem to be how that ended.
      // Else nothing is asked for anew before the user sees what was started.
      if (!this.pending) await shown
      if (current()) this.busy = this.submitting = false
    }
  }

  /** The orders with their request ids. Fails, once for all, when earlier attempts at some have arrived after all. */
  async #begin(orders: Order[]): Promise<PaidItem<Order>[]> {
    const items = orders.map((order) => ({ ...order, requestId: '', started: false, taskId: 0 }))
    let failure: unknown
    for (const item of items) {
      try {
        const taken = items.map(({ requestId }) => requestId)
        item.requestId = await this.library.paid.begin(this.#paid(item), taken)
      } catch (error) {
        if (error instanceof ArrivedEarlier) item.taskId = Number(error.taskId)
        failure = error
      }
    }
    const arrived = items.filter(({ taskId }) => taskId)
    if (arrived.length) this.items = items
    const names = arrived.flatMap((item) => this.describe(item).name ?? [])
    if (names.length) throw new PartlyPaid('common.arrivedEarlier', names, failure)
    if (failure) throw failure
    return items
  }

  /** What is refused holds up nothing else. */
  async #sendAll(current: () => boolean) {
    const items = this.pending?.items ?? []
    let refusal: unknown
    for (const item of items) {
      await this.#lookUp(item)
      if (!item.taskId && current()) await this.check(item)
      if (!current()) return
      try {
        if (!item.taskId) await this.#send(item)
      } catch (error) {
        if (item.started) throw error
        refusal = error
      }
      if (!current()) return
      this.remember()
    }
    this.#finish()
    const refused = items.filter(({ taskId }) => !taskId)
    const names = refused.flatMap((item) => this.describe(item).name ?? [])
    if (names.length && refused.length < items.length)
      throw new PartlyPaid('common.notSubmitted', names, refusal)
    if (refused.length) throw refusal
  }

  async #send(item: PaidItem<Order>) {
    item.started = true
    this.remember()
    const free = () => (item.started = false)
    item.taskId = await this.library.paid.send(item.requestId, this.#paid(item), free)
  }

  /** Learns what an item has started that may have reached the service. */
  async #lookUp(item: PaidItem<Order>) {
    if (!item.started || item.taskId) return
    item.taskId = await this.library.paid.ask(item.requestId, findTask(this.library))
  }

  #paid(order: Order) {
    const { key, path, task } = this.describe(order)
    return taskOrder(this.library, key, path, { task, authorizedCredits: order.credits })
  }

  #finish() {
    if (!this.pending) return
    this.#stored.remove(this.pending)
    this.pending = undefined
    // The tasks exist whatever becomes of this, so its failure is no failure of the submission.
    void Promise.allSettled([this.library.works.search(), this.library.account()])
  }
}
