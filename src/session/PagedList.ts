import { Latest } from './Latest'
import { Model } from './Model'
import { readLatest } from './readLatest'
import type { PageResult } from './records'

export const PAGE_SIZE = 20

type Loader<T> = (page: number, keyword: string, filter: string) => Promise<PageResult<T>>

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
  /** The ids of deleted records, which a page that was asked for before still holds. */
  readonly #removed = new Set<unknown>()

  constructor(private readonly load: Loader<T>) {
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
  }

  async more() {
    if (this.loading || this.records.length >= this.total) return
    await this.#request(this.page + 1, false)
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
    this.#removed.add(id)
    this.records = this.records.filter((known) => known.id !== id)
    this.total = Math.max(0, this.total - 1)
    // Later records moved up, so the next page to load is the one that the loaded ones now end in.
    this.page = Math.floor(this.records.length / PAGE_SIZE)
  }

  async #request(page: number, replace: boolean) {
    this.adding = !replace
    await readLatest(this, this.#latest, async (current) => {
      const reply = await this.load(page, this.keyword, this.filter)
      if (!current()) return
      const known = replace ? [] : this.records
      const ids = new Set([...this.#removed, ...known.map(({ id }) => id)])
      // What was added meanwhile moves the pages on, so a further page may bring records again.
      this.records = [...known, ...reply.records.filter(({ id }) => !ids.has(id))]
      this.page = page
      // An empty page is the end, whatever the total says.
      this.total = reply.records.length ? reply.total : this.records.length
    })
  }
}
