import { languageDisplayName } from '@/i18n/languages'
import { isOcrLanguage } from '@/services/tasks/ocrLanguages'
import type { NormalizedRegion } from '@/services/tasks/TaskForm'
import {
  LIP_AUDIO_LIMIT,
  mediaInfoFromAsset,
  mediaRejection,
  PORTRAIT_LIMIT,
} from '@/session/mediaConstraints'
import type { AssetRecord, MediaConstraint, MediaInfo, VoiceRecord } from '@/session/records'
import type { AppController } from './AppController'
import type { FaceMode } from './state'

interface LanguageOption {
  value: string
  name: string
}

type LanguageList = 'original' | 'target'

const SWAPS = [25, 26]
const TRANSLATIONS = [1, 13, 17]
const ERASE = 12
const FACE_TASK_TYPES: Record<FaceMode, number> = { face: 15, head: 25, person: 26 }
const SWAP_LIMIT: MediaConstraint = {
  formats: ['mp4', 'mov'],
  maxSizeMB: 200,
  minDuration: 1,
  maxDuration: 600,
  maxWidth: 4096,
  maxHeight: 4096,
  replacement: true,
}

/** What the create screen works on: its source videos, portrait, sound, voice, regions and languages. */
export class Sources {
  #languages: Record<LanguageList, LanguageOption[]> = { original: [], target: [] }

  constructor(private readonly app: AppController) {}

  get taskType() {
    const { models, state } = this.app
    if (state.selectedTool.key === 'translate') return models.taskForm.taskType
    if (state.selectedTool.key === 'face') return FACE_TASK_TYPES[state.faceMode]
    return state.selectedTool.code
  }

  get videoMaxCount() {
    return this.app.models.batch.maxCount(this.taskType)
  }

  /** What a source video has to meet for the task. */
  get videoConstraint(): MediaConstraint {
    const { taskType } = this
    if (SWAPS.includes(taskType)) return SWAP_LIMIT
    const { batch, taskForm } = this.app.models
    const limits = batch.videoLimits?.limits[String(taskType)] ?? batch.videoLimits?.defaultLimit
    const translation = TRANSLATIONS.includes(taskType)
    const erases = taskType === ERASE || (translation && taskForm.removeSubtitle)
    return {
      formats: ['mp4', 'mov', 'm4v'],
      maxSizeMB: limits?.size || Infinity,
      minDuration: translation ? 5 : 0,
      maxDuration: limits?.duration ? limits.duration / 1000 : undefined,
      ...(erases && { maxWidth: 1920, maxHeight: 1080 }),
    }
  }

