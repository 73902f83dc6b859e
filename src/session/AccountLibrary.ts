import { markRaw } from 'vue'
import { ServiceError } from '@/platform/ServiceError'
import type { HttpMethod, PlatformAdapter, RequestBody } from '@/platform/types'
import { fastResult } from './fastResult'
import { Latest, whileSignedIn } from './Latest'
import { messageOf } from './messageOf'
import { Model } from './Model'
import { OwnChanges } from './OwnChanges'
import { notYetListed, PAGE_SIZE, PagedList } from './PagedList'
import { readList, SETTLED_MS } from './readList'
import type {
  AssetRecord,
  PageResult,
  RightsRecord,
  SessionCredential,
  StorageQuota,
  UserRecord,
  VoiceRecord,
  WorkRecord,
} from './records'
import { SentOrders } from './SentOrders'
import { normalizeSpeechWork } from './workFailures'

/** The extra filters of the works list. */
export interface WorkScope {
  taskTypes: number[]
  /** Local "YYYY-MM-DD HH:MM:SS"; without a start no time limits the list. */
  createTimeStart: string
  createTimeEnd: string
  projectId?: number
  assetId?: number
  product?: string
}

const emptyScope = (): WorkScope => ({ taskTypes: [], createTimeStart: '', createTimeEnd: '' })

/** The request gateway of every model, and the account data of the signed-in user. */
export class AccountLibrary extends Model {
  user: UserRecord | undefined = undefined
  workScope = emptyScope()
  /** The asset group that limits the assets list. */
  assetProjectId: number | undefined = undefined
  rights: RightsRecord | undefined = undefined
  checkedToday = false
  dailyCredits = 0
  checkinLoading = false
  storage: StorageQuota | undefined = undefined
  voices: VoiceRecord[] = []
  voiceLoading = false
  voiceError = ''
  readonly voiceChanges = markRaw(new OwnChanges<VoiceRecord>(({ id }) => id))
  /** Several screens list the voices: the one that asked last decides on their order. */
  readonly latestVoiceOrder = markRaw(new Latest())
  readonly works = new PagedList<WorkRecord>(this, (page, keyword, filter) =>
    this.#worksPage(page, keyword, filter),
  )
  readonly assets = new PagedList<AssetRecord>(this, (page, keyword, kind) =>
    this.assetPage(page, keyword, kind, this.assetProjectId),
  )
  /** When each asset of this run was uploaded, by its id; in milliseconds since 1970. */
  readonly #uploaded = new Map<number, number>()
  readonly #latestAccount = new Latest(() => this.session())
  readonly #latestVoices = new Latest()

  constructor(
    readonly platform: PlatformAdapter,
    readonly session: () => SessionCredential,
  ) {
    super()
  }

  get userName() {
    return this.user?.name ?? ''
  }

  /** The credits left from the plan and from packs. */
  get balance() {
    return this.rights ? this.rights.remainingQuota + this.rights.packageRemainingQuota : 0
  }

  /** What the signed-in user has sent to be paid. */
  get paid() {
    return new SentOrders(this.platform, this.session().owner)
  }

  /** The works list shows only some of the works. */
  get worksNarrowed() {
    const { taskTypes, createTimeStart, projectId, assetId, product } = this.workScope
    const { keyword, filter } = this.works
    return Boolean(
      taskTypes.length || createTimeStart || projectId || assetId || product || keyword || filter,
    )
  }

  async api<T = unknown>(path: string, method: HttpMethod = 'GET', body?: RequestBody) {
    return (await this.response<T>(path, method, body)).result
  }

  /** The whole envelope, for callers that read fields beside the result. */
  async response<T = unknown>(path: string, method: HttpMethod = 'GET', body?: RequestBody) {
    if (!this.session().owner) throw new Error('LOGIN_REQUIRED')
    return await this.#request<T>(path, method, body)
  }

  /** A request that a guest may make too. */
  async browse<T = unknown>(path: string, method: HttpMethod = 'GET', body?: RequestBody, form = false) {
    return (await this.#request<T>(path, method, body, form)).result
  }

  async #request<T>(path: string, method: HttpMethod, body: RequestBody, form = false) {
    const { token } = this.session()
    const signedIn = whileSignedIn(this.session)
    const reply = await this.platform.request<T>(path, method, body, token, form)
    if (!signedIn()) throw new Error('SESSION_CHANGED')
    if (reply.code !== 0) throw new ServiceError(reply.code, reply.message)
    return reply
  }

  asset(id: number) {
    return this.api<AssetRecord>(`/asset/${id}`)
  }

  voice(id: string) {
    return this.api<VoiceRecord>(`/timbre/selection/detail?timbreId=${encodeURIComponent(id)}`)
  }

