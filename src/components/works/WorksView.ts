import { errorText } from '@/app/errorText'
import { appLocale, lookupText } from '@/i18n/texts'
import { toast } from '@/platform/dialogs'
import { ServiceError } from '@/platform/ServiceError'
import type { CollectionsStore } from '@/services/tasks/CollectionsStore'
import { categoryOfScope } from '@/services/tasks/workFilter'
import { needsEditor } from '@/session/fastResult'
import { isUserCancelled } from '@/session/isUserCancelled'
import { Model } from '@/session/Model'
import type { WorkRecord } from '@/session/records'
import { workDisplayName } from '@/session/workFailures'

export type ViewMode = 'grid' | 'list'

export interface WorkFilters {
  status: string
  start: string
  end: string
  view: ViewMode
}

/** What the works page does outside itself. */
interface Host {
  /** Loads the list again with its filters as they are now. */
  refresh: () => void
  /** Saves the work's result on the phone. */
  download: (work: WorkRecord) => Promise<void>
}

/** What the works page shows at the moment; every visit starts afresh. */
export class WorksView extends Model {
  viewMode: ViewMode = 'grid'
  filterSheetOpen = false
  workDialog: '' | 'menu' | 'delete' | 'retry' = ''
  /** The work that the dialog is about. */
  dialogWork: WorkRecord | undefined = undefined
  pageError = ''
  batchDownloading = false
  batchDone = 0
  batchTotal = 0
  /** Works that were to be saved, but can only be exported in the editor. */
  editedWorks: WorkRecord[] = []
  #left = false

  constructor(
    readonly collections: CollectionsStore,
    private readonly host: Host,
  ) {
    super()
  }

  get list() {
    return this.collections.library.works
  }

  get scope() {
    return this.collections.library.workScope
  }

  get activeCategory() {
    return categoryOfScope(this.scope)
  }

  /** The filters of the sheet that are set; the category has its own place. */
  get activeFilterCount() {
    return Number(Boolean(this.list.filter)) + Number(Boolean(this.scope.createTimeStart))
  }

  /** Only the works of one asset or one group are listed. */
  get isScoped() {
    return Boolean(this.scope.assetId || this.scope.projectId)
  }

  selectCategory(taskTypes: number[] = [], product = '') {
    Object.assign(this.scope, { taskTypes, product })
    this.collections.selectedWorks = []
    this.host.refresh()
  }

  applyFilters({ status, start, end, view }: WorkFilters) {
    this.viewMode = view
    this.filterSheetOpen = false
    this.collections.selectedWorks = []
    this.list.filter = status
    this.#setRange(start, end)
  }

  clearScope() {
    Object.assign(this.scope, { assetId: undefined, projectId: undefined })
    this.host.refresh()
  }

  clearStatus() {
    this.list.filter = ''
    this.host.refresh()
  }

  clearRange() {
    this.#setRange('', '')
  }

  clearAllFilters() {
    this.collections.library.clearWorkFilters()
    this.host.refresh()
  }

  openDialog(dialog: 'menu' | 'delete' | 'retry', work: WorkRecord) {
    this.pageError = ''
    this.dialogWork = work
    this.workDialog = dialog
  }

  closeDialog() {
    this.workDialog = ''
  }

  /** Runs an action of the page; its failure shows in the error line. */
  async runGuarded(action: () => Promise<unknown>) {
    this.pageError = ''
    try {
      await action()
    } catch (error) {
      this.#report(error)
    }
  }

  download(work: WorkRecord) {
    return this.runGuarded(() => this.#save(work))
  }

  confirmDelete() {
    return this.#confirm(async (work) => {
      try {
        await this.collections.deleteWork(work)
      } catch (error) {
        // The list is out of date: the work may be gone since a reply that was lost.
        if (error instanceof ServiceError) this.host.refresh()
        throw error
      }
      // The loaded works are gone, and further pages wait.
      if (!this.list.records.length && this.list.total) this.host.refresh()
    })
  }

  confirmRetry() {
    return this.#confirm(async (work) => {
      await this.collections.retryWork(work)
      toast(lookupText('submitDone', appLocale.value))
      this.host.refresh()
    })
  }

  /** Saves the selected works one by one; the first that fails ends it and is named. */
  async downloadSelected() {
    if (this.batchDownloading) return
    const { library, selectedWorks } = this.collections
    const listed = this.list.records.filter(({ id }) => selectedWorks.includes(id))
    // A search may have taken others off the list.
    const ids = new Set([...listed.map(({ id }) => id), ...selectedWorks])
    this.pageError = ''
    this.batchDownloading = true
    this.batchDone = 0
    this.batchTotal = ids.size
    for (const id of ids) {
      let work = listed.find((known) => known.id === id)
      try {
        work ??= await library.work(id)
        await this.#save(work)
      } catch (error) {
        this.#report(error, `${work ? workDisplayName(work, appLocale.value) : `#${id}`}: `)
        break
      }
      this.batchDone++
    }
    this.batchDownloading = false
  }

  /** An edited work waits for the editor, and holds up no other. */
  async #save(work: WorkRecord) {
    try {
      await this.host.download(work)
      toast(lookupText('saved', appLocale.value))
    } catch (error) {
      if (!needsEditor(error)) throw error
      this.editedWorks.push(work)
      if (this.#left) toast(`${workDisplayName(work, appLocale.value)}: ${errorText(error, appLocale.value)}`)
    }
  }

  /** The page is gone, so what fails from now on is told in a toast. */
  leave() {
    this.#left = true
  }

  #setRange(start: string, end: string) {
    Object.assign(this.scope, { createTimeStart: start, createTimeEnd: end })
    this.host.refresh()
  }

  /** Does what the open dialog asks for, and closes it unless another work's dialog has taken its place. */
  async #confirm(action: (work: WorkRecord) => Promise<void>) {
    const work = this.dialogWork
    if (!work) return
    await this.runGuarded(async () => {
      await action(work)
      if (this.dialogWork?.id === work.id) this.closeDialog()
    })
    // There is one work less now, or one more.
    void this.collections.loadWorkKpi().catch(() => {})
  }

  #report(error: unknown, subject = '') {
    if (isUserCancelled(error)) return
    this.pageError = subject + errorText(error, appLocale.value)
    if (this.#left) toast(this.pageError)
  }
}
