import type { AccountLibrary } from '@/session/AccountLibrary'
import { Latest } from '@/session/Latest'
import { Model } from '@/session/Model'
import { PAGE_SIZE } from '@/session/PagedList'
import { readLatest } from '@/session/readLatest'
import { readList } from '@/session/readList'
import { writeAlone } from '@/session/writeAlone'

export interface ApiKey {
  id: string
  appKey: string
  createTime: string
}

export interface ApiCallLog {
  id: string
  apiKeyPrefix: string
  method: string
  path: string
  statusCode: number
  durationMs?: number | null
  createdAt: string
}

export interface RateLimitRow {
  specCode: string
  specLevel: number
  name: string
  tpm: number | string
  qps: number | string
}

export const maskApiKey = (key: string) => `${key.slice(0, 7)}••••••••${key.slice(-4)}`

/** The user's keys to the open API, their limits and their calls. Keys live in memory only. */
export class DeveloperStore extends Model {
  keys: ApiKey[] = []
  limits: RateLimitRow[] = []
  logs: ApiCallLog[] = []
  logLoading = false
  /** The last page of logs loaded. */
  logPage = 0
  hasMore = false
  loading = false
  /** A key is being made or revoked. */
  busy = false
  error = ''
  /** The key just made, shown once. */
  newKey = ''
  /** The ids of revoked keys, which a list that was asked for before still holds. */
  readonly #revoked = new Set<string>()
  readonly #latestLoad = new Latest()
  readonly #latestLogs = new Latest()
  readonly #latestChange = new Latest()

  constructor(private readonly library: AccountLibrary) {
    super()
  }

  clear() {
    for (const latest of [this.#latestLoad, this.#latestLogs, this.#latestChange]) latest.drop()
    this.keys = []
    this.limits = []
    this.logs = []
    this.logPage = 0
    this.logLoading = this.hasMore = this.loading = this.busy = false
    this.error = this.newKey = ''
  }

  async load() {
    const read = () =>
      Promise.all([
        this.library.api<ApiKey[]>('/user/openapi/getApiKeys'),
        this.library.api<RateLimitRow[]>('/user/getRateLimits'),
      ])
    await readLatest(this, this.#latestLoad, async (current) => {
      await readList(this.library, current, read, ([keys, limits]) => {
        this.keys = keys.filter(({ id }) => !this.#revoked.has(id))
        this.limits = limits
      })
      if (current()) await this.loadLogs()
    })
  }

  async loadLogs(more = false) {
    if (more && (this.logLoading || !this.hasMore)) return
    const current = this.#latestLogs.begin()
    const page = more ? this.logPage + 1 : 1
    this.logLoading = true
    try {
      const { records, hasMore } = await this.library.api<{ records: ApiCallLog[]; hasMore: boolean }>(
        `/user/openapi/call-logs?page=${page}&size=${PAGE_SIZE}`,
      )
      if (!current()) return
      this.logs = more ? [...this.logs, ...records] : records
      this.logPage = page
      this.hasMore = hasMore
    } finally {
      if (current()) this.logLoading = false
    }
  }

  create() {
    return this.#change('/user/openapi/applyApiKey', async ({ appKey }) => {
      this.newKey = appKey
      await this.load()
    })
  }

  revoke({ id }: ApiKey) {
    return this.#change(`/user/openapi/revokeApiKey?id=${encodeURIComponent(id)}`, () => {
      this.#revoked.add(id)
      this.keys = this.keys.filter((key) => key.id !== id)
    })
  }

  async #change(path: string, accept: (result: ApiKey) => Promise<void> | void) {
    if (this.busy) return
    await writeAlone(this, this.#latestChange, async (current) => {
      const result = await this.library.api<ApiKey>(path, 'POST')
      if (current()) await accept(result)
    })
  }
}
