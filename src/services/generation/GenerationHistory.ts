import type { AccountLibrary } from '@/session/AccountLibrary'
import { isRunning } from '@/session/isRunning'
import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import { readLatest } from '@/session/readLatest'
import type { PageResult } from '@/session/records'
import type { GenerationKind, GenerationRecord } from './records'

const PAGE_SIZE = 12

/** The picture that stands for an image record: the one the user kept, else the first. */
export function imageCover({ artifacts, selectedIndex }: GenerationRecord) {
  const kept = artifacts?.find(({ index }) => index === (selectedIndex ?? 0))
  return kept?.url || artifacts?.[0]?.url || ''
}

/** The user's generations of one kind, newest first, loaded page by page. */
export class GenerationHistory extends Model {
  records: GenerationRecord[] = []
  total = 0
  /** The last page loaded. */
  page = 0
  loading = false
  error = ''
  readonly #latest = new Latest()

  constructor(private readonly library: AccountLibrary) {
    super()
  }

  /** The first page replaces the list, a later one adds to it. A load that still runs is overtaken. */
  async load(kind: GenerationKind, page: number) {
    await readLatest(this, this.#latest, async (current) => {
      const { records, total } = await this.#fetch(kind, page)
      if (!current()) return
      const known = page === 1 ? [] : this.records
      // What was generated meanwhile moves the pages on, so a further page may bring records again.
      const added = records.filter((record) => !known.some(({ taskId }) => taskId === record.taskId))
      this.records = [...known, ...added]
      this.page = page
      this.total = records.length ? total : this.records.length
    })
  }

  /** Shows what still ran as it is now. With a new address the phone would fetch each of the other pictures again. */
  follow = (kind: GenerationKind) => this.#renew(kind, isRunning)

  /** Asks again for the addresses of all that is listed. */
  renew = (kind: GenerationKind) => this.#renew(kind, () => true)

  async #renew(kind: GenerationKind, isDue: (record: GenerationRecord) => boolean) {
    const pages = Math.ceil((this.records.findLastIndex(isDue) + 1) / PAGE_SIZE)
    if (this.loading || !pages) return
    // Nobody waits for it, so a page that is asked for meanwhile overtakes it.
    const current = this.#latest.follow()
    try {
      for (let page = 1; page <= pages; page++) {
        const { records, total } = await this.#fetch(kind, page)
        if (!current()) return
        // Something was made or deleted that the list doesn't know of.
        if (total !== this.total) return await this.load(kind, 1)
        this.records = this.records.map(
          (known) => (isDue(known) && records.find(({ taskId }) => taskId === known.taskId)) || known,
        )
      }
      this.error = ''
    } catch (error) {
      if (current()) this.error = messageOf(error)
    }
  }

  /** Takes out a record that the service has deleted; a page that is on its way would bring it back. */
  remove(taskId: number) {
    this.#stop()
    this.records = this.records.filter((record) => record.taskId !== taskId)
    this.total = Math.max(0, this.total - 1)
    // Later records moved up, so the next page to load is the one that the loaded ones now end in.
    this.page = Math.floor(this.records.length / PAGE_SIZE)
  }

  clear() {
    this.#stop()
    this.records = []
    this.total = 0
    this.page = 0
    this.error = ''
  }

  #fetch(kind: GenerationKind, page: number) {
    const path = `/${kind}/generation/history?page=${page}&size=${PAGE_SIZE}`
    return this.library.api<PageResult<GenerationRecord>>(path)
  }

  #stop() {
    this.#latest.drop()
    this.loading = false
  }
}