  async account() {
    const read = () =>
      Promise.all([
        this.api<UserRecord | undefined>('/user/getUserInfo'),
        this.api<RightsRecord>('/user/right/current/right'),
        this.api<{ checkedToday: boolean; dailyCredits: number }>('/user/checkin/status'),
        this.api<StorageQuota>('/user/right/storage-quota'),
      ])
    await readList(this, this.#latestAccount.begin(), read, ([user, rights, checkin, storage]) => {
      this.user = user
      this.rights = rights
      this.checkedToday = checkin.checkedToday
      this.dailyCredits = checkin.dailyCredits
      this.storage = storage
    })
  }

  async checkin() {
    if (this.checkinLoading || this.checkedToday) return
    this.checkinLoading = true
    try {
      await this.api('/user/checkin/do', 'POST')
      await this.account()
      // The account may tell of it late.
      this.checkedToday = true
    } catch (error) {
      // This one or an earlier one may have arrived all the same.
      void this.account().catch(() => {})
      throw error
    } finally {
      this.checkinLoading = false
    }
  }

  async loadVoices() {
    const current = this.#latestVoices.begin()
    this.voiceLoading = true
    this.voiceError = ''
    try {
      const page = { offset: 0, limit: 200, orderBy: 'lastUsedTime' }
      const read = () => this.api<VoiceRecord[]>('/user/timbre/info/page', 'POST', page)
      await readList(this, current, read, (voices) => (this.voices = this.voiceChanges.applyTo(voices)))
    } catch (error) {
      if (current()) this.voiceError = messageOf(error)
    } finally {
      if (current()) this.voiceLoading = false
    }
  }

  /** Some of the service's voices that speak a language. */
  async recommendedVoices(language: string) {
    const body = { offset: 0, limit: 20, langList: [language] }
    const { items } = await this.api<{ items: VoiceRecord[] }>('/timbre/discover/recommended', 'POST', body)
    return items
  }

  /** Temporary addresses of stored files, by file id as text. */
  async mediaUrls(fileIds: number[]): Promise<Record<string, string>> {
    if (!fileIds.length) return {}
    return this.api<Record<string, string>>('/file/create/temporary/urls', 'POST', { fileIds })
  }

  noteUpload(assetId: number) {
    this.#uploaded.set(assetId, Date.now())
  }

  /** Assets of one kind, in one group or in all. */
  async assetPage(page: number, keyword: string, kind: string, projectId: number | undefined) {
    const path = listPath('/asset/list', page, keyword, [
      ['kind', kind],
      ['projectId', projectId],
    ])
    const reply = await this.api<PageResult<AssetRecord>>(path)
    if (page > 1 || keyword) return reply
    const uploads = [...this.#uploaded].filter(([, time]) => Date.now() - time < SETTLED_MS)
    const ids = uploads.map(([id]) => id)
    const fits = (asset: AssetRecord) =>
      (!kind || asset.kind === kind) && (!projectId || asset.projectId === projectId)
    return withNew(reply, ids, async (id) => [await this.asset(id)].filter(fits))
  }

  async work(id: number) {
    return normalizeSpeechWork(await this.api<WorkRecord>(`/task/${id}`))
  }

  async deleteWork(id: number) {
    await this.api(`/task/${id}`, 'DELETE')
    this.works.remove(id)
    this.paid.noteDeleted(id)
  }

  /** Address and name of a task's result file. */
  result(taskId: number) {
    return fastResult(this, taskId)
  }

  /** Takes every filter off the works list, which shows them all when it is loaded again. */
  clearWorkFilters() {
    this.workScope = emptyScope()
    this.works.keyword = ''
    this.works.filter = ''
  }

  clear() {
    this.clearWorkFilters()
    this.works.clear()
    this.assetProjectId = undefined
    this.assets.keyword = ''
    this.assets.filter = ''
    this.assets.clear()
    this.#uploaded.clear()
    this.rights = undefined
    this.user = undefined
    this.storage = undefined
    this.#latestVoices.drop()
    this.voices = []
    this.voiceLoading = false
    this.voiceError = ''
    this.checkedToday = false
    this.dailyCredits = 0
  }

  async #worksPage(page: number, keyword: string, filter: string): Promise<PageResult<WorkRecord>> {
    const reply = await this.api<PageResult<WorkRecord>>(this.#worksPath(page, keyword, filter))
    if (page > 1 || this.worksNarrowed) return reply
    return withNew(reply, this.paid.newTasks, async (id) => [await this.work(id)])
  }

  #worksPath(page: number, keyword: string, filter: string) {
    const { taskTypes, createTimeStart, createTimeEnd, projectId, assetId, product } = this.workScope
    return listPath('/task/list', page, keyword, [
      ['status', filter],
      ['castScope', filter === '0' ? 'UNFINISHED' : ''],
      ['product', encodeURIComponent(product ?? '')],
      ['taskTypes', taskTypes.join(',')],
      ['createTimeStart', createTimeStart && localMillis(createTimeStart)],
      ['createTimeEnd', createTimeStart && localMillis(createTimeEnd)],
      ['projectId', projectId],
      ['assetId', assetId],
    ])
  }
}

/** A first page with what was just made, also where the service doesn't list it yet. `find` gives the record if it belongs there. */
async function withNew<T extends { id: number }>(
  reply: PageResult<T>,
  made: number[],
  find: (id: number) => Promise<T[]>,
): Promise<PageResult<T>> {
  const ids = notYetListed(
    made,
    reply.records.map(({ id }) => id),
  )
  const found = await Promise.all(ids.map((id) => find(id).catch(() => [])))
  const added = found.flat()
  return { ...reply, records: [...added, ...reply.records], total: reply.total + added.length }
}

function listPath(
  path: string,
  page: number,
  keyword: string,
  filters: [string, string | number | undefined][],
) {
  const set = filters.filter(([, value]) => value !== undefined && value !== '')
  const rest = set.map(([name, value]) => `&${name}=${value}`).join('')
  return `${path}?page=${page}&size=${PAGE_SIZE}&keyword=${encodeURIComponent(keyword)}${rest}`
}

/** A local "YYYY-MM-DD HH:MM:SS" as milliseconds since 1970. */
function localMillis(time: string) {
  return String(new Date(time.replace(' ', 'T')).getTime())
}
