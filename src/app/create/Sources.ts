import type { NormalizedRegion } from '@/services/tasks/TaskForm'
import { isRefusal } from '@/session/isRefusal'
import { mediaInfoFromAsset, mediaRejection } from '@/session/mediaConstraints'
import type { AssetRecord, MediaConstraint, MediaInfo } from '@/session/records'
import type { TaskFields } from '@/session/taskQuoteBody'
import { ERASE, HEAD_SWAP, PERSON_SWAP, TRANSLATIONS } from '@/session/taskTypes'
import { Feature } from '../Feature'

const SWAP_LIMIT: MediaConstraint = {
  formats: ['mp4', 'mov'],
  maxSizeMB: 200,
  minDuration: 1,
  maxDuration: 600,
  maxWidth: 4096,
  maxHeight: 4096,
  replacement: true,
}

/** The source videos of the create screen, and the regions drawn on them. */
export class Sources extends Feature {
  get videoMaxCount() {
    const { batch, taskForm } = this.app.models
    return batch.maxCount(taskForm.taskType)
  }

  get videoConstraint() {
    return this.constraintOf(this.app.models.taskForm.payload())
  }

  /** What a source video has to meet for a task. */
  constraintOf({ taskType: type, subtitleRemoval }: TaskFields): MediaConstraint {
    const taskType = Number(type)
    if ([HEAD_SWAP, PERSON_SWAP].includes(taskType)) return SWAP_LIMIT
    const limits = this.app.models.batch.limitsOf(taskType)
    const translation = TRANSLATIONS.includes(taskType)
    const erases = taskType === ERASE || (translation && subtitleRemoval === 1)
    return {
      formats: ['mp4', 'mov', 'm4v'],
      maxSizeMB: limits?.size || Infinity,
      minDuration: translation ? 5 : 0,
      maxDuration: limits?.duration ? limits.duration / 1000 : undefined,
      ...(erases && { maxWidth: 1920, maxHeight: 1080 }),
    }
  }

  /** Refuses a medium that breaks the constraint, with the reason in the user's words. */
  check = (media: MediaInfo, constraint: MediaConstraint) => {
    const rejection = mediaRejection(media, constraint)
    if (rejection) throw new Error(this.app.message(rejection.key, rejection.params))
  }

  checkAsset = (asset: AssetRecord, constraint = this.videoConstraint) =>
    this.check(mediaInfoFromAsset(asset), constraint)

  /** What the form needs of the service, and the video of an interrupted task. */
  load = async () => {
    const { languages, models, quotes, runner } = this.app
    const { batch, collections, personSwap, taskForm } = models
    const price = async () => {
      const unpriced = taskForm.isGenerated && !personSwap.models.length
      await Promise.all([this.restoreVideo(), unpriced && personSwap.load()])
      await quotes.ensure()
    }
    await Promise.all([
      collections.loadScope(),
      runner.background(languages.loadLanguageOptions),
      runner.background(() => batch.loadLimits()),
      price(),
    ])
  }

