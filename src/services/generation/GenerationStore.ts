import type { PlatformAdapter } from '@/platform/types'
import { MediaImport } from '@/services/tasks/MediaImport'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { Choices } from '@/session/Choices'
import { isRefusal } from '@/session/isRefusal'
import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import type { AssetKind, AssetRecord, SessionCredential, WorkRecord } from '@/session/records'
import { estimateCredits } from './estimateCredits'
import { GenerationHistory } from './GenerationHistory'
import { GenerationQueue } from './GenerationQueue'
import { checkForm, generationTask } from './generationTask'
import {
  chooseResolution,
  selectModel,
  setMobileMode,
  setMode,
  takeCatalogue,
  takeRates,
} from './modelChoice'
import { durationsOf, fitsMobileMode, isPaidResolution, resolutionsOf } from './modelRules'
import type {
  GenerationForm,
  GenerationKind,
  GenerationMode,
  GenerationModel,
  GenerationRecord,
  ImageCatalogue,
  ImageRates,
  MobileMode,
  ReferenceMode,
  ReferencePolicy,
  ReferenceSlot,
  VideoCatalogue,
  VideoRates,
} from './records'
import { checkFrames, checkMixedReferences, maxReferences } from './referenceRules'
import { addReferences, uploadReferences } from './references'
import { refillFromPending, reuse } from './refillForm'

/** Image or video generation, one kind at a time: the catalogue, the form, its submission and the history. */
export class GenerationStore extends Model implements GenerationForm {
  kind: GenerationKind = 'video'
  mode: GenerationMode = 0
  referenceMode: ReferenceMode = 'first_last'
  prompt = ''
  negativePrompt = ''
  model = ''
  duration = 5
  resolution = ''
  aspectRatio = ''
  count = 1
  referencePolicy: ReferencePolicy = 'reference'
  /** Mixed references; beside frames, further images. */
  references: AssetRecord[] = []
  /** For an image, its reference image. */
  firstFrame: AssetRecord | undefined = undefined
  lastFrame: AssetRecord | undefined = undefined
  /** The addresses of the references' pictures, by asset id. */
  urls: Record<string, string> = {}

  models: GenerationModel[] = []
  ratios: string[] = []
  rates: VideoRates = {}
  inputRates: VideoRates = {}
  imageRates: ImageRates = {}

  loading = false
  deleting = false
  /** A press is being sent for the first time. */
  submitting = false
  error = ''
  /** Uploads, each for its slot, and a record that is to fill the form again. */
  readonly choices = new Choices()
  readonly media: MediaImport
  readonly queue: GenerationQueue
  readonly generated: GenerationHistory
  #selecting = Promise.resolve()
  readonly #lifetime = new Latest()
  readonly #latestLoad = new Latest()

  constructor(
    readonly platform: PlatformAdapter,
    readonly library: AccountLibrary,
    readonly session: () => SessionCredential,
  ) {
    super()
    this.media = new MediaImport(platform, library)
    this.queue = new GenerationQueue(
      platform,
      library,
      () => session().owner,
      () => this.kind,
    )
    this.generated = new GenerationHistory(library)
  }

  get spec() {
    return this.models.find(({ code }) => code === this.model)
  }

  get resolutions() {
    return resolutionsOf(this)
  }

  get durations() {
    return durationsOf(this)
  }

  get mobileMode(): MobileMode {
    if (this.mode === 0) return 'text'
    return this.referenceMode === 'first_last' ? 'frames' : 'ref'
  }

  get aspectFollowsImage() {
    return (
      this.kind === 'video' &&
      this.mobileMode === 'frames' &&
      this.spec?.aspectRatioFollowsFirstFrame === true
    )
  }

  get maxReferences() {
    return maxReferences(this)
  }

  get estimatedCredits() {
    return this.choices.waiting ? undefined : estimateCredits(this, this)
  }

  get reusing() {
    return this.choices.waitsFor('record')
  }

  get busy() {
    return this.queue.busy || this.submitting || this.deleting
  }

  get pending() {
    return this.queue.pending
  }

  /** A submission waits to be looked up. */
  get unconfirmed() {
    return this.pending !== undefined && !this.submitting
  }

  get history() {
    return this.generated.records
  }

  get historyTotal() {
    return this.generated.total
  }

  get historyLoading() {
    return this.generated.loading
  }

  get historyError() {
    return this.generated.error
  }

  selectModel = (code: string) => selectModel(this, code)
  setMode = (mode: GenerationMode) => setMode(this, mode)
  setMobileMode = (mobileMode: MobileMode) => setMobileMode(this, mobileMode)
  chooseResolution = (resolution: string) => chooseResolution(this, resolution)
  reuse = (record: GenerationRecord) => reuse(this, record)
  payload = () => generationTask(this)
  validate = () => checkForm(this)
  addReferences = (assets: AssetRecord[], slot: ReferenceSlot = 'references') =>
    addReferences(this, assets, slot)
  uploadReferences = (kind: AssetKind, slot: ReferenceSlot) => uploadReferences(this, kind, slot)

  modelFitsMode(model: GenerationModel, mobileMode = this.mobileMode) {
    return fitsMobileMode(model, mobileMode)
  }

  paidOnlyResolution(resolution: string) {
    return this.kind === 'video' && isPaidResolution(resolution)
  }

