import { Model } from '@/session/Model'
import { toggled } from '@/session/toggled'
import type { AccountExtras } from './AccountExtras'
import { isCompleteApplication, type NewTitle } from './invoices'

/** An application for an invoice while it is filled in, in three steps. */
export class InvoiceApplication extends Model {
  /** 0 the orders, 1 the title and address, 2 the last look. */
  step = 0
  /** 0 for a new title. */
  selectedTitleId: number
  receiverEmail = ''
  newTitle: NewTitle = { companyName: '', taxNumber: '', saveTitle: false }
  /** The number of the application just made. */
  requestNo = ''
  private tapped: string[] = []

  constructor(readonly extras: AccountExtras) {
    super()
    this.selectedTitleId = extras.titles.find((title) => title.isDefault)?.id ?? 0
  }

  /** An order that was invoiced meanwhile is chosen no more. */
  get selectedOrders() {
    return this.tapped.filter((chosen) => this.extras.orders.some(({ orderNo }) => orderNo === chosen))
  }

  /** A title that was deleted meanwhile is none. */
  get selectedTitle() {
    return this.extras.titles.find(({ id }) => id === this.selectedTitleId)
  }

  /** Whom the invoice goes to: the saved title or the typed one, never a mix of both. */
  get company() {
    return this.selectedTitle ?? this.newTitle
  }

  /** Fen. */
  get selectedAmount() {
    const chosen = this.extras.orders.filter(({ orderNo }) => this.selectedOrders.includes(orderNo))
    return chosen.reduce((sum, order) => sum + order.invoicableAmount, 0)
  }

  get canConfirm() {
    return isCompleteApplication(...this.#application)
  }

  toggleOrder(orderNo: string) {
    this.tapped = toggled(this.tapped, orderNo)
  }

  async submit() {
    this.requestNo = await this.extras.applyInvoice(...this.#application)
    this.tapped = []
    this.newTitle.saveTitle = false
    this.step = 0
  }

  get #application() {
    return [this.selectedOrders, this.selectedTitle?.id ?? 0, this.receiverEmail, this.newTitle] as const
  }
}
