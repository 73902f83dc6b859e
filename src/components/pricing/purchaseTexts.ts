import { PAYMENT_CHANNELS } from '@/services/account/paymentChannels'
import { mayGiveUp, type PendingPurchase } from '@/services/account/pendingPurchase'

const PURCHASE_ACTION_TEXT_KEYS: Record<string, string> = {
  ACTIVATE_NOW: 'purchaseNew',
  SUBSCRIBE_NOW: 'purchaseNew',
  UPGRADE_NOW: 'purchaseUpgrade',
  RENEW_AT_EXPIRY: 'purchaseRenew',
  ADD_ON: 'purchaseSupplement',
}

const PURCHASE_STATUS_TEXT_KEYS: Record<string, string> = {
  PAY_SUCCESS: 'purchasePaid',
  WAITING_PAY: 'purchaseWaiting',
  CLOSED: 'purchaseClosed',
  CLEAN: 'purchaseClosed',
  REFUNDED: 'purchaseRefunded',
  REFUNDING: 'purchaseRefunding',
}

export const actionTextKey = (action: string) => PURCHASE_ACTION_TEXT_KEYS[action] ?? 'purchaseConfirm'
export const channelTextKey = (channel: string) => PAYMENT_CHANNELS[channel]?.textKey ?? channel

/** Once the account holds what was paid for, nothing is left to check. */
export function statusTextKey(order: PendingPurchase, credited: boolean) {
  if (mayGiveUp(order)) return 'purchaseNoOrder'
  if (credited && order.status === 'PAY_SUCCESS') return 'modal.paySuccess.title'
  return PURCHASE_STATUS_TEXT_KEYS[order.status] ?? 'purchaseUnknown'
}