  choose = async () => {
    const { models, quotes, runner } = this.app
    const { batch, flow } = models
    if (!this.#takesVideos()) return
    await runner.runAction(async () => {
      await batch.loadLimits()
      if (this.app.state.page !== 'create') return
      await flow.choose((video) => this.check(video, this.videoConstraint))
      this.#takeBatch([])
      this.#beginVideo()
      await quotes.estimate()
    })
  }

  upload = () =>
    this.app.runner.runAction(async () => {
      const { models, quotes } = this.app
      const { batch, collections, flow, taskForm } = models
      await batch.loadLimits()
      if (flow.video) this.check(flow.video, this.videoConstraint)
      await flow.upload()
      quotes.resetQuote()
      const id = flow.recovery?.assetId ?? 0
      // The video is known well enough without the library's description of it.
      const load = () => collections.assetDetail(id).catch(() => null)
      const asset = await taskForm.choices.fetch('videos', load)
      if (asset === undefined) return
      this.#takeBatch(asset ? [asset] : [])
      await quotes.estimate()
    }, 'imported')

  pickLibrary = async () => {
    const { models, runner, state } = this.app
    if (!this.#takesVideos()) return
    await runner.runAction(async () => {
      await models.batch.loadLimits()
      if (state.page === 'create') state.assetPicker = 'video'
    })
  }

  selectVideoAssets = (assets: AssetRecord[]) => this.app.runner.runAction(() => this.useVideos(assets))

  /** Takes library videos as the sources, which may have to wait for the limits that they must meet. */
  async useVideos(assets: AssetRecord[]) {
    const { models, quotes, resume } = this.app
    const { batch, taskForm } = models
    if (resume.unfinished) throw new Error('SUBMIT_UNKNOWN')
    if (this.working) throw new Error('BUSY')
    if (!batch.videoLimits) {
      this.forgetVideos()
      const known = await taskForm.choices.fetch('videos', () => batch.loadLimits().then(() => true))
      if (!known) return
    }
    for (const asset of assets) this.checkAsset(asset)
    batch.setAssets(assets, taskForm.taskType)
    this.#takeVideos(assets)
    await quotes.estimate()
  }

  /** Shows the videos again that were chosen before the app was closed. */
  restoreVideo = async () => {
    const { batch, collections, flow, personSwap } = this.app.models
    const { recovery, video } = flow
    if (video || !recovery?.assetId || recovery.taskId) return
    await this.app.runner.background(async () => {
      const ids = new Set([recovery.assetId, ...personSwap.pendingVideos])
      const assets = await Promise.all([...ids].map((id) => collections.assetDetail(id))).catch(
        (error: unknown) => {
          if (!isRefusal(error) || this.locked) throw error
        },
      )
      if (flow.video || flow.recovery?.assetId !== recovery.assetId) return
      // The video has left the library, and nothing was sent for it.
      if (!assets) return flow.startDraft()
      if (!batch.assets.some(({ id }) => id === recovery.assetId)) batch.assets = assets
      flow.reuseAsset(assets[0]!)
    })
    void this.#loadAddress().catch(() => {})
  }

  /** The form's work is being uploaded or sent; until it is done, it keeps its page. */
  get working() {
    const { batch, flow, personSwap } = this.app.models
    return this.app.state.submitting || flow.busy || batch.busy || personSwap.busy
  }

  /** A submission is under way or unresolved, so its sources and options have to stay. */
  get locked() {
    const { batch, flow, personSwap } = this.app.models
    return Boolean(this.working || batch.pending || personSwap.pending || flow.recovery?.submitStarted)
  }

  clearSource = async () => {
    if (!this.locked) await this.app.runner.runAction(() => this.forgetVideos())
  }

  /** Starts over without videos. */
  forgetVideos() {
    this.app.models.flow.startDraft()
    this.#takeBatch([])
    this.#beginVideo()
    this.app.quotes.resetQuote()
  }

  /** Leaves the videos out that have their task already, whether or not the others fit the tool that is open. */
  leaveOut(paid: number[]) {
    const { batch, flow } = this.app.models
    const left = batch.assets.filter(({ id }) => !paid.includes(id))
    if (left.length === batch.assets.length && !paid.includes(flow.recovery?.assetId ?? 0)) return
    this.forgetVideos()
    if (left.length) this.#takeVideos(left)
  }

  previewSource = async () => {
    const { models, runner, state } = this.app
    if (state.sourcePreviewOpen) {
      state.sourcePreviewOpen = false
      return
    }
    await runner.runAction(async () => {
      if (!models.flow.video) return
      await this.#loadAddress()
      if (!models.flow.video?.path) throw new Error('RESULT_NOT_READY')
      state.sourcePreviewOpen = true
    })
  }

  openRegion = async () => {
    const { models, state } = this.app
    if (!state.sourcePreviewOpen) await this.previewSource()
    if (models.flow.video?.path && state.page === 'create') state.regionOpen = true
  }

  applyRegions = async (regions: NormalizedRegion[]) => {
    this.app.models.taskForm.regions = regions
    this.app.state.regionOpen = false
    await this.app.quotes.estimate()
  }

  #takeVideos(assets: AssetRecord[]) {
    this.app.models.flow.useAsset(assets[0]!)
    this.#takeBatch(assets)
    this.#beginVideo()
    void this.#loadAddress().catch(() => {})
  }

  #takeBatch(assets: AssetRecord[]) {
    const { batch, taskForm } = this.app.models
    taskForm.choices.drop('videos')
    batch.assets = assets
    batch.quotes = {}
  }

  /** What was drawn on, shown of or agreed to for another video does not hold for this one. */
  #beginVideo() {
    this.app.models.taskForm.regions = []
    this.app.models.taskForm.portraitAgreed = false
    this.app.state.sourcePreviewOpen = false
  }

  /** A video of the library is played and pictured from a temporary address. */
  async #loadAddress() {
    const { flow, library } = this.app.models
    const { recovery, video } = flow
    if (!video || video.path || !recovery) return
    const urls = await library.mediaUrls([recovery.fileId])
    video.path = urls[String(recovery.fileId)] ?? ''
  }

  /** New videos need a signed-in user whose earlier submission has its outcome. */
  #takesVideos() {
    const { models, resume, state, t } = this.app
    if (!this.app.requireSignIn()) return false
    const free = !resume.unfinished && !models.batch.busy
    if (!free) state.notice = t('pendingHint')
    return free
  }
}
