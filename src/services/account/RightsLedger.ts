import type { AccountLibrary } from '@/session/AccountLibrary'
import { Latest } from '@/session/Latest'
import { Model } from '@/session/Model'
import { readLatest } from '@/session/readLatest'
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

  /** The rows are about to be replaced, and may belong to another tab. */
  get replacing() {
    return this.loading && !this.adding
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

  reload() {
    return this.#load(1)
  }

  async more() {
    if (!this.loading && this.hasMore) await this.#load(this.page + 1)
  }

  async #load(page: number) {
    const { tab, startTime, endTime } = this
    this.adding = page > 1
    await readLatest(this, this.#latest, async (current) => {
      const range = startTime ? { startTime, endTime } : {}
      const reply = await numberedPage<RightsLedgerRow>(this.library, LEDGER_PATHS[tab], page, range)
      if (!current()) return
      const known = page === 1 ? [] : this.rows
      const texts = new Set(known.map((row) => JSON.stringify(row)))
      // What was booked meanwhile moves the pages on, so a further page may bring rows again.
      this.rows = [...known, ...reply.rows.filter((row) => !texts.has(JSON.stringify(row)))]
      this.page = page
      this.total = reply.total
      this.hasMore = reply.hasMore
    })
  }
}
