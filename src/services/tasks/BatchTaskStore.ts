import type { AssetRecord, CostQuote, MediaLimits } from '@/session/records'
import { videoOrderKey } from '@/session/SentOrders'
import type { FreeQuota } from '@/session/submission'
import type { TaskFields } from '@/session/taskQuoteBody'
import { ERASE, VIDEO_TASKS } from '@/session/taskTypes'
import { isCredits, isId } from '@/session/valueChecks'
import { PaidQueue, type PaidItem, type QueuedOrder } from './PaidQueue'

/** The service's video limits, by task type as text. */
export interface VideoLimits {
  limits: Record<string, MediaLimits>
  defaultLimit?: MediaLimits | null
}

interface PricedVideos {
  assets: AssetRecord[]
  /** The price of each video, by asset id. */
  quotes: Record<string, CostQuote>
  /** The bytes of the portrait or the sound that goes with each video. */
  companionSize?: number
}

interface BatchOrder extends QueuedOrder {
  asset: AssetRecord
  params: TaskFields
  companionSize?: number
}

/** One basic video tool over several library videos: one task for each, all with the same options. */
export class BatchTaskStore extends PaidQueue<BatchOrder> {
  readonly draftKey = 'basic-batch'
  videoLimits: VideoLimits | undefined = undefined
  /** The source videos. */
  assets: AssetRecord[] = []
  /** The price of each source video, by asset id. */
  quotes: Record<string, CostQuote> = {}

  /** The source videos of the last submission that have their task. */
  get paidVideos() {
    return this.accepted.map(({ asset }) => asset.id)
  }

  override clear() {
    super.clear()
    this.videoLimits = undefined
    this.assets = []
    this.quotes = {}
  }

  async loadLimits() {
    const current = this.follow()
    const limits = await this.library.api<VideoLimits>('/user/right/video/param/limit')
    if (current()) this.videoLimits = limits
  }

  limitsOf(taskType: number) {
    return this.videoLimits?.limits[String(taskType)] ?? this.videoLimits?.defaultLimit
  }

  /** How many videos one batch may have. */
  maxCount(taskType: number) {
    const limits = this.limitsOf(taskType)
    if (!limits) return 1
    return limits.batchLimit > 0 ? limits.batchLimit : Number.MAX_SAFE_INTEGER
  }

  checkCount(count: number, taskType: number) {
    if (count > this.maxCount(taskType)) throw new Error('BATCH_LIMIT_EXCEEDED')
  }

  setAssets(assets: AssetRecord[], taskType: number) {
    if (this.pending || this.busy) throw new Error('SUBMIT_UNKNOWN')
    this.checkCount(assets.length, taskType)
    if (!assets.length || !assets.every(isPlayableVideo)) throw new Error('INVALID_VIDEO')
    this.assets = assets
    this.quotes = {}
  }

  override restore() {
    super.restore()
    // Another tab may have left it open, and the form keeps its own videos.
    if (this.pending && !this.assets.length) this.assets = this.pending.items.map(({ asset }) => asset)
  }

  /** Submits the source videos at their prices, for the total that the user has confirmed. */
  async submit(task: TaskFields, total: number, { assets, quotes, companionSize }: PricedVideos = this) {
    this.checkCount(assets.length, Number(task.taskType))
    const orders = assets.map((asset) => ({
      asset,
      params: { ...task, assetId: asset.id },
      companionSize,
      credits: quotes[asset.id]?.cost ?? NaN,
    }))
    await this.start(orders, total)
  }

  protected areUsable(items: PaidItem<BatchOrder>[]) {
    return items.every(isBatchItem)
  }

  protected describe({ asset, companionSize, params }: BatchOrder) {
    const key = videoOrderKey(params, asset.size, companionSize)
    return { path: '/task/submissions', task: params, key, name: asset.name }
  }

  protected override async check({ params }: BatchOrder) {
    if (Number(params.taskType) !== ERASE) return
    const { needPay } = await this.library.api<FreeQuota>('/task/erase/free-quota?stage=submit')
    if (needPay) throw new Error('PAYMENT_NOT_READY')
  }
}

function isPlayableVideo({ kind, timeSpan }: AssetRecord) {
  const seconds = Number(timeSpan)
  return kind === 'video' && Number.isFinite(seconds) && seconds > 0
}

function isBatchItem(item: PaidItem<BatchOrder> | null) {
  const { asset, credits, params, requestId } = Object(item) as Partial<PaidItem<BatchOrder>>
  return (
    isId(asset?.id) &&
    typeof requestId === 'string' &&
    isCredits(credits) &&
    VIDEO_TASKS.includes(Number(params?.taskType))
  )
}
