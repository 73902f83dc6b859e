import { lateCode } from '@/platform/lateCode'
import type { HttpMethod, RequestBody } from '@/platform/types'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { normalizeDigits } from '@/session/entryRules'
import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import { readLatest } from '@/session/readLatest'
import { writeAlone } from '@/session/writeAlone'
import type { Coupon } from './coupons'
import { inviteSignupLink } from './inviteSignupLink'
import type { InvoiceApplication } from './InvoiceApplication'
import {
  COMPANY_TITLE,
  isCompleteApplication,
  type InvoicableOrder,
  type InvoiceRequest,
  type InvoiceTitle,
  type NewTitle,
  type TitleForm,
} from './invoices'
import { numberedPage, type NumberedPage } from './numberedPage'

export type ExtrasKind = 'coupons' | 'invite' | 'invoice'

const GENERAL_INVOICE = 1
const qrCode = lateCode(() => import('./qrPngDataUrl'))

/** The user's coupons, invitation and invoices. Loads keep their failure in `error`; changes throw theirs. */
export class AccountExtras extends Model {
  coupons: Coupon[] = []
  inviteCode = ''
  /** The picture of the sign-up link as a data address; empty without a code. */
  inviteQr = ''
  titles: InvoiceTitle[] = []
  orders: InvoicableOrder[] = []
  invoices: InvoiceRequest[] = []
  /** What is being filled in. */
  application: InvoiceApplication | undefined = undefined
  loading = false
  /** A change is on its way. */
  busy = false
  error = ''
  /** The last page of invoices loaded. */
  invoicePage = 0
  invoiceHasMore = false
  invoiceLoading = false
  /** The status that the invoices are limited to, as text; empty for all. */
  invoiceStatus = ''
  readonly #latestLoad = new Latest()
  readonly #latestInvoices = new Latest()
  readonly #latestWrite = new Latest()

  constructor(private readonly library: AccountLibrary) {
    super()
  }

  clear() {
    for (const latest of [this.#latestLoad, this.#latestInvoices, this.#latestWrite]) latest.drop()
    this.coupons = []
    this.titles = []
    this.orders = []
    this.invoices = []
    this.application = undefined
    this.invoicePage = 0
    this.inviteCode = this.inviteQr = this.error = this.invoiceStatus = ''
    this.loading = this.busy = this.invoiceHasMore = this.invoiceLoading = false
  }

  async load(kind: ExtrasKind) {
    await readLatest(this, this.#latestLoad, async (current) => {
      if (kind === 'coupons') await this.#loadCoupons(current)
      else if (kind === 'invite') await this.#loadInvitation(current)
      else await this.#loadInvoiceCentre(current)
    })
  }

  async loadInvoices(more = false) {
    if (more && (this.invoiceLoading || !this.invoiceHasMore)) return
    const current = this.#latestInvoices.begin()
    const page = more ? this.invoicePage + 1 : 1
    this.invoiceLoading = true
    this.error = ''
    try {
      const reply = await this.#fetchInvoices(page)
      if (current()) this.#takeInvoices(page, reply)
    } catch (error) {
      if (current()) this.error = messageOf(error)
    } finally {
      if (current()) this.invoiceLoading = false
    }
  }

  async redeem(code: string) {
    const batchCode = code.trim()
    if (!batchCode) throw new Error('COUPON_CODE_REQUIRED')
    await this.#write('/coupon/claim', 'POST', { batchCode })
    // A coupon of credits changes the balance at once.
    await Promise.all([this.load('coupons'), this.library.account()])
  }

  async saveTitle(existing: InvoiceTitle | undefined, form: TitleForm) {
    const lacksTaxNumber = form.titleType === COMPANY_TITLE && !form.taxNumber.trim()
    if (!form.companyName.trim() || lacksTaxNumber) throw new Error('INVOICE_TITLE_REQUIRED')
    const taxNumber = normalizeDigits(form.taxNumber)
    await this.#changeInvoices('/invoice/titles', 'POST', { ...form, taxNumber, id: existing?.id })
  }

  async deleteTitle({ id }: InvoiceTitle) {
    await this.#changeInvoices(`/invoice/titles/${id}`, 'DELETE')
  }

  async defaultTitle({ id }: InvoiceTitle) {
    await this.#changeInvoices(`/invoice/titles/${id}/default`, 'PUT')
  }

  async retryInvoice({ id }: InvoiceRequest) {
    await this.#changeInvoices(`/invoice/${id}/retry`, 'POST')
  }

  /** Gives the number of the application. The title id is 0 for a new title. */
  async applyInvoice(orderIds: string[], titleId: number, email: string, newTitle: NewTitle) {
    if (!isCompleteApplication(orderIds, titleId, email, newTitle)) throw new Error('INVOICE_REQUIRED')
    const { companyName, taxNumber, saveTitle } = newTitle
    const title = titleId
      ? { titleId }
      : {
          titleType: COMPANY_TITLE,
          companyName: companyName.trim(),
          taxNumber: normalizeDigits(taxNumber),
          saveTitle,
        }
    const body = { orderIds, invoiceType: GENERAL_INVOICE, ...title, email }
    return String(await this.#changeInvoices('/invoice/apply', 'POST', body))
  }

  async #loadCoupons(current: () => boolean) {
    const coupons = await this.library.api<Coupon[]>('/coupon/my')
    if (current()) this.coupons = coupons
  }

  async #loadInvitation(current: () => boolean) {
    const [code, { qrPngDataUrl }] = await Promise.all([
      this.library.api<string | null>('/invite/get/invite/code'),
      qrCode(),
    ])
    if (!current()) return
    this.inviteQr = code ? qrPngDataUrl(inviteSignupLink(code)) : ''
    this.inviteCode = code ?? ''
  }

  async #loadInvoiceCentre(current: () => boolean) {
    const invoicesCurrent = this.#latestInvoices.begin()
    // The page that was on its way no longer counts.
    this.invoiceLoading = false
    const [titles, orders, firstPage] = await Promise.all([
      this.library.api<InvoiceTitle[]>('/invoice/titles'),
      this.library.api<InvoicableOrder[]>('/invoice/orders/invoicable'),
      this.#fetchInvoices(1),
    ])
    if (!current()) return
    this.titles = titles
    this.orders = orders
    if (invoicesCurrent()) this.#takeInvoices(1, firstPage)
  }

  #fetchInvoices(page: number) {
    const filter = this.invoiceStatus ? { status: Number(this.invoiceStatus) } : {}
    return numberedPage<InvoiceRequest>(this.library, '/invoice/list', page, filter)
  }

  #takeInvoices(page: number, { rows, hasMore }: NumberedPage<InvoiceRequest>) {
    this.invoices = page > 1 ? [...this.invoices, ...rows] : rows
    this.invoicePage = page
    this.invoiceHasMore = hasMore
  }

  async #changeInvoices(path: string, method: HttpMethod, body?: RequestBody) {
    const result = await this.#write(path, method, body)
    await this.load('invoice')
    return result
  }

  #write(path: string, method: HttpMethod, body: RequestBody) {
    return writeAlone(this, this.#latestWrite, () => this.library.api(path, method, body))
  }
}
