import type { AccountLibrary } from '@/session/AccountLibrary'
import { assertPaymentPayload } from './assertPaymentPayload'

export interface OrderQuote {
  payAmountFen: number
  /** What buying does; "UNAVAILABLE" when the item can't be bought. */
  purchaseAction: string
  /** Amounts as the service writes them. */
  couponDeduction?: string | null
  totalDiscounts?: string | null
  /** When the bought plan will end. */
  specExpireAt?: string | null
}

/** What the user has agreed to buy, and how. */
export interface OrderTerms {
  os: string | null
  payChannel: string
  specCode: string
  couponId?: number
  expectedPurchaseAction: string
  expectedPayAmountFen: number
}

export interface CreatedOrder extends Pick<OrderQuote, 'payAmountFen' | 'purchaseAction'> {
  orderNo?: string
  /** The parameters for the payment app. */
  payQRCodeInfo?: unknown
}

/** The payment channels that the service allows on a system. */
export async function offeredChannels(library: AccountLibrary, os = 'unknown'): Promise<string[]> {
  const offer = await library.api<{ channels?: unknown } | null>(
    `/order/app/capabilities?os=${encodeURIComponent(os)}`,
  )
  return Array.isArray(offer?.channels) ? offer.channels : []
}

/** The coupon id is 0 for none. */
export async function quoteItem(library: AccountLibrary, specCode: string, couponId: number) {
  const item = { specCode, couponId: couponId || undefined }
  const quote = await library.api<OrderQuote | null>('/order/quote', 'POST', item)
  if (!quote?.purchaseAction || !Number.isSafeInteger(quote.payAmountFen) || quote.payAmountFen < 0) {
    throw new Error('INVALID_QUOTE')
  }
  return quote
}

export function createOrder(library: AccountLibrary, requestId: string, terms: OrderTerms) {
  return library.api<CreatedOrder | null>('/order/app/create', 'POST', { ...terms, requestId })
}

/** The parameters to pay an order with. Fails when it differs from what the user has agreed to. */
export function checkedPayload(order: CreatedOrder | null, terms: OrderTerms) {
  if (!order) throw new Error('INVALID_ORDER')
  const { payAmountFen, payQRCodeInfo, purchaseAction } = order
  const kept = payAmountFen === terms.expectedPayAmountFen && purchaseAction === terms.expectedPurchaseAction
  if (!kept) throw new Error('QUOTE_CHANGED')
  assertPaymentPayload(terms.payChannel, payQRCodeInfo)
  return payQRCodeInfo
}

/** The number of the order that a request has made, if it has made one. */
export function orderOfRequest(library: AccountLibrary, requestId: string) {
  return library.api<string | null>(`/order/app/submissions/${requestId}`)
}

export async function orderStatus(library: AccountLibrary, orderNo: string) {
  const states = await library.api<Record<string, string> | null>('/order/query/status', 'POST', {
    orderNos: [orderNo],
  })
  return states?.[orderNo] ?? 'UNKNOWN'
}

/** Closes an order unless it is paid, and gives its status. */
export function retireOrder(library: AccountLibrary, orderNo: string) {
  return library.api<string>('/order/retire-payment-attempt', 'POST', { orderNo })
}