  /** The open language list, named for the user. */
  get languageOptions() {
    const { models, state } = this.app
    const list = state.languagePicker === 'original' ? 'original' : 'target'
    const readable = list === 'original' && models.taskForm.subtitleSource === 'screen'
    return this.#languages[list]
      .filter((option) => !readable || isOcrLanguage(option.value))
      .map((option) => ({ value: option.value, name: this.#languageLabel(option.value, option.name) }))
  }

  langName = (code: string, list: LanguageList) =>
    this.#languageLabel(code, this.#languages[list].find((option) => option.value === code)?.name ?? code)

  selectLanguage = (code: string) => {
    const { models, quotes, state } = this.app
    if (state.languagePicker === 'original') models.taskForm.originalLang = code
    else models.taskForm.destLang = code
    state.languagePicker = ''
    void quotes.estimate()
  }

  loadLanguages = async () => {
    const { models, runner, state } = this.app
    if (state.selectedTool.key !== 'translate') return
    await runner.run(async () => {
      const [original, target] = await Promise.all(
        [2, 3].map((type) => models.library.api<LanguageOption[]>(`/common/option/video?type=${type}`)),
      )
      this.#languages = { original: original!, target: target! }
    })
  }

  /** Refuses a medium that breaks the constraint, with the reason in the user's words. */
  check = (media: MediaInfo, constraint: MediaConstraint) => {
    const rejection = mediaRejection(media, constraint)
    if (rejection) throw new Error(this.app.message(rejection.key, rejection.params))
  }

  checkAsset = (asset: AssetRecord, constraint = this.videoConstraint) =>
    this.check(mediaInfoFromAsset(asset), constraint)

  choose = async () => {
    const { models, quotes, runner, state } = this.app
    const { batch, flow } = models
    if (batch.pending || batch.busy) return
    if (!this.#signedIn()) return
    await runner.run(async () => {
      await batch.loadLimits()
      await flow.choose((video) => this.check(video, this.videoConstraint))
      this.#takeBatch([])
      models.taskForm.regions = []
      state.sourcePreviewOpen = false
      await quotes.estimate()
    })
  }

  upload = () =>
    this.app.runner.run(async () => {
      const { models, quotes } = this.app
      const { batch, collections, flow } = models
      await batch.loadLimits()
      if (flow.video) this.check(flow.video, this.videoConstraint)
      await flow.upload()
      quotes.reset()
      if (flow.recovery?.assetId) this.#takeBatch([await collections.assetDetail(flow.recovery.assetId)])
      await quotes.estimate()
    }, 'imported')

  pickLibrary = async () => {
    const { models, runner, state } = this.app
    if (!this.#signedIn()) return
    await runner.run(async () => {
      await models.batch.loadLimits()
      state.videoPickerOpen = true
    })
  }

  selectVideoAssets = (assets: AssetRecord[]) =>
    this.app.runner.run(async () => {
      this.useVideos(assets)
      this.app.state.videoPickerOpen = false
      await this.app.quotes.estimate()
    })

  /** Takes library videos as the sources. */
  useVideos(assets: AssetRecord[]) {
    const { models, state } = this.app
    for (const asset of assets) this.checkAsset(asset)
    models.batch.setAssets(assets, this.taskType)
    state.portraitAgreed = false
    models.flow.useAsset(assets[0]!)
    models.taskForm.regions = []
    state.sourcePreviewOpen = false
  }

  /** Shows the video again that was uploaded before the app was closed. */
  restoreVideo = async () => {
    const { collections, flow } = this.app.models
    const { recovery, video } = flow
    if (video || !recovery?.assetId || recovery.submitStarted) return
    await this.app.runner.background(async () =>
      flow.reuseAsset(await collections.assetDetail(recovery.assetId)),
    )
  }

  /** A submission is under way or unresolved, so its sources have to stay. */
  get locked() {
    const { batch, flow, personSwap } = this.app.models
    const working = flow.busy || batch.busy || personSwap.busy
    return Boolean(working || batch.pending || personSwap.pending || flow.recovery?.submitStarted)
  }

  clearSource = () => {
    const { models, quotes, state } = this.app
    if (this.locked) return
    models.flow.startDraft()
    this.#takeBatch([])
    models.taskForm.regions = []
    state.sourcePreviewOpen = false
    state.portraitAgreed = false
    quotes.reset()
  }

  previewSource = async () => {
    const { models, runner, state } = this.app
    const { flow, library } = models
    if (state.sourcePreviewOpen) {
      state.sourcePreviewOpen = false
      return
    }
    await runner.run(async () => {
      const { video, recovery } = flow
      if (!video) return
      if (!video.path && recovery) {
        const urls = await library.mediaUrls([recovery.fileId])
        video.path = urls[String(recovery.fileId)] ?? ''
      }
      if (!video.path) throw new Error('RESULT_NOT_READY')
      state.sourcePreviewOpen = true
    })
  }

  openRegion = async () => {
    const { models, state } = this.app
    if (!state.sourcePreviewOpen) await this.previewSource()
    if (models.flow.video?.path) state.regionOpen = true
  }

  applyRegions = async (regions: NormalizedRegion[]) => {
    this.app.models.taskForm.regions = regions
    this.app.state.regionOpen = false
    await this.app.quotes.estimate()
  }

  chooseTaskVoice = (voice: VoiceRecord) =>
    this.app.runner.run(async () => {
      const { models, quotes, state } = this.app
      const path = `/timbre/selection/detail?timbreId=${encodeURIComponent(voice.id)}`
      models.taskForm.voice = await models.library.api<VoiceRecord>(path)
      state.voicePickerOpen = false
      await quotes.estimate()
    })

  pickImage = () =>
    this.app.runner.run(async () => {
      const image = await this.app.models.flow.uploadImage((picked) => this.check(picked, PORTRAIT_LIMIT))
      await this.#takePortrait(image.fileId, 0, image.path)
    })

  pickImageLibrary = () => {
    if (this.#signedIn()) this.app.state.imagePickerOpen = true
  }

  pickAudioLibrary = () => {
    if (this.#signedIn()) this.app.state.audioPickerOpen = true
  }

  selectPortrait = ([asset]: AssetRecord[]) =>
    this.app.runner.run(async () => {
      if (!asset) return
      this.checkAsset(asset, PORTRAIT_LIMIT)
      const url = await this.app.models.collections.assetUrl(asset)
      if (!url) throw new Error(this.app.t('error'))
      this.app.state.imagePickerOpen = false
      await this.#takePortrait(asset.originalFileS3Id, asset.id, url)
    })

  setFaceMode = async (mode: FaceMode) => {
    const { models, quotes, state } = this.app
    const { personSwap } = models
    if (personSwap.busy || personSwap.pending) return
    personSwap.clear()
    state.faceMode = mode
    personSwap.mode = mode === 'head' ? 'head' : 'person'
    if (mode !== 'face') await personSwap.load()
    await quotes.estimate()
  }

  selectLipAudio = ([asset]: AssetRecord[]) =>
    this.app.runner.run(async () => {
      if (asset) await this.useLipAudio(asset)
    })

  async useLipAudio(asset: AssetRecord) {
    this.checkAsset(asset, LIP_AUDIO_LIMIT)
    this.app.state.lipAudio = asset
    this.app.state.audioPickerOpen = false
    await this.app.quotes.estimate()
  }

  clearLipAudio = async () => {
    this.app.state.lipAudio = null
    await this.app.quotes.estimate()
  }

  uploadLipAudio = () =>
    this.app.runner.run(async () => {
      const { collections, mediaImport } = this.app.models
      const assetId = await mediaImport.uploadOne('audio', (file) => this.check(file, LIP_AUDIO_LIMIT))
      await this.useLipAudio(await collections.assetDetail(assetId))
    })

  #languageLabel(code: string, fallback: string) {
    if (code === 'auto') return this.app.message('modal.common.autoDetect')
    return languageDisplayName(code, this.app.state.locale) || fallback
  }

  #takeBatch(assets: AssetRecord[]) {
    this.app.models.batch.assets = assets
    this.app.models.batch.quotes = {}
  }

  async #takePortrait(fileId: number, assetId: number, path: string) {
    const { state } = this.app
    state.portraitFileId = fileId
    state.portraitAssetId = assetId
    state.portraitPath = path
    state.portraitAgreed = false
    await this.app.quotes.estimate()
  }

  #signedIn() {
    const signedIn = this.app.models.flow.owner > 0
    if (!signedIn) this.app.state.showLogin = true
    return signedIn
  }
}
