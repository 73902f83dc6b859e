import type { AccountLibrary } from '@/session/AccountLibrary'
import { Latest } from '@/session/Latest'
import { Model } from '@/session/Model'
import { PAGE_SIZE } from '@/session/PagedList'
import { readList } from '@/session/readList'
import type { VoiceRecord } from '@/session/records'

const PATHS = { system: '/timbre/info/page', mine: '/user/timbre/info/page' }
export type VoiceSource = keyof typeof PATHS

/** The service's voices or the user's own, page by page. */
export class VoicePages extends Model {
  voices: VoiceRecord[] = []
  source: VoiceSource = 'system'
  hasMore = false
  loading = false
  readonly #latest = new Latest()

  constructor(private readonly library: AccountLibrary) {
    super()
  }

  async load(source: VoiceSource, more: boolean) {
    if (more && (this.loading || !this.hasMore)) return
    const current = this.#latest.begin()
    this.source = source
    this.loading = true
    const known = more ? this.voices : []
    this.voices = known
    try {
      const body = { offset: known.length, limit: PAGE_SIZE }
      const read = () => this.library.api<VoiceRecord[]>(PATHS[source], 'POST', body)
      await readList(this.library, current, read, (page) => {
        this.voices = [...known, ...page]
        this.hasMore = page.length === PAGE_SIZE
      })
    } catch (error) {
      if (current()) throw error
    } finally {
      if (current()) this.loading = false
    }
  }

  clear() {
    this.#latest.drop()
    this.voices = []
    this.hasMore = false
    this.loading = false
  }
}
