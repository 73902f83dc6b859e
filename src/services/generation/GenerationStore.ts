import type { PlatformAdapter } from '@/platform/types'
import { MediaImport } from '@/services/tasks/MediaImport'
import { PaidQueue, type PaidItem } from '@/services/tasks/PaidQueue'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { Choices } from '@/session/Choices'
import { Latest } from '@/session/Latest'
import { readLatest } from '@/session/readLatest'
import type { AssetKind, AssetRecord, SessionCredential, WorkRecord } from '@/session/records'
import { orderKey } from '@/session/SentOrders'
import { whileBusy } from '@/session/writeAlone'
import { estimateCredits } from './estimateCredits'
import { GenerationHistory } from './GenerationHistory'
import {
  checkForm,
  generationOrders,
  imageTask,
  isUsableItem,
  videoTask,
  type GenerationOrder,
} from './generationTask'
import {
  chooseResolution,
  selectModel,
  setMobileMode,
  setMode,
  takeCatalogue,
  takeRates,
} from './modelChoice'
import { durationsOf, fitsMobileMode, isPaidResolution, MOST_VIDEOS, resolutionsOf } from './modelRules'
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
import { addReferences, removeReference, uploadReferences } from './references'
import { refillFromPending, refillReferences, reuse } from './refillForm'

/** Image or video generation, one kind at a time: the catalogue, the form, its submission and the history. */
export class GenerationStore extends PaidQueue<GenerationOrder> implements GenerationForm {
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
  /** Uploads, each for its slot, and a record that is to fill the form again. */
  readonly choices = new Choices()
  readonly media = new MediaImport(this.platform, this.library)
  readonly generated = new GenerationHistory(this.library)
  /** What the form of the other kind holds. */
  #left: Partial<GenerationStore> = {}
  #selecting = Promise.resolve()
  readonly #latestLoad = new Latest()

  constructor(platform: PlatformAdapter, library: AccountLibrary, session: () => SessionCredential) {
    super(platform, library, () => session().owner)
  }

  get draftKey() {
    return `generation:${this.kind}`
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
    return this.mobileMode === 'frames' && this.spec?.aspectRatioFollowsFirstFrame === true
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
  payload = () => (this.kind === 'image' ? imageTask(this) : videoTask(this))
  validate = () => checkForm(this)
  addReferences = (assets: AssetRecord[], slot: ReferenceSlot = 'references') =>
    addReferences(this, assets, slot)
  removeReference = (position: number) => removeReference(this, position)
  uploadReferences = (kind: AssetKind, slot: ReferenceSlot) => uploadReferences(this, kind, slot)

  /** The form is free at once, also while the service has yet to answer. */
  cancelUpload() {
    this.choices.clear()
    this.media.clear()
  }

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

  /** The device's record of an unconfirmed submission stays. */
  override clear() {
    super.clear()
    this.#latestLoad.drop()
    this.choices.clear()
    this.media.clear()
    this.generated.clear()
    this.prompt = this.negativePrompt = ''
    this.model = this.resolution = this.aspectRatio = ''
    Object.assign(this, { mode: 0, referenceMode: 'first_last', referencePolicy: 'reference' })
    Object.assign(this, { duration: 5, count: 1 })
    this.#left = {}
    this.firstFrame = this.lastFrame = undefined
    this.items = []
    this.references = []
    this.urls = {}
    this.loading = false
  }

  /** Turns to the other kind, of whose models nothing is known yet. Each kind finds its own form again. */
  switchKind(kind: GenerationKind) {
    if (kind === this.kind) return
    const { aspectRatio, count, duration, mode, model, prompt, referenceMode, resolution } = this
    const { firstFrame, items, lastFrame, referencePolicy, references, urls } = this
    const settings = { aspectRatio, count, duration, mode, model, prompt, referenceMode, resolution }
    const found = this.#left
    this.clear()
    this.#left = { ...settings, firstFrame, items, lastFrame, referencePolicy, references, urls }
    Object.assign(this, found)
    this.kind = kind
    this.models = []
  }

  /** Loads what can be chosen and what was made, and shows an unconfirmed submission in the form. */
  async load(kind = this.kind) {
    this.switchKind(kind)
    if (!this.busy) this.restore()
    // What can be shown without the catalogue is there also when it can't be loaded.
    refillFromPending(this)
    await readLatest(this, this.#latestLoad, async (current) => {
      const [catalogue] = await Promise.all([this.#catalogue(), this.pending && refillReferences(this)])
      if (!current()) return
      takeCatalogue(this, catalogue)
      refillFromPending(this)
      await this.loadHistory()
    })
  }

  async loadHistory(more = false) {
    if (!this.owner() || this.historyLoading) return
    await this.generated.load(this.kind, more ? this.generated.page + 1 : 1)
  }

  async submit(credits: number) {
    this.validate()
    await this.start(generationOrders(this), credits)
  }

  protected areUsable(items: PaidItem<GenerationOrder>[]) {
    return items.length <= MOST_VIDEOS && items.every(isUsableItem)
  }

  /** The videos of one press are equal but for their place in it. */
  protected describe({ path, task }: GenerationOrder) {
    const key = orderKey('generation', { ...task, drawId: undefined, drawIndex: undefined })
    return { path, task, key }
  }

  /** Whatever stopped a press, its videos that have their task are listed and not offered again. */
  protected override async showStarted() {
    const { accepted, items, kind, library } = this
    const missing = this.pending ? 0 : items.length - accepted.length
    if (missing && kind === 'video') this.count = missing
    const started = accepted.map(({ requestId, task, taskId }) => ({
      ...task,
      taskId: taskId || library.paid.taskOf(requestId),
      status: 0,
      createTime: '',
    }))
    await Promise.all([
      missing && this.#refreshRates(),
      started.length && this.generated.showStarted(kind, started.toReversed()),
      refillReferences(this),
    ])
  }

  async deleteHistory({ taskId }: GenerationRecord) {
    if (this.busy) throw new Error('BUSY')
    await whileBusy(this, this.follow(), async (current) => {
      const { deletable } = await this.library.api<WorkRecord>(`/task/${taskId}`)
      if (!current()) return
      if (deletable === false) throw new Error('TASK_RUNNING')
      await this.library.deleteWork(taskId)
      if (current()) this.generated.remove(taskId)
    })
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
  async #refreshRates() {
    const catalogue = await this.#catalogue().catch(() => undefined)
    if (catalogue) takeRates(this, catalogue)
  }
}
