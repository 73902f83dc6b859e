import type { PlatformAdapter } from '@/platform/types'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { Latest } from '@/session/Latest'
import { SWAP_GENERATION_MODEL, SWAP_RESOLUTION } from '@/session/mediaConstraints'
import { readLatest } from '@/session/readLatest'
import type { AssetRecord, SessionCredential } from '@/session/records'
import { fileKey, orderKey } from '@/session/SentOrders'
import { type PaidItem, PaidQueue, type PaidRecord, type QueuedOrder } from './PaidQueue'
import { swapPrice } from './swapPrice'

interface SwapTask {
  /** The instruction for the model. */
  prompt: string
  product?: string
  genModel: string
  sourceVideoAssetId: number
  referenceImageAssetIds: number[]
  duration: number
  resolution: string
  preserveAudio: boolean
  name: string
}

interface SwapOrder extends QueuedOrder {
  task: SwapTask
  /** The bytes of the source video. */
  size?: number
  /** The bytes of the portrait. */
  portraitSize?: number
}

const RATE_KEY = `${SWAP_GENERATION_MODEL}_${SWAP_RESOLUTION}_video_input`
const MAX_VIDEOS = 99

/** Works are named in Chinese in every language. */
const MODES = {
  person: { draftKey: 'person-swap', product: 'PERSON_SWAP', title: '整人替换' },
  head: { draftKey: 'head-swap', product: 'HEAD_SWAP', title: '视频换头' },
}

/** Replaces the main person of videos, or only the head, with the person of a portrait. */
export class PersonSwapStore extends PaidQueue<SwapOrder> {
  mode: keyof typeof MODES = 'person'
  /** The service's video edit models. */
  models: { code: string }[] = []
  rates: Record<string, number> = {}
  loading = false
  readonly #latestCatalog: Latest

  constructor(
    platform: PlatformAdapter,
    library: AccountLibrary,
    readonly session: () => SessionCredential,
  ) {
    super(platform, library, () => session().owner)
    this.#latestCatalog = new Latest(session)
  }

  get draftKey() {
    return MODES[this.mode].draftKey
  }

  get available() {
    return this.models.some(({ code }) => code === SWAP_GENERATION_MODEL) && this.#rate > 0
  }

  /** The ids of the source videos of the submission under way. */
  get pendingVideos() {
    return this.pending?.items.map(({ task }) => task.sourceVideoAssetId) ?? []
  }

  /** The source videos of the last submission that have their task. */
  get paidVideos() {
    return this.accepted.map(({ task }) => task.sourceVideoAssetId)
  }

  /** Takes up an unfinished submission in whatever mode it was made. */
  restoreAny() {
    const chosen = this.mode
    for (const mode of ['head', 'person'] as const) {
      this.mode = mode
      this.restore()
      if (this.pending) return
    }
    this.mode = chosen
  }

  override clear() {
    super.clear()
    this.#latestCatalog.drop()
    this.loading = false
  }

  /** Learns whether the swap is offered and at what price, and takes up an unfinished submission of the mode. */
  async load() {
    await readLatest(this, this.#latestCatalog, async (current) => {
      const [models, prices] = await Promise.all([
        this.library.browse<{ code: string }[] | null>('/video/generation/edit-models'),
        this.library.browse<{ rates?: Record<string, number> } | null>('/video/generation/models'),
      ])
      if (!current()) return
      this.models = models ?? []
      this.rates = prices?.rates ?? {}
      if (!this.busy) this.restore()
    })
  }

  /** The credits for one video; none when it can't be swapped. */
  quote({ timeSpan }: AssetRecord) {
    return this.available ? swapPrice(Number(timeSpan), this.#rate) : undefined
  }

  /** Submits the videos with the portrait for the total that the user has confirmed. */
  async submit(
    videos: AssetRecord[],
    portrait: Pick<AssetRecord, 'id' | 'size'>,
    prompt: string,
    total: number,
  ) {
    if (this.busy || this.pending) throw new Error('SUBMIT_UNKNOWN')
    if (videos.length > MAX_VIDEOS) throw new Error('BATCH_LIMIT_EXCEEDED')
    const prices = videos.map((video) => this.quote(video) ?? NaN)
    const sum = prices.reduce((all, price) => all + price, 0)
    if (!videos.length || !(portrait.id > 0) || sum !== total) throw new Error('QUOTE_CHANGED')
    const { product, title } = MODES[this.mode]
    const orders = videos.map((video, index) => ({
      task: {
        prompt,
        product,
        genModel: SWAP_GENERATION_MODEL,
        sourceVideoAssetId: video.id,
        referenceImageAssetIds: [portrait.id],
        duration: Math.ceil(Number(video.timeSpan)),
        resolution: SWAP_RESOLUTION,
        preserveAudio: true,
        name: `${video.name} · ${title}`,
      },
      size: video.size,
      portraitSize: portrait.size,
      credits: prices[index]!,
    }))
    await this.start(orders)
  }

  protected isUsable({ items }: PaidRecord<SwapOrder>) {
    return items.length > 0 && items.length <= MAX_VIDEOS
  }

  protected send({ task, requestId, credits }: PaidItem<SwapOrder>) {
    const body = { task: { ...task, product: this.#productOf(task) }, requestId, authorizedCredits: credits }
    return this.library.api('/video/generation/edit/submissions', 'POST', body)
  }

  protected keyOf({ task, size, portraitSize }: SwapOrder) {
    const { sourceVideoAssetId, referenceImageAssetIds, name: _, ...options } = task
    const files = [fileKey(size, sourceVideoAssetId), fileKey(portraitSize, referenceImageAssetIds)]
    return orderKey('swap', this.#productOf(task), files, options)
  }

  protected override nameOf({ task }: SwapOrder) {
    return task.name.slice(0, task.name.lastIndexOf(' · '))
  }

  #productOf(task: Pick<SwapTask, 'product'>) {
    return task.product ?? MODES[this.mode].product
  }

  get #rate() {
    return this.rates[RATE_KEY] ?? 0
  }
}
