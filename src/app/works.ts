import { Latest } from '@/session/Latest'
import type { AssetRecord, WorkRecord } from '@/session/records'
import { isAudioTaskType } from './catalog'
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
    state.detailError = ''
    try {
      const work = await library.work(id)
      if (!current()) return
      state.detail = { ...state.detail!, ...work }
      if (flow.recovery?.taskId === id) flow.task = { ...work, ...taskTexts(work) }
      if (work.coverS3Id) {
        const covers = await library.mediaUrls([work.coverS3Id])
        if (current()) Object.assign(state.covers, covers)
      }
      const wanted = () => current() && state.detailSource === 'result' && !state.detailUrl
      if (work.status === 1 && !isAudioTaskType(work.taskType) && wanted()) {
        const { url } = await library.result(id)
        if (wanted()) state.detailUrl = url
      }
    } catch (error) {
      if (current()) state.detailError = runner.errorText(error)
    } finally {
      if (current()) state.detailLoading = false
      runner.schedule()
    }
  }

  /** Loads the result's address; the sound of a speech work plays, and a second tap stops it. */
  previewDetail = async () => {
    const { audition, models, runner, state } = this.app
    const { detail } = state
    if (!detail) return
    if (this.detailIsAudio && state.playingVoice === `task:${detail.id}`) return audition.stop()
    const current = this.#latestDetail.follow()
    state.detailLoading = true
    await runner.run(async () => {
      const { url } = await models.library.result(detail.id)
      if (!current()) return
      state.detailUrl = url
      if (this.detailIsAudio) audition.playWork(detail.id, '', url)
    })
    if (current()) state.detailLoading = false
  }

  setDetailSource = (source: DetailSource) =>
    this.app.runner.run(async () => {
      const { models, state } = this.app
      const { detail } = state
      if (!detail) return
      state.detailSource = source
      state.detailUrl = ''
      if (source === 'original' && detail.originalFileS3Id) {
        const urls = await models.library.mediaUrls([detail.originalFileS3Id])
        const still = state.detail?.id === detail.id && state.detailSource === source
        if (still) state.detailUrl = urls[String(detail.originalFileS3Id)] ?? ''
      }
      if (source === 'result' && detail.status === 1) await this.previewDetail()
    })

  /** Cancels or repeats the speaker-role step of the work shown. */
  castAction = (kind: 'cancel' | 'rescan') =>
    this.app.runner.run(async () => {
      const { models, navigation, state } = this.app
      if (!state.detail) return
      await models.library.api(`/task/${state.detail.id}/cast-${kind}`, 'POST')
      await (kind === 'rescan' ? navigation.returnHome() : this.refreshDetail())
    })

  saveDetail = async () => {
    const { models, runner, state } = this.app
    const { detail } = state
    if (!detail || state.detailLoading) return
    const current = this.#latestDetail.follow()
    state.detailLoading = true
    await runner.run(async () => {
      const result = await models.library.result(detail.id)
      if (!current()) return
      await this.#save(detail, result)
    }, '')
    if (current()) state.detailLoading = false
  }

  /** Saves a listed work's result; its failure goes back to the works screen. */
  downloadWork = async (work: WorkRecord) => {
    const { models, platform, t } = this.app
    const { url, name } = await models.library.result(work.id)
    if (isAudioTaskType(work.taskType)) {
      if (!platform.exportAudio) throw new Error(t('exportAudioPending'))
      if (!(await platform.exportAudio(url, name))) throw new Error('USER_CANCELLED')
    } else if (work.taskType === IMAGE_GENERATION) {
      await this.#saveImage(url, name)
    } else {
      await platform.saveVideo(url, name)
    }
  }

  loadWorks = async () => {
    await this.app.models.library.works.search()
    await this.app.runner.background(this.#loadCovers)
  }

  moreWorks = async () => {
    await this.app.models.library.works.more()
    await this.app.runner.background(this.#loadCovers)
  }

  openWorks = async () => {
    const { models, navigation, state } = this.app
    if (!models.flow.owner) {
      state.showLogin = true
      return
    }
    this.resetScope()
    navigation.go('works')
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

  #loadCovers = async () => {
    const { models, state } = this.app
    const ids = models.library.works.records.flatMap((work) => work.coverS3Id || [])
    if (ids.length) Object.assign(state.covers, await models.library.mediaUrls(ids))
  }

  async #save(work: WorkRecord, { url, name }: { url: string; name: string }) {
    const { glue, platform } = this.app
    if (isAudioTaskType(work.taskType)) {
      if (!platform.exportAudio) throw new Error('WEB_EDITOR_REQUIRED')
      if (await platform.exportAudio(url, name)) glue.say('audioShared')
      return
    }
    if (work.taskType === IMAGE_GENERATION) await this.#saveImage(url, name)
    else await platform.saveVideo(url, name)
    glue.say('saved')
  }

  async #saveImage(url: string, name: string) {
    const { saveImage } = this.app.platform
    if (!saveImage) throw new Error('EXPORT_UNAVAILABLE')
    await saveImage(url, name)
  }
}

/** The workbench keeps plain values where the work has none. */
function taskTexts({ progress, errorMessage }: WorkRecord) {
  return { progress: progress ?? undefined, errorMessage: errorMessage ?? undefined }
}
