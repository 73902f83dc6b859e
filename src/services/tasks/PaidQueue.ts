import type { PlatformAdapter } from '@/platform/types'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { inOneTab } from '@/session/inOneTab'
import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import { taskIdOf, type PaidOrder } from '@/session/SentOrders'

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

export interface PaidRecord<Order extends QueuedOrder> {
  owner: number
  items: PaidItem<Order>[]
}

/** Some of the things asked for were refused by the service; the others have their tasks. */
export class PartlyRefused extends Error {
  override readonly name = 'PartlyRefused'

  constructor(
    readonly names: string[],
    override readonly cause: unknown,
  ) {
    super(messageOf(cause))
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
  readonly #latest = new Latest()
  /** All that the last submission asked for. */
  #items: PaidItem<Order>[] = []

  constructor(
    readonly platform: PlatformAdapter,
    readonly library: AccountLibrary,
    readonly owner: () => number,
  ) {
    super()
  }

  /** The draft that holds the record. */
  abstract readonly draftKey: string
  /** Whether a record of the signed-in user, read from the device, can be taken up. */
  protected abstract isUsable(record: PaidRecord<Order>): boolean
  protected abstract send(item: PaidItem<Order>): Promise<unknown>
  /** The `orderKey` of an order. */
  protected abstract keyOf(order: Order): string
  /** What the user knows an item by, where the items differ. */
  protected nameOf(_order: Order) {
    return ''
  }
  /** Fails when an item may not be sent now. */
  protected async check(_item: PaidItem<Order>): Promise<void> {}

  /** The outcome of a submission is open. */
  get unconfirmed() {
    return this.pending !== undefined && !this.submitting
  }

  /** What the service has taken of the last submission; the device knows also what another tab has finished meanwhile. */
  get accepted() {
    const { paid } = this.library
    return this.#items.filter(({ taskId, requestId }) => taskId || paid.taskOf(requestId))
  }

  /** How much of the last submission has no task. */
  get missing() {
    return this.#items.length - this.accepted.length
  }

  /** The record stays on the device for the user's next sign-in. */
  clear() {
    this.#latest.drop()
    this.pending = undefined
    this.busy = this.submitting = false
    this.error = ''
  }

  /** Takes up the unfinished submission that the device holds, or none. */
  restore() {
    if (!this.platform.loadDraft) return
    const owner = this.owner()
    const record = this.platform.loadDraft(owner, this.draftKey) as PaidRecord<Order> | undefined
    const own = record?.owner === owner && Array.isArray(record.items) && this.isUsable(record)
    this.pending = own ? record : undefined
    if (this.pending) this.#items = this.pending.items
  }

  remember() {
    const { pending } = this
    if (pending) this.platform.storeDraft?.(pending.owner, this.draftKey, pending)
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
        if (item.started && !item.taskId) item.taskId = await this.#find(item).catch(() => 0)
        if (!current()) return
      }
      this.#finish()
    })
  }

  /** A test that is true until the session ends. */
  protected follow() {
    return this.#latest.follow()
  }

  /** Stores a new submission and sends it. */
  protected async start(orders: Order[]) {
    this.submitting = true
    this.#items = []
    await this.#exclusively(async (current) => {
      if (this.pending) throw new Error('SUBMIT_UNKNOWN')
      const items = await this.#begin(orders)
      if (!current()) return
      this.pending = { owner: this.owner(), items }
      this.#items = this.pending.items
      try {
        this.remember()
      } catch (error) {
        this.pending = undefined
        throw error
      }
      await this.#sendAll(current)
    })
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
      if (current()) this.busy = this.submitting = false
    }
  }

  /** The orders with their request ids. Fails, once for all, when earlier attempts at some have arrived after all. */
  async #begin(orders: Order[]) {
    const { paid } = this.library
    const ids: string[] = []
    let arrived: unknown
    for (const order of orders) {
      await paid.begin({ key: this.keyOf(order), find: this.library.findTask }, ids).then(
        (id) => ids.push(id),
        (error) => (arrived = error),
      )
    }
    if (arrived) throw arrived
    return orders.map((order, index) => ({ ...order, requestId: ids[index]!, started: false, taskId: 0 }))
  }

  /** What is refused holds up nothing else. */
  async #sendAll(current: () => boolean) {
    if (!current() || !this.pending) return
    const { items } = this.pending
    const refused: PaidItem<Order>[] = []
    let refusal: unknown
    for (const item of items) {
      if (item.taskId) continue
      if (item.started) item.taskId = await this.#find(item)
      if (!current()) return
      if (!item.taskId) {
        await this.check(item)
        if (!current()) return
        try {
          this.#mark(item, true)
          item.taskId = await this.library.paid.send(item.requestId, this.#paid(item), () => {
            if (current()) this.#mark(item, false)
          })
        } catch (error) {
          if (item.started) throw error
          refusal = error
          refused.push(item)
        }
        if (!current()) return
      }
      this.remember()
    }
    this.#finish()
    const names = refused.map((item) => this.nameOf(item)).filter(Boolean)
    if (names.length && refused.length < items.length) throw new PartlyRefused(names, refusal)
    if (refused.length) throw refusal
  }

  #mark(item: PaidItem<Order>, started: boolean) {
    try {
      item.started = started
      this.remember()
    } catch (error) {
      // Without room on the device nothing is sent, and what was refused is free all the same.
      item.started = false
      if (started) throw error
    }
  }

  #paid(item: PaidItem<Order>): PaidOrder {
    const send = async () => taskIdOf(await this.send(item))
    return { key: this.keyOf(item), send, find: this.library.findTask }
  }

  #find(item: PaidItem<Order>) {
    return this.library.paid.ask(item.requestId, this.library.findTask)
  }

  #finish() {
    if (!this.pending) return
    this.platform.removeDraft?.(this.pending.owner, this.draftKey)
    this.pending = undefined
    // The tasks exist whatever becomes of this, so its failure is no failure of the submission.
    void Promise.allSettled([this.library.works.search(), this.library.account()])
  }
}