  resolutionLocked(resolution: string) {
    const { rights } = this.library
    const hasPaid = rights?.hasActiveSubscription === true || (rights?.packageRemainingQuota ?? 0) > 0
    return this.paidOnlyResolution(resolution) && !hasPaid
  }

  /** How many more assets a slot takes. */
  room(slot: ReferenceSlot) {
    return slot === 'references' ? Math.max(0, this.maxReferences - this.references.length) : 1
  }

  validateReferences(assets: AssetRecord[], omni: boolean) {
    if (omni) checkMixedReferences(assets, this)
    else checkFrames(assets)
  }

  /** A test that is true until the store is cleared. */
  follow() {
    return this.#lifetime.follow()
  }

  /** The device's record of an unconfirmed submission stays. */
  clear() {
    this.#lifetime.drop()
    this.#latestLoad.drop()
    this.choices.clear()
    this.media.clear()
    this.queue.clear()
    this.generated.clear()
    this.prompt = this.negativePrompt = this.error = ''
    this.model = this.resolution = this.aspectRatio = ''
    Object.assign(this, { mode: 0, referenceMode: 'first_last', referencePolicy: 'reference' })
    Object.assign(this, { duration: 5, count: 1 })
    this.firstFrame = this.lastFrame = undefined
    this.references = []
    this.urls = {}
    this.loading = this.deleting = this.submitting = false
  }

  /** Turns to the other kind, of whose models nothing is known yet. */
  switchKind(kind: GenerationKind) {
    if (kind === this.kind) return
    this.clear()
    this.kind = kind
    this.models = []
  }

  async load(kind = this.kind) {
    this.switchKind(kind)
    const current = this.#latestLoad.begin()
    this.loading = true
    this.error = ''
    try {
      const catalogue = await this.#catalogue()
      if (!current()) return
      takeCatalogue(this, catalogue)
      this.restore()
      await this.loadHistory()
    } catch (error) {
      if (!current()) return
      this.error = messageOf(error)
      this.restore()
    } finally {
      if (current()) this.loading = false
    }
  }

  async loadHistory(more = false) {
    if (!this.session().owner || this.historyLoading) return
    await this.generated.load(this.kind, more ? this.generated.page + 1 : 1)
  }

  /** Takes up the unconfirmed submission that the device holds, and shows it in the form. */
  restore() {
    if (this.queue.busy) return
    this.queue.restore()
    refillFromPending(this, this.pending?.items.map(({ task }) => task) ?? [])
  }

  async submit(credits: number) {
    if (this.busy || this.pending) throw new Error('SUBMIT_UNKNOWN')
    this.validate()
    if (credits !== this.estimatedCredits) throw new Error('QUOTE_CHANGED')
    this.submitting = true
    await this.#send(() => this.queue.submit(this.payload(), this.count, credits))
  }

  async sendPending() {
    if (!this.busy && this.pending) await this.#send(() => this.queue.sendPending())
  }

  /** Gives up what the service doesn't know; what it has taken is listed, and the form offers the rest. */
  async giveUp() {
    if (!this.busy && this.pending) await this.#send(() => this.queue.giveUp())
  }

  async deleteHistory({ taskId }: GenerationRecord) {
    if (this.busy) throw new Error('BUSY')
    const current = this.follow()
    this.deleting = true
    try {
      const { deletable } = await this.library.api<WorkRecord>(`/task/${taskId}`)
      if (!current()) return
      if (deletable === false) throw new Error('TASK_RUNNING')
      await this.library.api(`/task/${taskId}`, 'DELETE')
      if (!current()) return
      this.generated.remove(taskId)
    } finally {
      if (current()) this.deleting = false
    }
  }

  /** Keeps one image of a record. One choice is sent after the other, so that the last one holds. */
  selectImage(record: GenerationRecord, index: number) {
    const { taskId } = record
    const select = async () => {
      await this.library.api(`/image/generation/${taskId}/select`, 'POST', { index })
      for (const known of [record, ...this.history]) if (known.taskId === taskId) known.selectedIndex = index
    }
    this.#selecting = this.#selecting.then(select, select)
    return this.#selecting
  }

  async saveImage({ taskId }: GenerationRecord, index: number) {
    await this.library.api(`/image/generation/${taskId}/artifacts/${index}/to-asset`, 'POST')
  }

  async saveVideo({ taskId }: GenerationRecord) {
    await this.library.api(`/video/generation/${taskId}/to-asset`, 'POST')
  }

  #catalogue() {
    return this.library.browse<ImageCatalogue | VideoCatalogue>(`/${this.kind}/generation/models`)
  }

  /** A press may have been refused for its price, and at the old rates the next would be too. */
  async #refreshRates(current: () => boolean) {
    const catalogue = await this.#catalogue().catch(() => undefined)
    if (catalogue && current()) takeRates(this, catalogue)
  }

  async #send(send: () => Promise<unknown>) {
    const current = this.follow()
    this.error = ''
    try {
      await send()
    } catch (error) {
      if (current()) this.error = messageOf(error)
      if (current() && isRefusal(error)) await this.#refreshRates(current)
      throw error
    } finally {
      if (current()) await this.#afterSending(current)
    }
  }

  /** Whatever stopped a press, its videos that have their task are listed and not offered again. */
  async #afterSending(current: () => boolean) {
    const { accepted, missing } = this.queue
    if (this.pending) this.submitting = false
    else if (missing && this.kind === 'video') this.count = missing
    if (accepted.length) await this.generated.load(this.kind, 1)
    if (current()) this.submitting = false
  }
}
