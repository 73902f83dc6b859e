import { lateCode } from '@/platform/lateCode'
import type { HttpMethod, RequestBody } from '@/platform/types'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { normalizeDigits } from '@/session/entryRules'
import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import { OwnChanges } from '@/session/OwnChanges'
import { readLatest } from '@/session/readLatest'
import { readList } from '@/session/readList'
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
  readonly #titleChanges = new OwnChanges<InvoiceTitle>(({ id }) => id)
  readonly #orderChanges = new OwnChanges<InvoicableOrder>(({ orderNo }) => orderNo)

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
      const known = more ? this.invoices : []
      const read = () => this.#fetchInvoices(page)
      await readList(this.library, current, read, (reply) => this.#takeInvoices(page, known, reply))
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
    const values = { ...form, taxNumber: normalizeDigits(form.taxNumber) }
    await this.#write('/invoice/titles', 'POST', { ...values, id: existing?.id })
    if (existing) this.#changeTitle(existing.id, values)
    await this.load('invoice')
  }

  async deleteTitle({ id }: InvoiceTitle) {
    await this.#write(`/invoice/titles/${id}`, 'DELETE')
    this.#titleChanges.remove(id)
    await this.load('invoice')
  }

  async defaultTitle({ id }: InvoiceTitle) {
    await this.#write(`/invoice/titles/${id}/default`, 'PUT')
    this.#changeTitle(id, { isDefault: true })
    await this.load('invoice')
  }

  async retryInvoice({ id }: InvoiceRequest) {
    await this.#write(`/invoice/${id}/retry`, 'POST')
    await this.load('invoice')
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
    const number = await this.#write('/invoice/apply', 'POST', body)
    for (const orderNo of orderIds) this.#orderChanges.remove(orderNo)
    await this.load('invoice')
    return String(number)
  }

  async #loadCoupons(current: () => boolean) {
    const read = () => this.library.api<Coupon[]>('/coupon/my')
    await readList(this.library, current, read, (coupons) => (this.coupons = coupons))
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
    const read = () =>
      Promise.all([
        this.library.api<InvoiceTitle[]>('/invoice/titles'),
        this.library.api<InvoicableOrder[]>('/invoice/orders/invoicable'),
        this.#fetchInvoices(1),
      ])
    await readList(this.library, current, read, ([titles, orders, firstPage]) => {
      this.titles = this.#titleChanges.applyTo(titles)
      this.orders = this.#orderChanges.applyTo(orders)
      if (invoicesCurrent()) this.#takeInvoices(1, [], firstPage)
    })
  }

  #fetchInvoices(page: number) {
    const filter = this.invoiceStatus ? { status: Number(this.invoiceStatus) } : {}
    return numberedPage<InvoiceRequest>(this.library, '/invoice/list', page, filter)
  }

  #takeInvoices(page: number, known: InvoiceRequest[], { rows, hasMore }: NumberedPage<InvoiceRequest>) {
    this.invoices = [...known, ...rows]
    this.invoicePage = page
    this.invoiceHasMore = hasMore
  }

  #changeTitle(id: number, values: Partial<InvoiceTitle>) {
    // Only one is the default.
    if (values.isDefault)
      for (const title of this.titles) this.#titleChanges.change(title.id, { isDefault: false })
    this.#titleChanges.change(id, values)
  }

  #write(path: string, method: HttpMethod, body?: RequestBody) {
    return writeAlone(this, this.#latestWrite, () => this.library.api(path, method, body))
  }
}
