import { Latest } from './Latest'
import { Model } from './Model'
import { OwnChanges } from './OwnChanges'
import { readLatest } from './readLatest'
import { readList, type Account } from './readList'
import type { PageResult } from './records'

export const PAGE_SIZE = 20

type Loader<T> = (page: number, keyword: string, filter: string) => Promise<PageResult<T>>

export interface LoadedPages<T> {
  /** The last of them. */
  page: number
  records: T[]
  /** 0 when the service has no more. */
  total: number
}

/** Of what was just made, all that a first page lacks yet, newest first. What is older than its records is on a further page. */
export const notYetListed = (made: number[], listed: number[]) =>
  made.filter((id) => listed.every((known) => known < id)).toSorted((one, other) => other - one)

/** Reads some pages, one at least, and puts them after the records that are known by then. */
export async function readPages<T>(
  load: (page: number) => Promise<Pick<PageResult<T>, 'records' | 'total'>>,
  first: number,
  last: number,
  known = (): T[] => [],
): Promise<LoadedPages<T>> {
  const length = Math.max(1, last - first + 1)
  const replies = await Promise.all(Array.from({ length }, (_, index) => load(first + index)))
  const { records, total } = replies.at(-1)!
  const added = replies.flatMap((reply) => reply.records)
  // An empty page is the end, whatever the total says.
  return { page: first + length - 1, records: [...known(), ...added], total: records.length ? total : 0 }
}

/** A collection loaded page by page; only the newest request may write. */
export class PagedList<T extends { id: unknown }> extends Model {
  records: T[] = []
  total = 0
  /** The last page loaded; 0 when none. */
  page = 0
  loading = false
  /** The last request was for one more page. */
  adding = false
  error = ''
  keyword = ''
  filter = ''
  readonly #latest = new Latest()
  readonly #changes = new OwnChanges<T>(({ id }) => id)

  constructor(
    private readonly account: Account,
    private readonly load: Loader<T>,
  ) {
    super()
  }

  clear() {
    this.#latest.drop()
    this.records = []
    this.total = 0
    this.page = 0
    this.error = ''
    this.loading = false
  }

  /** A test that is true until pages are asked for again. */
  follow() {
    return this.#latest.follow()
  }

  /** The request in flight replaces the list. */
  get refreshing() {
    return this.loading && !this.adding
  }

  /** Why there is no list to show. A further page that failed leaves the list. */
  get failure() {
    return this.adding ? '' : this.error
  }

  async search(keyword = this.keyword, filter = this.filter) {
    this.keyword = keyword
    this.filter = filter
    await this.#request(1, true)
    // The service may still list a first page that was deleted as a whole.
    if (!this.records.length && !this.error) await this.more()
  }

  async more() {
    if (this.loading || this.records.length >= this.total) return
    await this.#request(this.page + 1, false)
  }

  /** Shows what the user has changed in a record. */
  change(id: T['id'], values: Partial<T>) {
    this.#changes.change(id, values)
    this.records = this.#changes.applyTo(this.records)
  }

  /** Shows a record as it is now, where it is listed. */
  update(record: T) {
    this.records = this.records.map((known) => (known.id === record.id ? { ...known, ...record } : known))
  }

  /** Shows the records as they are now, each in its place, as far down as any of them may have changed. */
  async renew(mayChange: (record: T) => boolean) {
    const pages = Math.ceil((this.records.findLastIndex(mayChange) + 1) / PAGE_SIZE)
    for (let page = 1; page <= pages; page++) {
      // The filter would leave out those that no longer fit it.
      const { records } = await this.load(page, this.keyword, '')
      for (const record of records) this.update(record)
    }
  }

  /** Takes out a record that the service has deleted. */
  remove(id: T['id']) {
    this.#changes.remove(id)
    const left = this.records.filter((known) => known.id !== id)
    // A list that was read meanwhile may lack it already, and doesn't count it.
    this.total -= this.records.length - left.length
    this.records = left
    // Later records moved up, so the next page to load is the one that the loaded ones now end in.
    this.page = Math.floor(this.records.length / PAGE_SIZE)
  }

  async #request(page: number, replace: boolean) {
    this.adding = !replace
    // What is being typed later is not searched for yet.
    const { keyword, filter } = this
    const load = (number: number) => this.load(number, keyword, filter)
    const read = () => readPages(load, page, page, () => (replace ? [] : this.records))
    const readAll = () => readPages(load, 1, Math.max(page, Math.ceil(this.records.length / PAGE_SIZE)))
    await readLatest(this, this.#latest, (current) =>
      readList(this.account, current, read, (pages) => this.#show(pages), readAll),
    )
  }

  #show({ page, records, total }: LoadedPages<T>) {
    const ids = new Set()
    // What was added meanwhile moves the pages on, so a further page may bring records again.
    this.records = this.#changes.applyTo(records).filter(({ id }) => !ids.has(id) && ids.add(id))
    this.page = page
    this.total = total || this.records.length
  }
}
