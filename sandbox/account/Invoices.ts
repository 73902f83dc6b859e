/*
 * Keeps each user's invoice titles and invoice requests. A request takes paid orders that no
 * earlier invoice holds and copies the company fields, so later edits of a title don't reach it.
 * Nothing moves an invoice forward: its status is read off the task clock, counted from `since`,
 * and a retry simply starts that count again.
 */
import { randomUUID } from 'node:crypto'
import type { User } from '../records.ts'
import { Refusal, type Reason } from '../refusals.ts'
import type { Sandbox } from '../Sandbox.ts'
import { Orders, serialNumber, type Order } from './Orders.ts'

export interface Company {
  companyName: string
  taxNumber: string
}

interface Title extends Company {
  id: number
  titleType: number
  isDefault: boolean
}

export interface Invoice extends Company {
  id: number
  owner: number
  requestNo: string
  orders: Order[]
  email: string
  createTime: number
  /** By the task clock, when issuing last began. */
  since: number
  /** Issuing fails, until it is tried again. */
  fails: boolean
  /** Makes the address of the document unguessable. */
  token: string
}

export const PENDING = 0
const PROCESSING = 1
export const COMPLETED = 2
export const FAILED = 4

/**
 * Both limits count from `since`: pending below 3000 ms, processing from there to just below 8000,
 * then completed or failed.
 */
const PENDING_MS = 3000
export const ISSUING_MS = 8000

const NOT_INVOICABLE: Reason = [
  19001,
  '所选订单已经申请过发票，请查看开票记录',
  'An invoice was already requested for these orders. See your invoice history.',
]

export class Invoices {
  readonly #titles = new Map<number, Title[]>()
  readonly #all: Invoice[] = []

  constructor(private readonly sandbox: Sandbox) {}

  titlesOf(user: User) {
    // The empty list is not stored, so a writer has to set its new list in the map, as `saveTitle`
    // does.
    return this.#titles.get(user.id) ?? []
  }

  title(user: User, id: number) {
    const title = this.titlesOf(user).find((own) => own.id === id)
    if (!title) throw new Refusal('notFound')
    return title
  }

  /** With an id, in the place of that title. At most one title is the default. */
  saveTitle(user: User, fields: Omit<Title, 'id'>, id?: number) {
    // Runs before the fields are stored, so the title being saved ends up as the one default.
    if (fields.isDefault) for (const title of this.titlesOf(user)) title.isDefault = false
    if (id) Object.assign(this.title(user, id), fields)
    else this.#titles.set(user.id, [...this.titlesOf(user), { ...fields, id: this.sandbox.nextId() }])
  }

  deleteTitle(user: User, id: number) {
    this.#titles.set(
      user.id,
      this.titlesOf(user).filter((title) => title.id !== id),
    )
  }

  /** Newest first. */
  of(user: User) {
    // The order is that of the `apply` calls, not of `createTime`, so invoices of the past have to
    // be added oldest first.
    return this.#all.filter(({ owner }) => owner === user.id).toReversed()
  }

  byToken(token: string) {
    return this.#all.find((invoice) => invoice.token === token)
  }

  invoicable(user: User) {
    // The set compares order objects, not numbers. That works because Orders hands out its stored
    // objects instead of copies. Orders of a failed invoice count as taken too; it is retried, not
    // requested anew.
    const taken = new Set(this.of(user).flatMap(({ orders }) => orders))
    return this.sandbox
      .part(Orders)
      .paidOf(user)
      .filter((order) => order.fen > 0 && !taken.has(order))
  }

  apply(
    user: User,
    orderNos: string[],
    { companyName, taxNumber }: Company,
    email: string,
    createTime = Date.now(),
  ) {
    const orders = this.invoicable(user).filter(({ orderNo }) => orderNos.includes(orderNo))
    // One number that is unknown, unpaid, free of charge or taken refuses the whole request: of
    // three numbers with one taken, two orders are found, and 2 < 3. A number given twice is
    // refused in the same way. The first test covers an empty list.
    if (!orders.length || orders.length < orderNos.length) throw new Refusal(NOT_INVOICABLE)
    const id = this.sandbox.nextId()
    const invoice: Invoice = {
      id,
      owner: user.id,
      requestNo: serialNumber('INV', createTime, id),
      orders,
      companyName,
      taxNumber,
      email,
      createTime,
      since: this.sandbox.clock.now(),
      fails: companyName.includes('[fail]'),
      token: randomUUID(),
    }
    this.#all.push(invoice)
    return invoice
  }

  retry(user: User, id: number) {
    const invoice = this.of(user).find((own) => own.id === id)
    if (!invoice) throw new Refusal('notFound')
    // In any other state the call changes nothing and raises no error. A failed invoice keeps its
    // number and token, and is completed 8000 ms after the retry.
    if (this.statusOf(invoice) === FAILED)
      Object.assign(invoice, { fails: false, since: this.sandbox.clock.now() })
  }

  statusOf({ since, fails }: Invoice) {
    const age = this.sandbox.clock.now() - since
    if (age < ISSUING_MS) return age < PENDING_MS ? PENDING : PROCESSING
    return fails ? FAILED : COMPLETED
  }
}

/**
 * In fen: orders of 3900 and 990 give 4890.
 */
export const amountOf = ({ orders }: Invoice) => orders.reduce((sum, { fen }) => sum + fen, 0)
