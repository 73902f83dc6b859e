import type { PlatformAdapter } from '@/platform/types'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import { OpenOrder } from '@/session/OpenOrder'
import { noteWrite } from '@/session/readList'
import { orderKey } from '@/session/SentOrders'
import { whileBusy } from '@/session/writeAlone'
import {
  checkedPayload,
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
import { isPurchaseOf, isSettled, mayGiveUp, type PendingPurchase } from './pendingPurchase'

/**
 * Buys one plan or pack. The order in progress blocks every other purchase until the service has settled it. Only the
 * service's status says whether it was paid.
 */
export class PurchaseStore extends Model {
  quote: OrderQuote | undefined = undefined
  specCode = ''
  /** 0 for none. */
  couponId = 0
  busy = false
  /** The account was read again after the pending order was paid. */
  accountRead = false
  /** Why the last payment did not go through. */
  error = ''
  channels: string[] = []
  channel = ''
  readonly order: OpenOrder<PendingPurchase, string>
  #terms: OrderTerms | undefined
  /** The new order with its parameters to pay; none when only its number was found. */
  #created: CreatedOrder | null = null
  #reading: Promise<void> | undefined
  readonly #latest = new Latest()

  constructor(
    private readonly platform: PlatformAdapter,
    private readonly library: AccountLibrary,
    private readonly owner: () => number,
  ) {
    super()
    this.order = new OpenOrder<PendingPurchase, string>(library, {
      draftKey: () => 'purchase',
      isWhole: isPurchaseOf,
      idOf: ({ requestId }) => requestId,
      paid: () => ({
        key: orderKey('purchase', this.#terms),
        send: async (requestId) => {
          this.#created = await createOrder(library, requestId, this.#terms!)
          return this.#created?.orderNo || 0
        },
        find: async (requestId) => (await orderOfRequest(library, requestId)) || 0,
      }),
    })
  }

  get pending() {
    return this.order.pending
  }

  /** The balance holds what the pending order has paid for. The service may tell of a payment before it has credited it. */
  get credited() {
    return this.accountRead && JSON.stringify(this.library.rights) !== this.pending?.earlierRights
  }

  /** The quoted item can be paid here. */
  get available() {
    const offered = this.quote && this.quote.purchaseAction !== 'UNAVAILABLE'
    return Boolean(offered && this.channel && this.platform.payNative)
  }

  /** The record stays on the device, for the same user's next sign-in. */
  clear() {
    this.#latest.drop()
    this.order.clear()
    this.#startOver()
    this.busy = false
  }

  /** Takes up the order that an earlier run or another tab has left on the device. */
  restore() {
    if (this.pending) return
    this.order.restore()
    if (this.pending) this.#startOver()
  }

  async prepare(specCode: string, couponId: number) {
    this.restore()
    if (this.busy || this.pending) throw new Error('PURCHASE_PENDING')
    const { library, platform } = this
    this.#startOver()
    await whileBusy(this, this.#latest.begin(), async (current) => {
      const offered = await offeredChannels(library, platform.nativeOS?.())
      const quote = await quoteItem(library, specCode, couponId)
      if (!current()) throw new Error('SESSION_CHANGED')
      this.specCode = specCode
      this.couponId = couponId
      this.quote = quote
      this.channels = platform.nativePaymentChannels?.(offered) ?? []
      this.channel = this.channels[0] ?? ''
    })
  }

  selectChannel(channel: string) {
    if (this.channels.includes(channel)) this.channel = channel
  }

  async pay() {
    const { quote } = this
    if (this.busy || this.pending || !quote || !this.available || this.owner() <= 0) {
      throw new Error('PURCHASE_UNAVAILABLE')
    }
    // What another tab has ordered comes first, and the quote is not for it.
    this.restore()
    if (this.pending) throw new Error('PURCHASE_PENDING')
    const terms = this.#termsOf(quote)
    this.error = ''
    await whileBusy(this, this.#latest.follow(), async (current) => {
      try {
        const payload = await this.#createOrder(terms)
        if (!current()) throw new Error('SESSION_CHANGED')
        const failure = await payInApp(this.platform, terms.payChannel, payload)
        if (!current()) throw new Error('SESSION_CHANGED')
        this.error = failure
        // A status that is on its way may be older than the payment.
        await this.#reading?.catch(() => undefined)
        await this.refresh()
      } catch (cause) {
        const error = messageOf(cause) === 'SUBMIT_UNKNOWN' ? new Error('PURCHASE_PENDING', { cause }) : cause
        if (!current()) throw error
        // Another tab's order may have come first, and this one may exist despite the failure.
        this.restore()
        this.error = messageOf(error)
        await this.refresh().catch(() => undefined)
        if (!this.pending) this.quote = undefined
        throw error
      }
    })
  }

  /** Reads the status of the pending order; callers at the same time share one read. */
  async refresh() {
    // The request that makes the order is still on its way.
    if (!this.pending || this.order.busy) return this.#reading
    this.#reading ??= this.#read().finally(() => (this.#reading = undefined))
    return this.#reading
  }

  /** The user asks for the status. An answer shows that the line is back; any other word on the payment stands. */
  async check() {
    await this.refresh()
    if (/^(request:fail|HTTP_5)/.test(this.error)) this.error = ''
  }

  /** Closes the payment attempt. An order that turns out to be paid stays, for the user to see. */
  async cancel() {
    const { orderNo } = this.pending ?? {}
    if (this.busy || !orderNo) throw new Error('PURCHASE_PENDING')
    // A status that is on its way is older than the answer to this.
    await whileBusy(this, this.#latest.begin(), async (current) => {
      const status = await retireOrder(this.library, orderNo)
      if (!current()) return
      await this.#takeStatus(status)
      if (status !== 'PAY_SUCCESS') this.dismiss()
    })
  }

  /** Drops a request that made no order. It may have arrived late, so the service is asked once more. */
  async abandon() {
    if (this.busy || !this.pending || !mayGiveUp(this.pending)) throw new Error('PURCHASE_PENDING')
    await whileBusy(this, this.#latest.follow(), async (current) => {
      // A look-up that is on its way may have come too early.
      await this.#reading?.catch(() => undefined)
      await this.refresh().catch(() => undefined)
      if (current() && this.pending && mayGiveUp(this.pending)) this.#drop()
    })
  }

  dismiss() {
    if (!this.pending || !isSettled(this.pending)) throw new Error('PURCHASE_PENDING')
    this.#drop()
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

  /** Has the order made and gives the parameters to pay it with. */
  async #createOrder(terms: OrderTerms) {
    this.#terms = terms
    this.#created = null
    const changesLater = terms.expectedPurchaseAction === 'RENEW_AT_EXPIRY'
    const earlierRights = changesLater ? undefined : JSON.stringify(this.library.rights)
    const purchase = { owner: this.owner(), orderNo: '', status: 'CREATING', earlierRights }
    // An abandoned request for the same thing lends its id: should it still arrive, the two are one order.
    const orderNo = await this.order.submit((requestId) => ({ ...purchase, requestId }), false)
    // The number is kept before anything can fail, so that the order can be closed.
    this.order.update({ orderNo, status: 'WAITING_PAY' })
    const payload = checkedPayload(this.#created, terms)
    await this.library.api('/order/pay-initiated', 'POST', { orderNo }).catch(() => undefined)
    return payload
  }

  async #read() {
    const { library, order } = this
    const [pending, sameTurn] = [order.follow(), this.#latest.follow()]
    const current = () => pending() && sameTurn()
    if (!this.pending?.orderNo) {
      const orderNo = await order.lookUp().finally(() => {
        if (current()) order.update({ status: 'UNKNOWN' })
      })
      if (!orderNo || !current()) return
      order.update({ orderNo })
    }
    const status = await orderStatus(library, this.pending!.orderNo)
    if (current()) await this.#takeStatus(status)
  }

  async #takeStatus(status: string) {
    const isNew = status !== this.pending?.status
    this.order.update({ status })
    if (status !== 'PAY_SUCCESS') return
    // No request of the app has told of the payment, and the account may hold it only later.
    if (isNew) noteWrite(this.library)
    const current = this.order.follow()
    await this.library.account()
    if (current()) this.accountRead = true
  }

  #drop() {
    this.order.drop()
    this.#startOver()
  }

  #startOver() {
    this.quote = undefined
    this.error = ''
    this.channels = []
    this.channel = ''
    this.accountRead = false
    this.#reading = undefined
  }
}
