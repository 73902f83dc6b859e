import type { PlatformAdapter } from '@/platform/types'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { Latest } from '@/session/Latest'
import { SWAP_GENERATION_MODEL, SWAP_RESOLUTION } from '@/session/mediaConstraints'
import { readLatest } from '@/session/readLatest'
import type { AssetRecord, SessionCredential } from '@/session/records'
import { fileKey, orderKey } from '@/session/SentOrders'
import { isId } from '@/session/valueChecks'
import { PaidQueue, type PaidItem, type QueuedOrder } from './PaidQueue'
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
  readonly #latestCatalog = new Latest(this.library.session)

  constructor(platform: PlatformAdapter, library: AccountLibrary, session: () => SessionCredential) {
    super(platform, library, () => session().owner)
  }

  get draftKey() {
    return MODES[this.mode].draftKey
  }

  get available() {
    return this.models.some(({ code }) => code === SWAP_GENERATION_MODEL) && this.#rate > 0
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
    if (videos.length > MAX_VIDEOS) throw new Error('BATCH_LIMIT_EXCEEDED')
    if (!videos.length || !isId(portrait.id)) throw new Error('QUOTE_CHANGED')
    const { product, title } = MODES[this.mode]
    const orders = videos.map((video) => ({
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
      credits: this.quote(video) ?? NaN,
    }))
    await this.start(orders, total)
  }

  protected areUsable(items: PaidItem<SwapOrder>[]) {
    return items.length <= MAX_VIDEOS
  }

  protected describe({ portraitSize, size, task: stored }: SwapOrder) {
    const task = { ...stored, product: stored.product ?? MODES[this.mode].product }
    const { sourceVideoAssetId, referenceImageAssetIds, name, ...options } = task
    const files = [fileKey(size, sourceVideoAssetId), fileKey(portraitSize, referenceImageAssetIds)]
    return {
      path: '/video/generation/edit/submissions',
      task,
      key: orderKey('swap', task.product, files, options),
      name: name.slice(0, name.lastIndexOf(' · ')),
    }
  }

  get #rate() {
    return this.rates[RATE_KEY] ?? 0
  }
}
