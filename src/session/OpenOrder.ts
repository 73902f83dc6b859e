import type { AccountLibrary } from './AccountLibrary'
import { Latest } from './Latest'
import { Model } from './Model'
import type { PaidOrder } from './SentOrders'
import { draftPlace, StoredOrder } from './StoredOrder'
import { whileBusy } from './writeAlone'

/** What a feature brings: the draft that holds its record, and the order that a record stands for. */
interface OrderKind<Order, Id extends number | string> {
  draftKey: () => string
  /** Whether a record that was read can be taken up by the signed-in user. */
  isWhole: (record: Partial<Order>, owner: number) => boolean
  idOf: (record: Order) => string
  paid: (record: Order) => PaidOrder<Id>
}

/** One paid order of a feature, from the confirmation until it is settled. Its record stands on the device meanwhile. */
export class OpenOrder<Order extends object, Id extends number | string = number> extends Model {
  pending: Order | undefined = undefined
  busy = false
  /** It went out once and nothing has failed, so nothing is in doubt. */
  submitting = false
  /** A look-up has brought nothing that the order has started, so the user may give it up. */
  mayGiveUp = false
  readonly #latest = new Latest()

  constructor(
    private readonly library: AccountLibrary,
    private readonly kind: OrderKind<Order, Id>,
  ) {
    super()
  }

  /** The outcome is open. */
  get unconfirmed() {
    return this.pending !== undefined && !this.submitting
  }

  /** Takes up what an earlier run or another tab has left open. */
  restore() {
    this.pending ??= this.#stored.load()
  }

  /** Sends a new order and gives what it has started. What the service refuses leaves nothing behind. */
  async submit(orderWith: (requestId: string) => Order, lookUpFirst = true) {
    this.restore()
    if (this.busy || this.pending) throw new Error('SUBMIT_UNKNOWN')
    this.submitting = true
    return this.#exclusively(async (current) => {
      const { key, find } = this.kind.paid(orderWith(''))
      const record = orderWith(await this.library.paid.begin({ key, find: lookUpFirst ? find : undefined }))
      if (!current()) throw new Error('SESSION_CHANGED')
      this.#stored.store(record)
      this.pending = record
      return this.#send(record, current)
    })
  }

  /** Asks what the order has started; 0 when the service knows of nothing. */
  async lookUp() {
    return this.#again((record) => this.#find(record))
  }

  /** Looks the order up where the service can tell, and sends it again under its id. */
  async sendAgain(beforeSending?: (record: Order) => Promise<void>) {
    return this.#again(async (record, current) => {
      const known = await this.#find(record)
      if (known) return known
      await beforeSending?.(record)
      if (!current()) throw new Error('SESSION_CHANGED')
      return this.#send(record, current)
    })
  }

  /** Notes on the device what has become of the order. */
  update(change: Partial<Order>) {
    if (this.pending) this.#stored.update(Object.assign(this.pending, change))
  }

  /** It may still arrive; the very same order asked for again is then this one. */
  giveUp() {
    if (!this.pending || !this.mayGiveUp || this.busy) throw new Error('SUBMIT_UNKNOWN')
    this.drop()
  }

  /** Ends the record of an order that is settled. */
  drop() {
    if (this.pending) this.#stored.remove(this.pending)
    this.clear()
  }

  /** The record stays on the device. */
  clear() {
    this.#latest.drop()
    this.pending = undefined
    this.busy = this.submitting = this.mayGiveUp = false
  }

  /** A test that is true until the order is settled or given up. */
  follow() {
    return this.#latest.follow()
  }

  get #stored() {
    const { draftKey, idOf, isWhole } = this.kind
    const { platform, session } = this.library
    const { owner } = session()
    const isOpen = (record: Partial<Order>) => isWhole(record, owner)
    return new StoredOrder<Order>(draftPlace(platform, owner, draftKey()), isOpen, idOf)
  }

  async #find(record: Order) {
    const { find } = this.kind.paid(record)
    return find ? this.library.paid.ask(this.kind.idOf(record), find) : 0
  }

  async #send(record: Order, current: () => boolean) {
    const id = await this.library.paid.send(this.kind.idOf(record), this.kind.paid(record), () => {
      if (current()) this.drop()
    })
    if (!current()) throw new Error('SESSION_CHANGED')
    try {
      // Another tab may have given it up before it was known.
      this.#stored.store(record)
    } catch {
      // The request id still finds it.
    }
    return id
  }

  async #again(work: (record: Order, current: () => boolean) => Promise<Id | 0>) {
    const { pending } = this
    if (this.busy || !pending) throw new Error('SUBMIT_UNKNOWN')
    return this.#exclusively(async (current) => {
      let id: Id | 0 = 0
      try {
        id = await work(pending, current)
        if (!current()) throw new Error('SESSION_CHANGED')
        return id
      } finally {
        if (current()) this.mayGiveUp = !id
      }
    })
  }

  async #exclusively<T>(work: (current: () => boolean) => Promise<T>) {
    const current = this.follow()
    try {
      return await whileBusy(this, current, work)
    } catch (error) {
      if (current()) this.submitting = false
      throw error
    }
  }
}
