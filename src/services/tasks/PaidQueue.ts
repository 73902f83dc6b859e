import type { PlatformAdapter } from '@/platform/types'
import { uuid4 } from '@/platform/uuid4'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { inOneTab } from '@/session/inOneTab'
import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import { arrivedEarlier, findPaid, sendPaid, submissionPath } from '@/session/paidSubmission'

/** What is asked for in one task of a submission. */
export interface PaidOrder {
  /** What the user agreed to pay for it. */
  credits: number
}

/** An order on its way to the service. */
export type PaidItem<Order extends PaidOrder> = Order & {
  /** The service starts at most one task for it. */
  requestId: string
  /** The request may have reached the service. */
  started: boolean
  /** 0 until the service has named the task. */
  taskId: number
  /** The id is that of an earlier request, which may still bring its own task into being. */
  lent?: boolean
}

export interface PaidRecord<Order extends PaidOrder> {
  owner: number
  items: PaidItem<Order>[]
}

/**
 * Several tasks that are submitted one by one, each paid exactly once: the whole submission is stored before its first
 * request, and an item that may have been sent is looked up before it is ever sent again.
 */
export abstract class PaidQueue<Order extends PaidOrder> extends Model {
  /** The submission under way; while it exists no other one starts. */
  pending: PaidRecord<Order> | undefined = undefined
  busy = false
  /** Why the last run stopped. */
  error = ''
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
  /** Whether a record of the signed-in user, read from the device, can be taken up. */
  protected abstract isUsable(record: PaidRecord<Order>): boolean
  protected abstract send(item: PaidItem<Order>): Promise<unknown>
  /** The `workKey` of an order: the same whichever submission asks for it. */
  protected abstract work(order: Order): string
  /** Fails when an item may not be sent now. */
  protected async check(_item: PaidItem<Order>): Promise<void> {}

  /** The record stays on the device for the user's next sign-in. */
  clear() {
    this.#latest.drop()
    this.pending = undefined
    this.busy = false
    this.error = ''
  }

  /** Takes up the unfinished submission that the device holds, or none. */
  restore() {
    if (!this.platform.loadDraft) return
    const owner = this.owner()
    const record = this.platform.loadDraft(owner, this.draftKey) as PaidRecord<Order> | undefined
    const own = record?.owner === owner && Array.isArray(record.items) && this.isUsable(record)
    this.pending = own ? record : undefined
  }

  remember() {
    const { pending } = this
    if (pending) this.platform.storeDraft?.(pending.owner, this.draftKey, pending)
  }

  /** Sends what is left of the submission. */
  async sendPending() {
    if (this.busy || !this.pending) return
    await this.#exclusively(async (current) => {
      await this.#refuseArrived(this.pending?.items ?? [])
      await this.#sendAll(current)
    })
  }

  /**
   * Ends the submission without sending any more, and gives the items that have their task. An item whose
   * outcome can't be learned now stays pending.
   */
  async giveUp() {
    if (this.busy || !this.pending) return []
    const { items } = this.pending
    await this.#exclusively(async (current) => {
      const { pending } = this
      if (!pending) return
      let failure: unknown
      for (const item of pending.items.filter(({ started, taskId }) => started && !taskId)) {
        try {
          item.taskId = await this.#find(item)
          item.started = item.taskId > 0
        } catch (error) {
          failure ??= error
        }
        if (!current()) return
      }
      pending.items = pending.items.filter(({ started }) => started)
      if (!failure) return this.#finish()
      this.remember()
      throw failure
    })
    return this.withTask(items)
  }

  /** The items that the service has taken; the device knows also what another tab has finished meanwhile. */
  protected withTask(items: PaidItem<Order>[]) {
    return items.filter(({ taskId, requestId }) => taskId || this.library.paid.taskOf(requestId))
  }

  /** Items go one by one, so at most one earlier request for a work is still open: the first of equal orders takes its id. */
  protected itemsFor(orders: Order[]): PaidItem<Order>[] {
    const { paid } = this.library
    const works = orders.map((order) => this.work(order))
    return works.map((work, index) => {
      const requestId = works.indexOf(work) === index ? paid.requestId(work) : uuid4()
      return { ...orders[index]!, requestId, started: false, taskId: 0, lent: paid.wasSent(requestId) }
    })
  }

  /** A test that is true until the session ends. */
  protected follow() {
    return this.#latest.follow()
  }

  /** Stores a new submission and sends it. */
  protected async start(items: PaidItem<Order>[]) {
    await this.#exclusively(async (current) => {
      if (this.pending) throw new Error('SUBMIT_UNKNOWN')
      await this.#refuseArrived(items)
      if (!current()) return
      this.pending = { owner: this.owner(), items }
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
      if (current()) this.busy = false
    }
  }

  /** Fails when earlier requests for some of the items have arrived after all. Sent again, these items are new work. */
  async #refuseArrived(items: PaidItem<Order>[]) {
    const { paid } = this.library
    let arrived = false
    // What was sent since may have been answered by a task of its own.
    for (const item of items.filter(({ lent, started }) => lent && !started)) {
      if (!(await arrivedEarlier(paid, item.requestId, () => this.#lookUp(item)))) continue
      Object.assign(item, { requestId: uuid4(), lent: false })
      arrived = true
    }
    if (!arrived) return
    this.remember()
    throw new Error('ARRIVED_EARLIER')
  }

  async #sendAll(current: () => boolean) {
    if (!current() || !this.pending) return
    for (const item of this.pending.items) {
      if (item.taskId) continue
      let taskId = item.started ? await this.#find(item) : 0
      if (!current()) return
      if (!taskId) {
        await this.check(item)
        if (!current()) return
        taskId = await sendPaid(this.library.paid, {
          work: this.work(item),
          requestId: item.requestId,
          mark: (started) => {
            if (current()) this.#mark(item, started)
          },
          lookUp: () => this.#lookUp(item),
          send: () => this.send(item),
        })
        if (!current()) return
      }
      item.taskId = taskId
      this.remember()
    }
    this.#finish()
  }

  #mark(item: PaidItem<Order>, started: boolean) {
    item.started = started
    this.remember()
  }

  #lookUp({ requestId }: PaidItem<Order>) {
    return this.library.api(submissionPath(requestId))
  }

  #find(item: PaidItem<Order>) {
    return findPaid(this.library.paid, item.requestId, () => this.#lookUp(item))
  }

  #finish() {
    this.platform.removeDraft?.(this.pending!.owner, this.draftKey)
    this.pending = undefined
    // The tasks exist whatever becomes of this, so its failure is no failure of the submission.
    void Promise.allSettled([this.library.works.search(), this.library.account()])
  }
}
