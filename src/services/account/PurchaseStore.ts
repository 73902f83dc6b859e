import type { PlatformAdapter } from '@/platform/types'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import { orderKey, type PaidOrder } from '@/session/SentOrders'
import { assertPaymentPayload } from './assertPaymentPayload'
import {
  checkedTerms,
  createOrder,
  offeredChannels,
  orderOfRequest,
  orderStatus,
  quoteItem,
  retireOrder,
  type CreatedOrder,
  type OrderQuote,
  type OrderTerms,
} from './orderRequests'
import { payInApp } from './payInApp'
import { isSettled, mayGiveUp, storedPurchase, type PendingPurchase } from './pendingPurchase'

/**
 * Buys one plan or pack. The order in progress stands on the device before it is asked for, and blocks every other
 * purchase until the service has settled it. Only the service's status says whether it was paid.
 */
export class PurchaseStore extends Model {
  quote: OrderQuote | undefined = undefined
  specCode = ''
  /** 0 for none. */
  couponId = 0
  /** The quoted item can be paid here. */
  available = false
  busy = false
  pending: PendingPurchase | undefined = undefined
  /** The account was read again after the pending order was paid, so its balance holds the purchase. */
  credited = false
  /** Why the last payment did not go through. */
  error = ''
  channels: string[] = []
  channel = ''
  readonly #latest = new Latest()
  /** The end of the line in which the reads and closings of the pending order wait for each other. */
  #queue: Promise<unknown> = Promise.resolve()
  #reading: Promise<void> | undefined

  constructor(
    private readonly platform: PlatformAdapter,
    private readonly library: AccountLibrary,
    private readonly owner: () => number,
  ) {
    super()
  }

  /** The record stays on the device, for the same user's next sign-in. */
  clear() {
    this.#latest.drop()
    this.#forgetQuote()
    this.#follow(undefined)
    this.busy = false
  }

  /** Takes up the order that an earlier run or another tab has left on the device. */
  restore() {
    const stored = !this.pending && this.#stored.load()
    if (!stored) return
    this.#forgetQuote()
    this.#follow(stored)
  }

