import { isUserCancelled, USER_CANCELLED } from '@/services/canvas/isUserCancelled'
import { isAudioTaskType } from '@/session/catalog'
import { Latest } from '@/session/Latest'
import type { PagedList } from '@/session/PagedList'
import type { AssetRecord, WorkRecord } from '@/session/records'
import type { AppController } from './AppController'
import type { DetailSource } from './state'

const IMAGE_GENERATION = 21

/** The works and the account, the work that is shown, and what can be done with its result. */
export class Works {
  readonly #latestDetail = new Latest()

  constructor(private readonly app: AppController) {}

  get detailIsImage() {
    return this.app.state.detail?.taskType === IMAGE_GENERATION
  }

  get detailIsAudio() {
    const { detail } = this.app.state
    return Boolean(detail && isAudioTaskType(detail.taskType))
  }

  openWork = async (work: WorkRecord) => {
    const { navigation, state } = this.app
    state.detail = work
    state.detailSource = 'result'
    state.detailError = ''
    state.detailUrl = ''
    navigation.go('detail')
    await this.refreshDetail()
  }

  openTaskId = (taskId: number) =>
    this.app.runner.run(async () => this.openWork(await this.app.models.library.work(taskId)))

  refreshDetail = async () => {
    const { models, runner, state } = this.app
    const { library, flow } = models
    const id = state.detail?.id
    if (!id) return
    const current = this.#latestDetail.begin()
    state.detailLoading = true
    try {
      const work = await library.work(id)
      if (!current()) return
      state.detail = { ...state.detail!, ...work }
      library.works.update(work)
      if (flow.recovery?.taskId === id) flow.task = { ...work, ...taskTexts(work) }
      const shown = state.detailUrl || this.detailIsAudio
      await Promise.all([this.#loadCovers([work]), shown || this.#showMedia(current)])
      if (current()) state.detailError = ''
    } catch (error) {
      if (current()) state.detailError = runner.errorText(error)
    } finally {
      if (current()) state.detailLoading = false
      runner.schedule()
    }
  }

  /** Plays the sound of a speech work; a second tap stops it. */
  previewDetail = async () => {
    const { audition, models, state } = this.app
    const { detail } = state
    if (!detail) return
    if (state.playingVoice === `task:${detail.id}`) return audition.stop()
    await this.#withDetail(async (current) => {
      const { url } = await models.library.result(detail.id)
      if (current()) audition.playWork(detail.id, '', url)
    })
  }

  setDetailSource = async (source: DetailSource) => {
    const { state } = this.app
    if (!state.detail) return
    state.detailSource = source
    state.detailUrl = ''
    await this.#withDetail((current) => this.#showMedia(current))
  }

  /** Cancels or repeats the speaker-role step of the work shown. */
  castAction = (kind: 'cancel' | 'rescan') =>
    this.app.runner.run(async () => {
      const { models, navigation, state } = this.app
      if (!state.detail) return
      await models.library.api(`/task/${state.detail.id}/cast-${kind}`, 'POST')
      await (kind === 'rescan' ? navigation.returnHome() : this.refreshDetail())
    })

