import { INVOICE_STATUS } from '@/services/account/invoices'

const PENDING = { key: 'invoice.list.statusPending', tone: 'status-pending' }

const LOOKS = new Map([
  [INVOICE_STATUS.processing, { key: 'invoice.list.statusProcessing', tone: 'status-pending' }],
  [INVOICE_STATUS.completed, { key: 'invoice.list.statusCompleted', tone: 'status-success' }],
  [INVOICE_STATUS.failed, { key: 'invoice.list.statusFailed', tone: 'status-error' }],
])

/** The text and the tag of a status; one that is not known counts as pending. */
export const invoiceStatus = (status: number) => LOOKS.get(status) ?? PENDING
