import type { CollectionsStore, ProjectGroup, ProjectRole } from '@/services/tasks/CollectionsStore'
import { isRefusal } from '@/session/isRefusal'
import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import type { AssetRecord } from '@/session/records'
import { AssetPreviews } from './AssetPreviews'

type LibrarySheet =
  | ''
  | 'groups'
  | 'group-edit'
  | 'delete-group'
  | 'actions'
  | 'rename'
  | 'move'
  | 'delete'
  | 'use'
  | 'detail'
  | 'role'
  | 'delete-role'

type LibraryTab = 'assets' | 'roles'

/** What the assets page shows at the moment; every visit starts afresh. */
export class AssetsView extends Model {
  /** The open sheet, one at a time. */
  librarySheet: LibrarySheet = ''
  libraryTab: LibraryTab = 'assets'
  selectMode = false
  currentAsset: AssetRecord | undefined = undefined
  /** The group or role being edited or deleted; none while creating one. */
  editingGroup: ProjectGroup | undefined = undefined
  editingRole: ProjectRole | undefined = undefined
  pendingDeleteIds: number[] = []
  previewAddress = ''
  previewLoading = false
  pageError = ''
  /** What the open sheet asked for is under way. */
  acting = false
  readonly previews: AssetPreviews
  readonly #latestSheet = new Latest()

  constructor(readonly collections: CollectionsStore) {
    super()
    this.previews = new AssetPreviews(collections.library)
  }

  /** Nothing may be written now. */
  get locked() {
    return this.acting || this.collections.busy
  }

  get error() {
    return this.pageError || this.collections.error
  }

  /** The loaded kind, or that of the one asset acted on. */
  get kind() {
    const { library, selectedAssets } = this.collections
    const single = selectedAssets.length ? undefined : this.currentAsset
    return single?.kind || library.assets.filter || 'video'
  }

  start() {
    // What was ticked at an earlier visit must not be acted on unseen.
    this.collections.selectedAssets = []
    this.collections.library.assets.filter ||= 'video'
    return this.reload()
  }

  reload = async () => {
    const { collections } = this
    if (!collections.library.session().owner) return
    await Promise.all([collections.library.assets.search(), collections.loadScope()])
  }

  chooseKind(kind: string) {
    this.collections.selectedAssets = []
    return this.collections.library.assets.search(undefined, kind)
  }

  chooseGroup(id?: number) {
    this.close()
    this.libraryTab = 'assets'
    this.selectMode = false
    return this.collections.group(id)
  }

  showTab(tab: LibraryTab) {
    this.libraryTab = tab
    this.#mendScope()
  }

  toggleSelectMode() {
    this.selectMode = !this.selectMode
    this.collections.selectedAssets = []
  }

  /** Ticks every listed asset, or unticks them when all are ticked; ticks that are not listed stay. */
  toggleAllOnPage() {
    const { library, selectedAssets } = this.collections
    const listed = library.assets.records.map(({ id }) => id)
    const all = listed.every((id) => selectedAssets.includes(id))
    this.collections.selectedAssets = all
      ? selectedAssets.filter((id) => !listed.includes(id))
      : [...new Set([...selectedAssets, ...listed])]
  }

  loadPreviews = async () => {
    try {
      await this.previews.load(this.collections.library.assets.records)
    } catch (error) {
      this.pageError = messageOf(error)
    }
  }

  open(sheet: LibrarySheet) {
    this.#latestSheet.drop()
    this.pageError = ''
    this.librarySheet = sheet
    if (sheet) this.#mendScope()
  }

  openFor(sheet: LibrarySheet, asset: AssetRecord) {
    this.currentAsset = asset
    this.open(sheet)
  }

  close = () => this.open('')

  dismissError() {
    this.pageError = ''
    this.collections.error = ''
  }

  openDelete(assetIds: number[]) {
    this.pendingDeleteIds = [...assetIds]
    this.open('delete')
  }

  /** Opens at once with what the list knows; the full record and the preview follow. */
  openDetail = async (asset: AssetRecord) => {
    this.openFor('detail', asset)
    const current = this.#latestSheet.follow()
    this.previewAddress = ''
    this.previewLoading = true
    await this.attempt(async () => {
      const detail = await this.collections.assetDetail(asset.id)
      const address = await this.collections.assetUrl(detail)
      if (!current()) return
      this.currentAsset = detail
      this.previewAddress = address
    }, current)
    if (current()) this.previewLoading = false
  }

  /** Runs an action of the page; its failure shows if it still matters then. Tells whether it went well. */
  async attempt(action: () => Promise<unknown>, matters = () => true) {
    this.pageError = ''
    try {
      await action()
      return true
    } catch (error) {
      if (matters()) this.pageError = messageOf(error)
      // What the service refuses may be long gone from the library, and should go from the list too.
      if (isRefusal(error)) void this.reload()
      return false
    }
  }

  /** Does what the open sheet is for, once, and closes it. Tells whether it was still open then. */
  async submit(action: () => Promise<unknown>) {
    if (this.acting) return false
    const stillOpen = this.#latestSheet.follow()
    this.acting = true
    const done = await this.attempt(action)
    this.acting = false
    if (!done || !stillOpen()) return false
    this.close()
    return true
  }

  /** Groups and roles that could not be loaded before may be needed now. */
  #mendScope() {
    if (this.collections.error) void this.collections.loadScope()
  }
}
