import type { PlatformAdapter } from '@/platform/types'

/** The order in progress, as it is kept on the device. */
export interface PendingPurchase {
  owner: number
  /** The service makes one order for it at most. */
  requestId: string
  /** Empty until it is known. */
  orderNo: string
  /** "CREATING", "UNKNOWN" or a status of the service. */
  status: string
}

const SETTLED_PURCHASE_STATES = ['PAY_SUCCESS', 'CLOSED', 'CLEAN', 'REFUNDED', 'REVOKED']
const DRAFT_KEY = 'purchase'

export const isSettled = ({ status }: PendingPurchase) => SETTLED_PURCHASE_STATES.includes(status)

/** The service knows how the payment ended; a refund may still be under way. */
export const isDecided = (record: PendingPurchase) => isSettled(record) || record.status === 'REFUNDING'

/** The service has said that it holds no order for the request, so nothing can have been paid. */
export const isUnclaimed = ({ orderNo, status }: PendingPurchase) => !orderNo && status === 'UNKNOWN'

export function loadPurchase(platform: PlatformAdapter, owner: number) {
  const record = Object(platform.loadDraft?.(owner, DRAFT_KEY)) as PendingPurchase
  const { requestId, orderNo } = record
  const sound =
    typeof requestId === 'string' && /^[\da-f-]{36}$/.test(requestId) && typeof orderNo === 'string'
  return sound && record.owner === owner ? record : undefined
}

/** Tabs share one place on the device, and none may take it from another's order. */
export function storePurchase(platform: PlatformAdapter, record: PendingPurchase) {
  if (holdsAnother(platform, record)) throw new Error('PURCHASE_PENDING')
  platform.storeDraft?.(record.owner, DRAFT_KEY, record)
}

export function removePurchase(platform: PlatformAdapter, record: PendingPurchase) {
  if (!holdsAnother(platform, record)) platform.removeDraft?.(record.owner, DRAFT_KEY)
}

function holdsAnother(platform: PlatformAdapter, { owner, requestId }: PendingPurchase) {
  const stored = loadPurchase(platform, owner)
  return stored !== undefined && stored.requestId !== requestId
}
