import { isLocalMedia } from '@/platform/mediaFiles'
import type { NormalizedRegion } from '@/services/tasks/TaskForm'
import { isRefusal } from '@/session/isRefusal'
import { mediaInfoFromAsset, mediaRejection } from '@/session/mediaConstraints'
import type { AssetRecord, MediaConstraint, MediaInfo } from '@/session/records'
import { ERASE, TRANSLATIONS } from '@/session/taskTypes'
import { Feature } from '../Feature'
import type { KeptForm } from './keepForm'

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

  /** What a source video has to meet for the task. */
  get videoConstraint(): MediaConstraint {
    const { batch, taskForm } = this.app.models
    const { isGenerated, removeSubtitle, taskType } = taskForm
    if (isGenerated) return SWAP_LIMIT
    const limits = batch.limitsOf(taskType)
    const translation = TRANSLATIONS.includes(taskType)
    const erases = taskType === ERASE || (translation && removeSubtitle)
    return {
      formats: ['mp4', 'mov', 'm4v'],
      maxSizeMB: limits?.size || Infinity,
      minDuration: translation ? 5 : 0,
      maxDuration: limits?.duration ? limits.duration / 1000 : undefined,
      ...(erases && { maxWidth: 1920, maxHeight: 1080 }),
    }
  }

  /** Refuses a medium that breaks the constraint, with the reason in the user's words. */
  check = (media: MediaInfo, constraint = this.videoConstraint, subject = '') => {
    const rejection = mediaRejection(media, constraint)
    if (rejection) throw new Error(subject + this.app.message(rejection.key, rejection.params))
  }

  /** Of several videos, the one that the task can't take is named. */
  #checkAssets(assets: AssetRecord[]) {
    for (const asset of assets) {
      const subject = assets.length > 1 ? `${asset.name}: ` : ''
      this.check(mediaInfoFromAsset(asset), this.videoConstraint, subject)
    }
  }

  /** Refuses what was chosen when the task can't take it. */
  checkVideos() {
    const { batch, flow, taskForm } = this.app.models
    batch.checkCount(Math.max(1, batch.assets.length), taskForm.taskType)
    this.#checkAssets(batch.assets)
    if (!batch.assets.length && flow.video) this.check(flow.video)
  }

  /** What the form needs of the service, and the video of an interrupted task. */
  load = async () => {
    const { languages, models, quotes, runner, state } = this.app
    await Promise.all([
      models.collections.loadScope(),
      runner.background(languages.loadLanguageOptions),
      // A price that was asked for meanwhile may be about to be confirmed.
      !state.quote && !state.quoteLoading && quotes.estimate(),
    ])
  }

  choose = () =>
    this.#withLimits(async () => {
      await this.app.models.flow.choose((video) => this.check(video))
      await this.#begin([])
    })

  pickLibrary = () => this.#withLimits(() => (this.app.state.assetPicker = 'video'))

  upload = () =>
    this.app.runner.runAction(async () => {
      const { models, quotes } = this.app
      await models.batch.loadLimits()
      this.checkVideos()
      await models.flow.upload()
      await quotes.estimate()
    }, 'imported')

  /**
   * Takes library videos as the sources, which may have to wait for the limits that they must meet. When they are refused,
   * those before them stay.
   */
  selectVideoAssets = (assets: AssetRecord[]) =>
    this.app.runner.runAction(async () => {
      const { models, quotes, state } = this.app
      const { batch, flow, taskForm } = models
      if (this.locked) throw new Error('SUBMIT_UNKNOWN')
      try {
        if (!batch.videoLimits) {
          // Meanwhile, those before can't be paid.
          quotes.resetQuote()
          const known = await taskForm.choices.fetch('videos', () => batch.loadLimits().then(() => true))
          if (!known) return
        }
        // Such as with a portrait that was chosen meanwhile.
        if (flow.busy) throw new Error('BUSY')
        this.#checkAssets(assets)
        batch.setAssets(assets, taskForm.taskType)
      } catch (error) {
        if (!state.quote) void quotes.estimate()
        throw error
      }
      await this.startOver(assets)
    })

  /** Asks the library for what was chosen before the app was closed, or has just been uploaded. */
  async describe(current: () => boolean) {
    const { places } = this.app
    const { batch, flow, library, taskForm } = this.app.models
    const { assetId = 0, form, taskId } = flow.recovery ?? {}
    if (!assetId || taskId) return
    // Its videos don't come back without what was chosen for them.
    if (!flow.video && !form) return this.locked ? undefined : this.startOver()
    if (!flow.video || !batch.assets.some(({ id }) => id === assetId)) {
      // The sound and the voice may have been changed or deleted since.
      const { lipAudio, voice } = taskForm
      const chosen: KeptForm = flow.video ? { assets: [] } : { ...(form as KeptForm), lipAudio, voice }
      const ids = new Set([assetId, ...chosen.assets.map(({ id }) => id)])
      const asked = [
        places.ask({ portrait: chosen.portrait }),
        places.ask({ lipAudio: chosen.lipAudio }),
        places.ask({ voice: chosen.voice }),
      ]
      const ask = async (id: number) => {
        const asset = await library.asset(id)
        // One that the library has yet to measure would cost nothing.
        if (!(Number(asset.timeSpan) > 0)) throw new Error('RESULT_NOT_READY')
        return asset
      }
      const details = Promise.all([Promise.all([...ids].map(ask)), ...asked])
      const found = await details.catch(async (error: unknown) => {
        const gone = asked.map((companion) => companion.then(() => false, isRefusal))
        const [, soundGone, voiceGone] = await Promise.all(gone)
        if (!current()) return
        // Something of it has left the library, and nothing was sent for it.
        if (!flow.video && !this.locked && isRefusal(error)) {
          if (soundGone) taskForm.lipAudio = undefined
          if (voiceGone) taskForm.voice = undefined
          return this.startOver()
        }
        // All but a swap can be priced without the library's description of a new video.
        if (!flow.video || taskForm.isGenerated) throw error
      })
      if (!found || !current()) return
      const [assets, portrait] = found
      batch.assets = assets
      // One that was chosen meanwhile is newer.
      taskForm.portrait ??= portrait
    }
    flow.reuseAsset(batch.assets.find(({ id }) => id === assetId)!)
    if (!flow.video?.path) void this.#loadAddress().catch(() => {})
  }

  /** The form's work is being uploaded or sent; until it is done, it keeps its page. */
  get working() {
    const { batch, flow, personSwap } = this.app.models
    return this.app.state.submitting || flow.busy || batch.busy || personSwap.busy
  }

  /** A submission is under way or unresolved, so its sources and options have to stay. */
  get locked() {
    return this.working || this.app.resume.unfinished
  }

  clearSource = async () => {
    if (!this.locked) await this.app.runner.runAction(() => this.startOver())
  }

  /** Starts over with videos of the library, or without any. */
  startOver(assets: AssetRecord[] = []) {
    const { flow } = this.app.models
    if (assets.length) flow.useAsset(assets[0]!)
    else flow.startDraft()
    return this.#begin(assets)
  }

  /** Leaves the videos out that have their task already, whether or not the others fit the tool that is open. */
  async leaveOut(paid: number[]) {
    const { batch, flow, taskForm } = this.app.models
    const { drawn } = taskForm
    // What is left of an order that came back without its form is chosen anew.
    const left = flow.recovery?.form ? batch.assets.filter(({ id }) => !paid.includes(id)) : []
    const includesPaid = left.length < batch.assets.length || paid.includes(flow.recovery?.assetId ?? 0)
    const priced = includesPaid ? this.startOver(left) : this.app.quotes.estimate()
    // What was drawn holds for the rest too: drawn anew, an order that may still arrive would be another one.
    if (left.length) taskForm.drawn = drawn
    await priced
  }

  previewSource = () =>
    this.app.runner.runAction(async () => {
      const { models, state } = this.app
      const open = !state.sourcePreviewOpen && models.flow.video !== undefined
      if (!open || (await this.#loadAddress())) state.sourcePreviewOpen = open
    })

  openRegion = () =>
    this.app.runner.runAction(async () => {
      const { state } = this.app
      if ((await this.#loadAddress()) && state.page === 'create' && !this.locked)
        state.sourcePreviewOpen = state.regionOpen = true
    })

  applyRegions = async (regions: NormalizedRegion[]) => {
    this.app.models.taskForm.regions = regions
    this.app.state.regionOpen = false
    await this.app.quotes.estimate()
  }

  /** Lets new videos be chosen once their limits are known, unless an earlier submission waits for its outcome. */
  #withLimits(choose: () => unknown) {
    return this.app.runner.runAction(async () => {
      const { models, state } = this.app
      if (!this.app.requireSignIn()) return
      if (this.locked) throw new Error('SUBMIT_UNKNOWN')
      await models.batch.loadLimits()
      if (state.page === 'create') await choose()
    })
  }

  /** Prices other videos. */
  #begin(assets: AssetRecord[]) {
    const { models, quotes, state } = this.app
    const { batch, taskForm } = models
    taskForm.choices.drop('videos')
    taskForm.forgetVideos()
    state.sourcePreviewOpen = state.regionOpen = false
    batch.assets = assets
    return quotes.estimate()
  }

  /**
   * A video of the library is played and pictured from an address that runs out, so each look asks for a new one. False
   * when another video was chosen meanwhile.
   */
  async #loadAddress() {
    const { flow, library } = this.app.models
    const { recovery, video } = flow
    if (!video || !recovery) return false
    const { path } = video
    if (isLocalMedia(path)) return true
    const { fileId } = recovery
    const address = (await library.mediaUrls([fileId]))[String(fileId)]
    if (flow.recovery?.fileId !== fileId) return false
    if (!address) throw new Error('RESULT_NOT_READY')
    // A second tap must not start over what the first one has opened.
    if (video.path === path) video.path = address
    return true
  }
}
