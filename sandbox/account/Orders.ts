/*
 * Prices an item for one user, records the order and brings it to paid or closed. The path is
 * `offer`, then `place` with what the user confirmed, then `pay`, which delivers the item, or
 * `close`. A coupon follows its order: held on placing, spent on payment, released on closing.
 * Both endings need an order that waits for payment, so none is delivered twice or closed after it
 * was paid.
 */
import { randomBytes } from 'node:crypto'
import { serviceDay } from '../clock.ts'
import type { User } from '../records.ts'
import { Refusal, type Reason } from '../refusals.ts'
import type { Sandbox } from '../Sandbox.ts'
import { yuan, type Item } from './catalog.ts'
import { COUPON_UNUSABLE, Coupons, type Coupon } from './Coupons.ts'
import { Subscriptions } from './Subscriptions.ts'

/** What an item costs one user now. */
interface Offer {
  item: Item
  action: string
  /**
   * What is left to pay after the coupon, in fen.
   */
  fen: number
  coupon?: Coupon
  /** When what is bought will end. */
  until: number
}

export interface Order extends Offer {
  id: number
  orderNo: string
  owner: number
  requestId: string
  /** What the payment app is given, and the cashier knows the order by. */
  payload: string
  status: 'WAITING_PAY' | 'PAY_SUCCESS' | 'CLOSED'
  createTime: number
  paidTime?: number
}

const PAYABLE_MS = 30 * 60_000
export const WECHAT_APP_ID = 'wx0123456789abcdef'

const NOT_FOR_SALE: Reason = [1311, '这个套餐现在不能购买', 'This plan can’t be bought right now.']
const PRICE_CHANGED: Reason = [1311, '价格有变动，请重新确认', 'The price changed. Confirm it again.']

export class Orders {
  readonly #all: Order[] = []

  constructor(private readonly sandbox: Sandbox) {}

  /** Newest first. */
  of(user: User) {
    return this.#all.filter(({ owner }) => owner === user.id).toSorted((a, b) => b.createTime - a.createTime)
  }

  paidOf(user: User) {
    return this.of(user).filter(({ status }) => status === 'PAY_SUCCESS')
  }

  /**
   * `place` doesn't look for an earlier order with the same request id; a caller that must not
   * order twice asks here first.
   */
  byRequest(user: User, requestId: string) {
    return this.of(user).find((order) => order.requestId === requestId)
  }

  byPayload(payload: string) {
    return this.#all.find((order) => order.payload === payload)
  }

  offer(user: User, item: Item | undefined, couponId?: number): Offer {
    if (!item) throw new Refusal(NOT_FOR_SALE)
    const subscriptions = this.sandbox.part(Subscriptions)
    const coupon = couponId ? this.sandbox.part(Coupons).discount(user, couponId, item.fen) : undefined
    // BASE_MONTH with SAVE10 costs 3900 - 1000 = 2900. A coupon worth more than the item makes it
    // free, never negative.
    const fen = Math.max(0, item.fen - (coupon?.reward.amountFen ?? 0))
    return {
      item,
      coupon,
      fen,
      action: subscriptions.actionFor(user, item),
      until: subscriptions.endOf(user, item),
    }
  }

  /** Makes the order only if the offer is the one the user has confirmed. */
  place(
    user: User,
    offer: Offer,
    confirmed: Pick<Offer, 'action' | 'fen'>,
    requestId: string,
    channel: string,
  ) {
    if (offer.action === 'UNAVAILABLE') throw new Refusal(NOT_FOR_SALE)
    // The action counts as well as the price: someone who confirmed SUBSCRIBE_NOW and got a plan
    // of that level meanwhile would now be renewing, and has to confirm again.
    if (offer.action !== confirmed.action || offer.fen !== confirmed.fen) throw new Refusal(PRICE_CHANGED)
    // A coupon held by another unpaid order has no used time yet, so `discount` still accepts it;
    // only its order number shows the hold.
    if (offer.coupon?.orderNo) throw new Refusal(COUPON_UNUSABLE)
    const order = this.add(user, offer, Date.now())
    if (offer.coupon) offer.coupon.orderNo = order.orderNo
    // The payload contains the order number, so it can only be made after `add`, whose provisional
    // payload it replaces.
    return Object.assign(order, { requestId, payload: paymentPayload(channel, order) })
  }

  /**
   * Checks nothing and holds no coupon; that is up to `place`. The price is fixed here, but
   * `until` is only what the offer said: delivery works out the end again at payment.
   */
  add(user: User, offer: Offer, createTime: number) {
    const id = this.sandbox.nextId()
    const orderNo = serialNumber('WB', createTime, id)
    const order: Order = {
      ...offer,
      id,
      orderNo,
      owner: user.id,
      requestId: '',
      payload: orderNo,
      status: 'WAITING_PAY',
      createTime,
    }
    this.#all.push(order)
    return order
  }

  /** False when the order can no longer be paid. */
  pay(order: Order) {
    const user = this.sandbox.accounts.users.get(order.owner)
    // A second payment of the same order stops here, before anything is delivered again.
    if (!user || order.status !== 'WAITING_PAY') return false
    order.status = 'PAY_SUCCESS'
    order.paidTime = Date.now()
    if (order.coupon) order.coupon.usedTime = order.paidTime
    this.sandbox.part(Subscriptions).deliver(user, order.item, 'purchase')
    return true
  }

  /** A paid order stays as it is. */
  close(order: Order) {
    if (order.status !== 'WAITING_PAY') return
    order.status = 'CLOSED'
    // Frees the coupon for another order, as long as it hasn't expired.
    if (order.coupon) order.coupon.orderNo = undefined
  }

  closeStale() {
    // Counts from when the order was made. `close` skips orders that are paid or closed already,
    // so this can run as often as needed.
    for (const order of this.#all) if (Date.now() - order.createTime > PAYABLE_MS) this.close(order)
  }
}

/**
 * Prefix, day without dashes, then the id padded to eight digits: 42 becomes 00000042. The id is
 * what keeps two numbers of one day apart.
 */
export const serialNumber = (prefix: string, time: number, id: number) =>
  `${prefix}${serviceDay(time).replaceAll('-', '')}${String(id).padStart(8, '0')}`

function paymentPayload(channel: string, { orderNo, fen }: Order) {
  const sign = randomBytes(16).toString('hex')
  // Alipay gets a query string with the amount in yuan, 2900 fen as 29.00. Any other channel gets
  // the JSON form, which carries no amount.
  if (channel === 'alipay') return `out_trade_no=${orderNo}&total_amount=${yuan(fen)}&sign=${sign}`
  return JSON.stringify({
    appid: WECHAT_APP_ID,
    partnerid: 'sandbox',
    prepayid: orderNo,
    package: 'Sign=WXPay',
    noncestr: randomBytes(8).toString('hex'),
    timestamp: Math.floor(Date.now() / 1000),
    sign,
  })
}
