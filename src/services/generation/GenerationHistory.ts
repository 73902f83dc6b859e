import type { AccountLibrary } from '@/session/AccountLibrary'
import { isRunning } from '@/session/isRunning'
import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import { OwnChanges } from '@/session/OwnChanges'
import { notYetListed, readPages, type LoadedPages } from '@/session/PagedList'
import { readLatest } from '@/session/readLatest'
import { readList } from '@/session/readList'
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
  readonly #changes = new OwnChanges<GenerationRecord>(({ taskId }) => taskId)
  /** What was started here, newest first: the service may list it only seconds later. */
  #started: GenerationRecord[] = []

  constructor(private readonly library: AccountLibrary) {
    super()
  }

  /** The first page replaces the list, a later one adds to it. A load that still runs is overtaken. */
  async load(kind: GenerationKind, page: number) {
    const load = (number: number) => this.#fetch(kind, number)
    const read = () => readPages(load, page, page, () => (page === 1 ? [] : this.records))
    await readLatest(this, this.#latest, (current) =>
      readList(
        this.library,
        current,
        read,
        (pages) => this.#show(pages),
        () => this.#readAll(kind, isRunning),
      ),
    )
  }

  /** Lists what was just started, at once. */
  async showStarted(kind: GenerationKind, records: GenerationRecord[]) {
    this.#started = [...records, ...this.#started]
    await this.load(kind, 1)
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
        if (total !== this.total) {
          const all = await this.#readAll(kind, isDue)
          if (current()) this.#show(all)
          break
        }
        this.records = this.records.map(
          (known) => (isDue(known) && records.find(({ taskId }) => taskId === known.taskId)) || known,
        )
      }
      this.error = ''
    } catch (error) {
      if (current()) this.error = messageOf(error)
    }
  }

  /** Takes out a record that the service has deleted. */
  remove(taskId: number) {
    this.#changes.remove(taskId)
    const left = this.records.filter((record) => record.taskId !== taskId)
    // A list that was read meanwhile may lack it already, and doesn't count it.
    this.total -= this.records.length - left.length
    this.records = left
    // Later records moved up, so the next page to load is the one that the loaded ones now end in.
    this.page = Math.floor(this.records.length / PAGE_SIZE)
  }

  clear() {
    this.#latest.drop()
    this.#started = []
    this.loading = false
    this.records = []
    this.total = 0
    this.page = 0
    this.error = ''
  }

  async #fetch(kind: GenerationKind, page: number) {
    const path = `/${kind}/generation/history?page=${page}&size=${PAGE_SIZE}`
    const { records, total } = await this.library.api<PageResult<GenerationRecord>>(path)
    const listed = records.map(({ taskId }) => taskId)
    const unlisted = page > 1 ? [] : notYetListed(this.library.paid.newTasks, listed)
    const started = this.#changes.applyTo(this.#started).filter(({ taskId }) => unlisted.includes(taskId))
    return { records: [...started, ...records], total: total + started.length }
  }

  /** All that is loaded, as it is now. What isn't due stays as it was, with its address. */
  async #readAll(kind: GenerationKind, isDue: (record: GenerationRecord) => boolean) {
    const pages = await readPages(
      (page) => this.#fetch(kind, page),
      1,
      Math.ceil(this.records.length / PAGE_SIZE),
    )
    const settled = new Map(
      this.records.filter((record) => !isDue(record)).map((known) => [known.taskId, known]),
    )
    return { ...pages, records: pages.records.map((record) => settled.get(record.taskId) ?? record) }
  }

  #show({ page, records, total }: LoadedPages<GenerationRecord>) {
    const ids = new Set()
    // What was generated meanwhile moves the pages on, so a further page may bring records again.
    this.records = this.#changes.applyTo(records).filter(({ taskId }) => !ids.has(taskId) && ids.add(taskId))
    this.page = page
    this.total = total || this.records.length
  }
}
