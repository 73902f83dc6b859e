import { EMAIL_PATTERN } from '@/session/entryRules'

export const COMPANY_TITLE = 1

export const INVOICE_STATUS = { pending: 0, processing: 1, completed: 2, failed: 4 }

/** The company that an invoice is made out to. */
export interface InvoiceTitle {
  id: number
  titleType: number
  companyName: string
  taxNumber?: string | null
  address?: string | null
  phone?: string | null
  bankName?: string | null
  bankAccount?: string | null
  isDefault: boolean
}

export type TitleField = 'companyName' | 'taxNumber' | 'address' | 'phone' | 'bankName' | 'bankAccount'
export type TitleForm = Record<TitleField, string> & Pick<InvoiceTitle, 'titleType' | 'isDefault'>

/** A title typed during an application. */
export interface NewTitle {
  companyName: string
  taxNumber: string
  /** The service shall keep it. */
  saveTitle: boolean
}

export interface InvoicableOrder {
  orderNo: string
  specName: string
  paySuccessTime: string
  /** Fen. */
  invoicableAmount: number
}

/** An application and, once issued, its invoice. */
export interface InvoiceRequest {
  id: number
  requestNo: string
  companyName: string
  /** Fen. */
  amount: number
  email: string
  /** One of `INVOICE_STATUS`. */
  status: number
  taxNumber?: string | null
  invoiceTypeDesc?: string | null
  invoiceContent?: string | null
  invoiceCode?: string | null
  invoiceNumber?: string | null
  issuedTime?: string | null
  invoicePdfUrl?: string | null
  invoiceUrl?: string | null
  errorMsg?: string | null
  createTime: string
}

export function namesCompany(title: { companyName: string; taxNumber: string } | undefined) {
  return Boolean(title?.companyName.trim() && title.taxNumber.trim())
}

/** The title id is 0 for a new title. */
export function isCompleteApplication(
  orderIds: string[],
  titleId: number,
  email: string,
  newTitle?: NewTitle,
) {
  return orderIds.length > 0 && (titleId !== 0 || namesCompany(newTitle)) && EMAIL_PATTERN.test(email)
}

/** The address of an issued invoice; empty while there is none. */
export function invoiceDocument({ status, invoicePdfUrl, invoiceUrl }: InvoiceRequest) {
  return (status === INVOICE_STATUS.completed && (invoicePdfUrl || invoiceUrl)) || ''
}
