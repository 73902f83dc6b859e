/** The order in progress, as it is kept on the device. */
export interface PendingPurchase {
  owner: number
  /** The service makes one order for it at most. */
  requestId: string
  /** Empty until it is known. */
  orderNo: string
  /** "CREATING", "UNKNOWN" or a status of the service. */
  status: string
  /** What the account held before, as JSON text; absent where the order doesn't change it at once. */
  earlierRights?: string
}

const SETTLED_PURCHASE_STATES = ['PAY_SUCCESS', 'CLOSED', 'CLEAN', 'REFUNDED', 'REVOKED']

export const isSettled = ({ status }: PendingPurchase) => SETTLED_PURCHASE_STATES.includes(status)

/** The service knows how the payment ended; a refund may still be under way. */
export const isDecided = (record: PendingPurchase) => isSettled(record) || record.status === 'REFUNDING'

/** A look-up has found no order for the request. Nothing is paid before an order is known, so it may be given up. */
export const mayGiveUp = ({ orderNo, status }: PendingPurchase) => !orderNo && status === 'UNKNOWN'

/** Whether a record that was read is an order of this user. */
export const isPurchaseOf = ({ requestId, orderNo, ...record }: Partial<PendingPurchase>, owner: number) =>
  /^[\da-f-]{36}$/.test(String(requestId)) && typeof orderNo === 'string' && record.owner === owner
