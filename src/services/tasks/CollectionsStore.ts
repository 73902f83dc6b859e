import type { HttpMethod } from '@/platform/types'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { Latest } from '@/session/Latest'
import { Model } from '@/session/Model'
import { OwnChanges } from '@/session/OwnChanges'
import { readLatest } from '@/session/readLatest'
import { readList } from '@/session/readList'
import type { AssetRecord, WorkRecord } from '@/session/records'
import { toggled } from '@/session/toggled'
import { isRetryable } from '@/session/workFailures'
import { writeAlone } from '@/session/writeAlone'

/** A group of assets; the service calls it a project. */
export interface ProjectGroup {
  id: number
  name: string
  description?: string | null
  /** 1 marks the default group, which always stays. */
  isDefault: number
  assetCount: number
}

/** The counts of one group or of the whole library. */
export interface ScopeKpi {
  assetCount: number
  taskTotal: number
  failedCount: number
  taskByProduct?: Record<string, { total: number }> | null
  taskByType: Record<string, { total: number }>
}

/** A named character of a group with its gender (1 male, 2 female) and its voice. */
export interface ProjectRole {
  id: number
  name: string
  /** A voice id may have more digits than a number holds. */
  timbreId?: string | null
  timbreName?: string | null
  timbreNameEn?: string | null
  gender?: number | null
}

export const ASSET_NAME_LENGTH = 255
export const GROUP_NAME_LENGTH = 64
export const GROUP_DESCRIPTION_LENGTH = 255
const FAILED_STATUSES = [2, 3, 4]

/** The groups, roles, counts and selections of the asset library, and every change to assets and works. */
export class CollectionsStore extends Model {
  groups: ProjectGroup[] = []
  /** The roles of the chosen group. */
  roles: ProjectRole[] = []
  kpi: ScopeKpi | undefined = undefined
  workKpi: ScopeKpi | undefined = undefined
  kindCounts: Record<string, unknown> = {}
  /** Ids in the order they were selected. */
  selectedAssets: number[] = []
  selectedWorks: number[] = []
  /** A write is in flight. */
  busy = false
  loading = false
  error = ''
  readonly #latestScope = new Latest()
  readonly #latestWorkKpi = new Latest()
  readonly #latestWrite = new Latest()
  readonly #groupChanges = new OwnChanges<ProjectGroup>(({ id }) => id)
  readonly #roleChanges = new OwnChanges<ProjectRole>(({ id }) => id)

  constructor(readonly library: AccountLibrary) {
    super()
  }

  /** Loads groups, counts and roles, all or nothing. */
  async loadScope() {
    const id = this.library.assetProjectId
    const read = () =>
      Promise.all([
        this.library.api<ProjectGroup[]>('/project/list'),
        this.library.api<ScopeKpi>(statsPath(id)),
        this.library.api<Record<string, unknown>>(`/asset/kind-counts${id ? `?projectId=${id}` : ''}`),
        id ? this.library.api<ProjectRole[]>(`/project/${id}/roles`) : [],
      ])
    await readLatest(this, this.#latestScope, (current) =>
      readList(this.library, current, read, ([groups, kpi, kindCounts, roles]) => {
        this.groups = this.#groupChanges.applyTo(groups)
        this.kpi = kpi
        this.kindCounts = kindCounts
        this.roles = this.#roleChanges.applyTo(roles)
      }),
    )
  }

  /** Shows one group, or all assets without an id. */
  async group(projectId?: number | null) {
    this.library.assetProjectId = projectId ?? undefined
    this.selectedAssets = []
    // The roles of the group left behind never show under the new one.
    this.roles = []
    await Promise.all([this.library.assets.search(), this.loadScope()])
  }

