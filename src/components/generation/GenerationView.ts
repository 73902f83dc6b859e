import { textOf, type Locale } from '@/i18n/texts'
import { confirmQuestion, toast } from '@/platform/dialogs'
import { GENERATION_DEMOS, type GenerationDemo } from '@/services/generation/demos'
import type { GenerationStore } from '@/services/generation/GenerationStore'
import type { GenerationModel, GenerationRecord, ReferenceSlot } from '@/services/generation/records'
import { isUsersWish } from '@/session/isUserCancelled'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import type { AssetKind, AssetRecord } from '@/session/records'
import { failureText, invalidReason } from './failureText'

interface Host {
  locale: () => Locale
  owner: () => number
  login: () => void
  /** An action went well; what runs on the service may have changed. */
  loaded: () => void
}

/** What the generation screen remembers beside its store, and what its controls do. */
export class GenerationView extends Model {
  /** The open sheet of the form. */
  sheet: '' | 'model' | 'duration' | 'ratio' | 'source' | 'picker' = ''
  pickSlot: ReferenceSlot = 'first'
  /** The record whose sheet is open, as it was then. */
  opened: GenerationRecord | undefined = undefined
  compareOpen = false
  deleteConfirmOpen = false
  demoPreview: GenerationDemo | undefined = undefined
  /** The keys of the demos whose picture did not load. */
  failedCovers: string[] = []
  /** By task id, so that a refreshed history keeps them. */
  videoUrls: Record<number, string> = {}
  /** The results that were put into the library from here. */
  inLibrary = new Set<string>()
  localError = ''

  constructor(
    readonly store: GenerationStore,
    private readonly host: Host,
  ) {
    super()
  }

  get locale() {
    return this.host.locale()
  }

  get isImage() {
    return this.store.kind === 'image'
  }

  get formLocked() {
    const { busy, choices, media, pending } = this.store
    return busy || choices.waiting || media.locked || pending !== undefined
  }

  get formValid() {
    return !invalidReason(this.store, this.locale)
  }

  /** Why "Generate" can't be pressed; a locked form tells that elsewhere. */
  get hindrance() {
    return this.formLocked ? '' : invalidReason(this.store, this.locale)
  }

  get shownError() {
    return failureText(this.localError || this.store.error, this.locale)
  }

  get pickKinds(): AssetKind[] {
    const mixed = this.pickSlot === 'references' && this.store.referenceMode === 'omni'
    return mixed ? ['image', 'video', 'audio'] : ['image']
  }

  get openRecord() {
    return this.store.history.find(({ taskId }) => taskId === this.opened?.taskId) ?? this.opened
  }

  /** The finished videos of the press that made the open one. */
  get compareVariants() {
    const drawId = this.openRecord?.drawId
    return drawId
      ? this.store.history.filter((record) => record.drawId === drawId && record.status === 1)
      : []
  }

  text(key: string, params?: Record<string, unknown>) {
    return textOf(key, this.locale, params)
  }

  modelDisplayName(model: GenerationModel) {
    const key = `videoGeneration.models.${model.code}.name`
    return this.text(key) === key ? model.displayName : this.text(key)
  }

  seconds(duration?: number | null) {
    return duration ? this.text('videoGeneration.durationSeconds', { n: duration }) : ''
  }

  ratioName(ratio?: string | null) {
    return !ratio || ratio === 'adaptive' ? this.text('videoGeneration.aspectRatioAdaptive') : ratio
  }

  videoUrlOf(record: GenerationRecord) {
    return this.isImage ? '' : (this.videoUrls[record.taskId] ?? record.videoUrl ?? '')
  }

  async loadGenerationScreen() {
    await this.store.load()
    this.host.loaded()
  }

  /** Runs what the user asked for and keeps its failure; it never fails itself. */
  async runGenerationAction(action: () => Promise<unknown>) {
    if (!this.host.owner()) return this.host.login()
    this.localError = ''
    try {
      await action()
    } catch (error) {
      if (!isUsersWish(error)) this.localError = messageOf(error)
    }
    // Also after a failure: some videos of a press may have started.
    this.host.loaded()
  }

