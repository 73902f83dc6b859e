import type { HttpMethod, RequestBody } from '@/platform/types'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { Latest } from '@/session/Latest'
import { Model } from '@/session/Model'
import { readLatest } from '@/session/readLatest'
import { readList } from '@/session/readList'
import type { VoiceRecord } from '@/session/records'
import { writeAlone } from '@/session/writeAlone'

export type VoiceTab = 'system' | 'mine'
export type VoiceOrder = 'lastUsedTime' | 'createTime' | 'name'
export type FilterValue = string | number
/** The chosen values by request field; sent as they are. */
export type VoiceFilters = Record<string, FilterValue[]>
/** An entry of an option list; its name stands in for a missing value. */
interface VoiceOption {
  name: string
  value?: FilterValue | null
}

interface Discovery {
  items: VoiceRecord[]
  total: number
  personalIds?: string[] | null
}

export const VOICE_TYPES = { system: 0, clone: 1, design: 3 }
export const LONGEST_VOICE_NAME = 50
export const LONGEST_VOICE_REMARK = 200
const PAGE_SIZE = 20

/** The service's voices, listed or searched, and the user's own with what can be done to them. */
export class VoiceStore extends Model {
  tab: VoiceTab = 'system'
  /** The language that every listed voice has to speak; empty for any. */
  lockedLang = ''
  keyword = ''
  filters: VoiceFilters = {}
  system: VoiceRecord[] = []
  total = 0
  /** The listed system voices that the user has spoken with. */
  personalIds: string[] = []
  options: Record<string, VoiceOption[] | undefined> = {}
  loading = false
  /** The last read was for one more page. */
  adding = false
  error = ''
  /** A write is under way. */
  busy = false
  mineType: 'all' | 'clone' | 'design' = 'all'
  orderBy: VoiceOrder = 'lastUsedTime'
  readonly #latestRead = new Latest()
  readonly #latestWrite = new Latest()

  constructor(readonly library: AccountLibrary) {
    super()
  }

  get mineVoices() {
    const { clone, design } = VOICE_TYPES
    const types = this.mineType === 'all' ? [clone, design] : [VOICE_TYPES[this.mineType]]
    const voices = this.library.voices.filter((voice) => types.includes(voice.type ?? -1))
    return this.orderBy === 'name' ? voices.toSorted((a, b) => a.name.localeCompare(b.name)) : voices
  }

  /** The first page of the tab that shows. */
  reload() {
    return this.tab === 'system' ? this.load() : this.mine()
  }

  /** Lists or searches the system voices; without `reset`, adds the next page. */
  async load(reset = true) {
    const query = this.keyword.trim()
    if (!reset && (this.loading || this.system.length >= this.total || query)) return
    const held = reset ? [] : this.system
    const lock = this.lockedLang ? { langList: [this.lockedLang] } : {}
    const body = { ...this.filters, ...lock, offset: held.length, limit: PAGE_SIZE }
    await this.#read(async (current) => {
      const { items, total, personalIds } = query
        ? await this.#search({ ...body, query })
        : await this.library.browse<Discovery>('/timbre/discover/recommended', 'POST', body)
      if (!current()) return
      // The service's order may have moved since the page before.
      this.system = [...held, ...items.filter(({ id }) => !held.some((voice) => voice.id === id))]
      this.total = total
      this.personalIds = personalIds ?? []
    }, !reset)
  }

  async loadOptions() {
    this.options = await this.library.browse('/timbre/selection/optionList')
  }

  mine() {
    const orderBy = this.orderBy === 'name' ? 'lastUsedTime' : this.orderBy
    const read = () => this.library.api('/user/timbre/info/page', 'POST', { offset: 0, limit: 200, orderBy })
    const { library } = this
    const latest = library.latestVoiceOrder.begin()
    const show = (voices: unknown) => (library.voices = library.voiceChanges.applyTo(listOf(voices)))
    return this.#read((current) => readList(library, () => current() && latest(), read, show))
  }

  async save(voice: VoiceRecord, typedName: string, description: string) {
    const name = typedName.trim()
    // A designed voice comes with a longer description than can be typed here.
    const tooLong = description.length > LONGEST_VOICE_REMARK && description !== voice.remark
    if (!name || name.length > LONGEST_VOICE_NAME || tooLong) throw new Error('INVALID_NAME')
    const body = { id: voice.id, name, description }
    await this.#mutate('/user/timbre/info/saveUpdate', 'POST', body, () =>
      this.library.voiceChanges.change(voice.id, { name, remark: description }),
    )
  }

  async remove(voice: VoiceRecord) {
    if (!voice.timbreUserId) throw new Error('VOICE_NOT_OWNED')
    const path = `/user/timbre/info/delete?timbreUserId=${voice.timbreUserId}`
    await this.#mutate(path, 'GET', undefined, () => this.library.voiceChanges.remove(voice.id))
  }

  activate(voice: VoiceRecord) {
    return this.#mutate(`/user/timbre/info/activate?timbreId=${encodeURIComponent(voice.id)}`, 'POST')
  }

  favorite(voice: VoiceRecord) {
    const collected = voice.collected === 1 ? 0 : 1
    const collectCount = Math.max(0, (voice.collectCount ?? 0) + (collected ? 1 : -1))
    return writeAlone(this, this.#latestWrite, async (current) => {
      const action = collected ? 'collect' : 'unCollect'
      await this.library.api(`/user/timbre/info/${action}?timbreId=${encodeURIComponent(voice.id)}`)
      if (!current()) return
      this.library.voiceChanges.change(voice.id, { collected, collectCount })
      for (const record of [voice, ...this.system, ...this.library.voices]) {
        if (record.id === voice.id) Object.assign(record, { collected, collectCount })
      }
    })
  }

  related(voice: VoiceRecord) {
    return this.library.browse<VoiceRecord[]>(
      `/timbre/discover/${encodeURIComponent(voice.id)}/related?limit=4`,
    )
  }

  detail(voice: VoiceRecord) {
    return this.library.browse<VoiceRecord>(`/timbre/info/detail?timbreId=${encodeURIComponent(voice.id)}`)
  }

  clear() {
    this.#latestRead.drop()
    this.#latestWrite.drop()
    this.tab = 'system'
    this.lockedLang = ''
    this.keyword = ''
    this.filters = {}
    this.system = []
    this.total = 0
    this.personalIds = []
    this.loading = false
    this.error = ''
    this.busy = false
    this.mineType = 'all'
    this.orderBy = 'lastUsedTime'
  }

  async #search(body: object): Promise<Discovery> {
    const items = listOf(await this.library.browse('/timbre/discover/search/semantic', 'POST', body))
    return { items, total: items.length }
  }

  async #read(read: (current: () => boolean) => Promise<void>, adding = false) {
    this.adding = adding
    await readLatest(this, this.#latestRead, read)
  }

  #mutate(path: string, method: HttpMethod, body?: RequestBody, accept = () => {}) {
    return writeAlone(this, this.#latestWrite, async (current) => {
      await this.library.api(path, method, body)
      if (!current()) return
      accept()
      await this.mine()
    })
  }
}

const listOf = (result: unknown) => (Array.isArray(result) ? (result as VoiceRecord[]) : [])