  async loadWorkKpi() {
    const path = statsPath(this.library.workScope.projectId)
    const read = () => this.library.api<ScopeKpi>(path)
    await readList(this.library, this.#latestWorkKpi.begin(), read, (kpi) => (this.workKpi = kpi))
  }

  assetDetail(assetId: number) {
    return this.library.asset(assetId)
  }

  /** A temporary address of the asset's file; empty when there is none. */
  async assetUrl({ originalFileS3Id }: AssetRecord) {
    const urls = await this.library.mediaUrls([originalFileS3Id])
    return urls[String(originalFileS3Id)] ?? ''
  }

  toggleAsset(assetId: number) {
    this.selectedAssets = toggled(this.selectedAssets, assetId)
  }

  toggleWork(workId: number) {
    this.selectedWorks = toggled(this.selectedWorks, workId)
  }

  async renameAsset(asset: AssetRecord, name: string) {
    const valid = validName(name, ASSET_NAME_LENGTH)
    await this.#write(`/asset/${asset.id}`, 'PATCH', { name: valid })
    const { assets } = this.library
    assets.change(asset.id, { name: valid })
    // It may no longer belong to what was searched for.
    if (assets.keyword) await assets.search()
  }

  async moveAssets(assetIds: number[], targetProjectId: number) {
    const known = this.groups.some((group) => group.id === targetProjectId)
    if (!assetIds.length || !known) throw new Error('INVALID_GROUP')
    await this.#write('/asset/batch-move', 'POST', { assetIds, targetProjectId })
    await this.group(this.library.assetProjectId)
  }

  async deleteAssets(assetIds: number[]) {
    if (!assetIds.length) return
    const { assets } = this.library
    const sameList = assets.follow()
    const allListed = assetIds.every((id) => assets.records.some((known) => known.id === id))
    const isWhole = allListed && !assets.loading
    await this.#write('/asset/batch-delete', 'POST', { assetIds })
    // Their files took up storage, whose use comes with the account.
    void this.library.account().catch(() => {})
    void this.loadScope()
    this.selectedAssets = []
    for (const id of assetIds) assets.remove(id)
    // The list keeps its place, unless nothing of it is left or its further pages could leave a gap.
    if (!isWhole || !sameList() || !assets.records.length) await assets.search()
  }

  async saveGroup(group: ProjectGroup | undefined, name: string, description: string) {
    const body = { name: validName(name, GROUP_NAME_LENGTH), description }
    if (description.length > GROUP_DESCRIPTION_LENGTH) throw new Error('INVALID_NAME')
    if (group) {
      await this.#write(`/project/${group.id}`, 'PUT', body)
      this.#groupChanges.change(group.id, body)
    } else {
      await this.#write('/project/create', 'POST', body)
    }
    await this.loadScope()
  }

  async deleteGroup(group: ProjectGroup) {
    if (group.isDefault === 1) throw new Error('DEFAULT_GROUP')
    await this.#write(`/project/${group.id}`, 'DELETE')
    this.#groupChanges.remove(group.id)
    const { assetProjectId } = this.library
    await this.group(assetProjectId === group.id ? undefined : assetProjectId)
  }

  /** A new role takes its gender, a known one its voice. */
  async saveRole(role: ProjectRole | undefined, name: string, timbreId?: string, gender?: number) {
    const { assetProjectId } = this.library
    if (!assetProjectId) throw new Error('INVALID_NAME')
    const valid = validName(name)
    if (role) {
      await this.#write(`/project/roles/${role.id}`, 'PUT', { name: valid, timbreId })
      this.#roleChanges.change(role.id, { name: valid, timbreId })
    } else {
      await this.#write(`/project/${assetProjectId}/roles`, 'POST', { name: valid, gender })
    }
    await this.loadScope()
  }

  async deleteRole(role: ProjectRole) {
    await this.#write(`/project/roles/${role.id}`, 'DELETE')
    this.#roleChanges.remove(role.id)
    await this.loadScope()
  }

  async deleteWork(work: WorkRecord) {
    if (work.deletable === false) throw new Error('TASK_RUNNING')
    await writeAlone(this, this.#latestWrite, () => this.library.deleteWork(work.id))
    this.selectedWorks = this.selectedWorks.filter((id) => id !== work.id)
  }

  /** Runs a failed work again and gives the id of the new one. */
  async retryWork(work: WorkRecord) {
    if (!FAILED_STATUSES.includes(work.status) || !isRetryable(work)) throw new Error('TASK_NOT_FAILED')
    return Number(await this.#write(`/task/${work.id}/retry`, 'POST'))
  }

  clear() {
    this.#latestScope.drop()
    this.#latestWorkKpi.drop()
    this.#latestWrite.drop()
    this.kpi = undefined
    this.workKpi = undefined
    this.groups = []
    this.roles = []
    this.kindCounts = {}
    this.selectedAssets = []
    this.selectedWorks = []
    this.busy = false
    this.loading = false
    this.error = ''
  }

  #write(path: string, method: HttpMethod, body?: object) {
    return writeAlone(this, this.#latestWrite, () => this.library.api(path, method, body))
  }
}

function statsPath(projectId: number | undefined) {
  return projectId ? `/project/${projectId}/stats` : '/project/stats'
}

function validName(name: string, longest = Infinity) {
  const trimmed = name.trim()
  if (!trimmed || trimmed.length > longest) throw new Error('INVALID_NAME')
  return trimmed
}