  saveDetail = async () => {
    const { glue, models, state } = this.app
    const { detail } = state
    if (!detail || state.detailLoading) return
    await this.#withDetail(async (current) => {
      const result = await models.library.result(detail.id)
      if (!current()) return
      await this.#save(detail, result)
      glue.say(isAudioTaskType(detail.taskType) ? 'audioShared' : 'saved')
    })
  }

  /** Saves a listed work's result; its failure goes back to the works screen in readable words. */
  downloadWork = async (work: WorkRecord) => {
    const { models, runner } = this.app
    try {
      await this.#save(work, await models.library.result(work.id))
    } catch (error) {
      throw isUserCancelled(error) ? error : new Error(runner.errorText(error))
    }
  }

  loadWorks = () => this.#listWorks((works) => works.search())

  moreWorks = () => this.#listWorks((works) => works.more())

  openWorks = async () => {
    if (!this.app.signedIn()) return
    this.resetScope()
    this.app.navigation.go('works')
    await this.loadWorks()
  }

  /** Shows the works made from one asset. */
  assetWorks = async (asset: AssetRecord) => {
    const { models, navigation, state } = this.app
    this.resetScope()
    models.library.workScope.assetId = asset.id
    models.library.workScope.projectId = asset.projectId ?? undefined
    state.workScopeName = asset.name
    navigation.go('works')
    await this.loadWorks()
  }

  loadAccount = async () => {
    const { models, runner, state } = this.app
    state.accountError = ''
    try {
      await models.library.account()
    } catch (error) {
      state.accountError = runner.errorText(error)
    }
  }

  checkin = () => this.app.runner.run(() => this.app.models.library.checkin(), 'checked')

  loadAssets = async () => {
    const { collections, library } = this.app.models
    await library.assets.search()
    await collections.loadScope()
  }

  /** Home shows the latest works, whatever the works screen was last narrowed to. */
  showRecent() {
    const { flow } = this.app.models
    if (this.resetScope() && flow.owner) void this.loadWorks()
  }

  /** Takes every filter off the works list and tells whether there was one. */
  resetScope() {
    const { models, state } = this.app
    const { library } = models
    const { taskTypes, createTimeStart, projectId, assetId, product } = library.workScope
    const { keyword, filter } = library.works
    const narrowed = Boolean(
      taskTypes.length || createTimeStart || projectId || assetId || product || keyword || filter,
    )
    library.workScope = { taskTypes: [], createTimeStart: '', createTimeEnd: '' }
    library.works.keyword = ''
    library.works.filter = ''
    state.workScopeName = ''
    return narrowed
  }

  /** Late answers of the detail screen no longer count. */
  leaveDetail() {
    this.#latestDetail.drop()
    this.app.state.detailUrl = ''
    this.app.state.detailLoading = false
  }

  /** The list tells of its own failure; the covers would only repeat it. */
  async #listWorks(load: (works: PagedList<WorkRecord>) => Promise<void>) {
    const { works } = this.app.models.library
    await load(works)
    if (!works.error) await this.app.runner.background(() => this.#loadCovers(works.records))
  }

  async #loadCovers(works: WorkRecord[]) {
    const { models, state } = this.app
    const ids = works.flatMap((work) => work.coverS3Id || [])
    if (ids.length) Object.assign(state.covers, await models.library.mediaUrls(ids))
  }

  /** Runs an action on the work shown, whose buttons wait meanwhile. */
  async #withDetail(action: (current: () => boolean) => Promise<void>) {
    const { runner, state } = this.app
    const current = this.#latestDetail.follow()
    state.detailLoading = true
    await runner.run(() => action(current))
    if (current()) state.detailLoading = false
  }

  /** Loads the address of the chosen media, unless another choice came first. */
  async #showMedia(current: () => boolean) {
    const { state } = this.app
    const { detail, detailSource } = state
    const url = await this.#mediaAddress(detail!, detailSource)
    if (current() && state.detailSource === detailSource) state.detailUrl = url
  }

  /** The address of a work's result or of the video it was made from; empty when there is none. */
  async #mediaAddress({ id, status, originalFileS3Id }: WorkRecord, source: DetailSource) {
    const { library } = this.app.models
    if (source === 'result') return status === 1 ? (await library.result(id)).url : ''
    if (!originalFileS3Id) return ''
    return (await library.mediaUrls([originalFileS3Id]))[String(originalFileS3Id)] ?? ''
  }

  /** Saves a result where the phone keeps such files. */
  async #save({ taskType }: WorkRecord, { url, name }: { url: string; name: string }) {
    const { platform, t } = this.app
    if (isAudioTaskType(taskType)) {
      if (!platform.exportAudio) throw new Error(t('exportAudioPending'))
      if (!(await platform.exportAudio(url, name))) throw new Error(USER_CANCELLED)
    } else if (taskType === IMAGE_GENERATION) {
      if (!platform.saveImage) throw new Error('EXPORT_UNAVAILABLE')
      await platform.saveImage(url, name)
    } else {
      await platform.saveVideo(url, name)
    }
  }
}

/** The workbench keeps plain values where the work has none. */
function taskTexts({ progress, errorMessage }: WorkRecord) {
  return { progress: progress ?? undefined, errorMessage: errorMessage ?? undefined }
}
