import { markRaw } from 'vue'
import type { AccountLibrary } from '@/session/AccountLibrary'

/** The one place on the device for an open submission. Every tab shares it, so none touches another one's record. */
export class StoredSubmission<Submission extends { owner: number }> {
  constructor(
    private readonly library: AccountLibrary,
    private readonly key: string,
    private readonly isWhole: (record: Partial<Submission>) => boolean,
    private readonly idOf: (record: Submission) => string,
  ) {
    markRaw(this)
  }

  /** The signed-in user's record. */
  load() {
    const { owner } = this.library.session()
    const record: Partial<Submission> = Object(owner && this.library.platform.loadDraft?.(owner, this.key))
    return record.owner === owner && this.isWhole(record) ? (record as Submission) : undefined
  }

  store(record: Submission) {
    if (!this.#holdsAnother(record)) this.library.platform.storeDraft?.(record.owner, this.key, record)
  }

  remove(record: Submission) {
    if (!this.#holdsAnother(record)) this.library.platform.removeDraft?.(record.owner, this.key)
  }

  #holdsAnother(record: Submission) {
    const stored = this.load()
    return stored !== undefined && this.idOf(stored) !== this.idOf(record)
  }
}