  async prepare(specCode: string, couponId: number) {
    this.restore()
    if (this.busy || this.pending) throw new Error('PURCHASE_PENDING')
    const { library, platform } = this
    const current = this.#latest.begin()
    this.#forgetQuote()
    await this.#exclusively(async () => {
      const offered = await offeredChannels(library, platform.nativeOS?.())
      const quote = await quoteItem(library, specCode, couponId)
      if (!current()) throw new Error('SESSION_CHANGED')
      this.specCode = specCode
      this.couponId = couponId
      this.quote = quote
      this.channels = platform.nativePaymentChannels?.(offered) ?? []
      this.channel = this.channels[0] ?? ''
      this.available = Boolean(this.channel && platform.payNative) && quote.purchaseAction !== 'UNAVAILABLE'
    })
  }

  selectChannel(channel: string) {
    if (this.channels.includes(channel)) this.channel = channel
  }

  async pay() {
    const { quote } = this
    const owner = this.owner()
    if (this.busy || this.pending || !quote || !this.available || owner <= 0) {
      throw new Error('PURCHASE_UNAVAILABLE')
    }
    const terms = this.#termsOf(quote)
    const current = this.#latest.follow()
    this.error = ''
    await this.#exclusively(async () => {
      // An abandoned request for the same thing lends its id: should it still arrive, the two are one order.
      const key = orderKey('purchase', terms)
      const requestId = await this.library.paid.begin({ key })
      this.restore()
      if (this.pending) throw new Error('PURCHASE_PENDING')
      if (!current()) throw new Error('SESSION_CHANGED')
      const started = { owner, requestId, orderNo: '', status: 'CREATING' }
      this.#stored.store(started)
      this.#follow(started)
      await this.#payNew(this.pending!, key, terms)
    })
  }

  /** Reads the status of the pending order; callers at the same time share one read. */
  async refresh() {
    if (this.#reading) return await this.#reading
    const reading = this.#inTurn((record, current) => this.#readPending(record, current))
    this.#reading = reading
    try {
      await reading
    } finally {
      if (this.#reading === reading) this.#reading = undefined
    }
  }

  /** Closes the payment attempt. An order that turns out to be paid stays, for the user to see. */
  async cancel() {
    if (this.busy || !this.pending?.orderNo) throw new Error('PURCHASE_PENDING')
    await this.#exclusively(() =>
      this.#inTurn(async (record, current) => {
        const status = await retireOrder(this.library, record.orderNo)
        if (!current()) return
        await this.#takeStatus(record, status)
        if (status !== 'PAY_SUCCESS') this.dismiss()
      }),
    )
  }

  /** Drops a request that made no order. It may have arrived late, so the service is asked once more. */
  async abandon() {
    if (this.busy || !this.pending || !mayGiveUp(this.pending)) throw new Error('PURCHASE_PENDING')
    await this.#exclusively(() =>
      this.#inTurn(async (record, current) => {
        await this.#readPending(record, current).catch(() => undefined)
        if (current() && mayGiveUp(record)) this.#drop(record)
      }),
    )
  }

  dismiss() {
    if (!this.pending || !isSettled(this.pending)) throw new Error('PURCHASE_PENDING')
    this.#drop(this.pending)
  }

  get #stored() {
    return storedPurchase(this.platform, this.owner())
  }

  #termsOf(quote: OrderQuote): OrderTerms {
    return {
      os: this.platform.nativeOS?.() ?? null,
      payChannel: this.channel,
      specCode: this.specCode,
      couponId: this.couponId || undefined,
      expectedPurchaseAction: quote.purchaseAction,
      expectedPayAmountFen: quote.payAmountFen,
    }
  }

  async #payNew(record: PendingPurchase, key: string, terms: OrderTerms) {
    const current = this.#whilePending()
    try {
      const payload = await this.#createOrder(record, key, terms, current)
      const failure = await payInApp(this.platform, terms.payChannel, payload)
      if (!current()) throw new Error('SESSION_CHANGED')
      this.error = failure
      await this.refresh()
    } catch (error) {
      if (current()) {
        this.error = messageOf(error)
        // An order may exist despite the failure; it is found by its request id.
        await this.refresh().catch(() => undefined)
      }
      throw error
    }
  }

  /** Has the order made and gives the parameters to pay it with. */
  async #createOrder(record: PendingPurchase, key: string, terms: OrderTerms, current: () => boolean) {
    let order: CreatedOrder | null = null
    const send = async (requestId: string) => {
      order = await createOrder(this.library, requestId, terms)
      return order?.orderNo || 0
    }
    const purchase: PaidOrder<string> = { key, send, find: this.#findOrder }
    const orderNo = await this.library.paid.send(record.requestId, purchase, () => {
      if (current()) this.#drop(record)
    })
    if (!current()) throw new Error('SESSION_CHANGED')
    // The number is kept before anything can fail, so that the order can be closed.
    Object.assign(record, { orderNo, status: 'WAITING_PAY' })
    this.#stored.store(record)
    if (!order) throw new Error('INVALID_ORDER')
    const { payQRCodeInfo } = checkedTerms(order, terms)
    assertPaymentPayload(terms.payChannel, payQRCodeInfo)
    await this.library.api('/order/pay-initiated', 'POST', { orderNo }).catch(() => undefined)
    if (!current()) throw new Error('SESSION_CHANGED')
    return payQRCodeInfo
  }

  readonly #findOrder = async (requestId: string) => (await orderOfRequest(this.library, requestId)) || 0

  async #readPending(record: PendingPurchase, current: () => boolean) {
    let failure: unknown
    const found =
      record.orderNo ||
      (await this.library.paid.ask(record.requestId, this.#findOrder).catch((error) => {
        failure = error
      }))
    if (!current()) return
    // The reply to the order itself may have brought the number meanwhile.
    const orderNo = found || record.orderNo
    if (!orderNo) {
      await this.#takeStatus(record, 'UNKNOWN')
      if (failure) throw failure
      return
    }
    record.orderNo = orderNo
    const status = await orderStatus(this.library, orderNo)
    if (current()) await this.#takeStatus(record, status)
  }

  async #takeStatus(record: PendingPurchase, status: string) {
    record.status = status
    this.#stored.update(record)
    if (status !== 'PAY_SUCCESS') return
    const current = this.#whilePending()
    await this.library.account()
    if (current()) this.credited = true
  }

  /** Runs after what is already in line, unless the order is gone by then. */
  #inTurn(operation: (record: PendingPurchase, current: () => boolean) => Promise<void>) {
    const { pending } = this
    const current = this.#whilePending()
    const turn = this.#queue.then(() => (pending && current() ? operation(pending, current) : undefined))
    this.#queue = turn.catch(() => undefined)
    return turn
  }

  /** A test that is true while the pending order of now still is, and its owner is signed in. */
  #whilePending() {
    const { requestId, owner } = this.pending ?? {}
    const sameRun = this.#latest.follow()
    return () => sameRun() && this.pending?.requestId === requestId && this.owner() === owner
  }

  async #exclusively(work: () => Promise<void>) {
    const current = this.#latest.follow()
    this.busy = true
    try {
      await work()
    } finally {
      if (current()) this.busy = false
    }
  }

  #follow(record: PendingPurchase | undefined) {
    this.pending = record
    this.credited = false
    this.#queue = Promise.resolve()
    this.#reading = undefined
  }

  #drop(record: PendingPurchase) {
    this.#stored.remove(record)
    this.#follow(undefined)
    this.quote = undefined
    this.available = false
  }

  #forgetQuote() {
    this.quote = undefined
    this.available = false
    this.error = ''
    this.channels = []
    this.channel = ''
  }
}
