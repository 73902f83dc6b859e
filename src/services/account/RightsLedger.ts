import type { AccountLibrary } from '@/session/AccountLibrary'
import { Latest } from '@/session/Latest'
import { Model } from '@/session/Model'
import { readLatest } from '@/session/readLatest'
import { readList } from '@/session/readList'
import type { RightsLedgerRow } from './ledgerRows'
import { numberedPage } from './numberedPage'

const LEDGER_PATHS = {
  consume: '/usage/record/page/query',
  purchase: '/order/list',
  invite: '/invite/page/query',
  checkin: '/user/checkin/page',
}

export type LedgerTab = keyof typeof LEDGER_PATHS

/** Where the user's credits came from and went: one of four lists at a time, page by page. */
export class RightsLedger extends Model {
  tab: LedgerTab = 'consume'
  rows: RightsLedgerRow[] = []
  /** The last page loaded. */
  page = 0
  total = 0
  hasMore = false
  /** The ends of the date range as times of the service; empty for no range. */
  startTime = ''
  endTime = ''
  loading = false
  /** The last request was for one more page. */
  adding = false
  error = ''
  readonly #latest = new Latest()

  constructor(private readonly library: AccountLibrary) {
    super()
  }

  clear() {
    this.#latest.drop()
    this.tab = 'consume'
    this.rows = []
    this.page = this.total = 0
    this.hasMore = this.loading = false
    this.startTime = this.endTime = this.error = ''
  }

  show(tab: LedgerTab) {
    this.tab = tab
    return this.reload()
  }

  limitTo({ startTime, endTime }: { startTime: string; endTime: string }) {
    this.startTime = startTime
    this.endTime = endTime
    return this.reload()
  }

  /** Starts at the top, without the rows of another tab or range. */
  reload() {
    this.rows = []
    this.page = 0
    return this.#load(1)
  }

  /** Reads again what is shown. It stays until then, so whoever comes back finds their place. */
  renew() {
    return this.#load(1, this.page)
  }

  async more() {
    if (!this.loading && this.hasMore) await this.#load(this.page + 1)
  }

  async #load(first: number, last = first) {
    this.adding = first > 1
    const known = this.adding ? this.rows : []
    await readLatest(this, this.#latest, (current) =>
      readList(
        this.library,
        current,
        () => this.#read(known, first, last),
        (pages) => Object.assign(this, pages),
        () => this.#read([], 1, this.page),
      ),
    )
  }

  async #read(known: RightsLedgerRow[], first: number, last: number) {
    const { tab, startTime, endTime } = this
    const range = startTime ? { startTime, endTime } : {}
    let rows = known
    for (let page = first; ; page++) {
      const reply = await numberedPage<RightsLedgerRow>(this.library, LEDGER_PATHS[tab], page, range)
      const texts = new Set(rows.map((row) => JSON.stringify(row)))
      // What was booked meanwhile moves the pages on, so a further page may bring rows again.
      rows = [...rows, ...reply.rows.filter((row) => !texts.has(JSON.stringify(row)))]
      const { total, hasMore } = reply
      if (page >= last || !hasMore) return { rows, page, total, hasMore }
    }
  }
}