  submitGeneration() {
    return this.runGenerationAction(async () => {
      await this.store.submit(this.store.estimatedCredits ?? -1)
      // Who can't see the new entry would press, and pay, again.
      if (this.store.accepted.length) toast(this.text('submitDone'))
    })
  }

  chooseSource(slot: ReferenceSlot) {
    this.pickSlot = slot
    this.sheet = 'source'
  }

  /** A guest has no library to choose from. */
  openPicker() {
    this.sheet = ''
    return this.runGenerationAction(async () => (this.sheet = 'picker'))
  }

  upload(kind: AssetKind) {
    this.sheet = ''
    return this.runGenerationAction(() => this.store.uploadReferences(kind, this.pickSlot))
  }

  addPicked(assets: AssetRecord[]) {
    return this.runGenerationAction(async () => {
      this.store.addReferences(assets, this.pickSlot)
      this.sheet = ''
    })
  }

  async applyDemo({ promptKey, aspectRatio }: GenerationDemo) {
    if (!(await this.#mayReplacePrompt('confirm')) || this.formLocked) return
    const { store } = this
    store.prompt = this.text(promptKey)
    if (store.ratios.includes(aspectRatio)) store.aspectRatio = aspectRatio
    store.firstFrame = undefined
    store.lastFrame = undefined
    store.references = []
    store.referencePolicy = 'reference'
    this.demoPreview = undefined
  }

  openRecordDetail(record: GenerationRecord) {
    this.opened = record
    this.localError = ''
    return this.#fetchVideos([record])
  }

  openCompare() {
    this.compareOpen = true
    return this.#fetchVideos(this.compareVariants)
  }

  closeRecord() {
    this.opened = undefined
    this.compareOpen = false
    this.deleteConfirmOpen = false
    this.localError = ''
  }

  /** Makes a video, or one image of a record, an asset of the library. */
  saveToLibrary(record: GenerationRecord, index?: number) {
    return this.runGenerationAction(async () => {
      await (index === undefined ? this.store.saveVideo(record) : this.store.saveImage(record, index))
      this.inLibrary.add(`${record.taskId}:${index}`)
    })
  }

  isInLibrary(record: GenerationRecord, index?: number) {
    return this.inLibrary.has(`${record.taskId}:${index}`)
  }

  async reuseRecord(record: GenerationRecord) {
    if (!(await this.#mayReplacePrompt())) return
    this.compareOpen = false
    return this.runGenerationAction(async () => {
      const incomplete = await this.store.reuse(record)
      this.closeRecord()
      if (incomplete) throw new Error('videoGeneration.referencesGone')
    })
  }

  askToDelete(record: GenerationRecord) {
    this.opened = record
    this.compareOpen = false
    this.deleteConfirmOpen = true
    this.localError = ''
  }

  async deleteOpenRecord() {
    const record = this.openRecord
    if (!record) return
    await this.runGenerationAction(async () => {
      await this.store.deleteHistory(record)
      this.closeRecord()
    })
  }

  /** A prompt that was typed and never sent stands nowhere else. A locked form is not replaced anyway. */
  async #mayReplacePrompt(confirm = 'reuse') {
    const prompt = this.store.prompt.trim()
    const demos = GENERATION_DEMOS.map(({ promptKey }) => this.text(promptKey))
    const known = ['', ...demos, ...this.store.history.map((record) => record.prompt)]
    if (this.formLocked || known.includes(prompt)) return true
    return confirmQuestion({
      title: this.text('replacePrompt'),
      confirm: this.text(confirm),
      cancel: this.text('cancel'),
    })
  }

  async #fetchVideos(records: GenerationRecord[]) {
    const videos = this.isImage ? [] : records.filter(({ destFileS3Id }) => destFileS3Id)
    if (!videos.length) return
    await this.runGenerationAction(async () => {
      const urls = await this.store.library.mediaUrls(videos.map(({ destFileS3Id }) => destFileS3Id!))
      for (const { taskId, destFileS3Id } of videos) {
        const url = urls[String(destFileS3Id)]
        if (url) this.videoUrls[taskId] = url
      }
    })
  }
}
