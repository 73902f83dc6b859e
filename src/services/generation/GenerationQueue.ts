import type { PlatformAdapter } from '@/platform/types'
import { uuid4 } from '@/platform/uuid4'
import { PaidQueue, type PaidItem, type PaidRecord, type QueuedOrder } from '@/services/tasks/PaidQueue'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { orderKey } from '@/session/SentOrders'
import { MOST_VIDEOS } from './modelRules'
import type { GenerationKind, GenerationTask } from './records'

/** One task of a press: all its images, or one of its videos. */
interface GenerationOrder extends QueuedOrder {
  path: string
  task: GenerationTask
}

const PATHS: Record<GenerationKind, string> = {
  image: '/image/generation/submissions',
  video: '/video/generation/submissions',
}

/** The tasks of one press of "Generate" on their way to the service. */
export class GenerationQueue extends PaidQueue<GenerationOrder> {
  constructor(
    platform: PlatformAdapter,
    library: AccountLibrary,
    owner: () => number,
    private readonly generationKind: () => GenerationKind,
  ) {
    super(platform, library, owner)
  }

  get draftKey() {
    return `generation:${this.generationKind()}`
  }

  /** Images are one task; videos are a task each, with one draw id and an even share of the price. */
  async submit(task: GenerationTask, count: number, credits: number) {
    const kind = this.generationKind()
    const drawId = uuid4()
    const tasks =
      kind === 'image'
        ? [task]
        : Array.from({ length: count }, (_, drawIndex) => ({ ...task, drawId, drawIndex }))
    await this.start(
      tasks.map((each) => ({ path: PATHS[kind], task: each, credits: credits / tasks.length })),
    )
  }

  protected isUsable({ items }: PaidRecord<GenerationOrder>) {
    return items.length >= 1 && items.length <= MOST_VIDEOS && items.every(isItem)
  }

  protected send({ path, task, requestId, credits }: PaidItem<GenerationOrder>) {
    return this.library.api(path, 'POST', { task, requestId, authorizedCredits: credits })
  }

  protected keyOf({ task }: GenerationOrder) {
    return orderKey('generation', { ...task, drawId: undefined, drawIndex: undefined })
  }
}

function isItem(value: unknown) {
  const { requestId, credits, path, task } = Object(value) as PaidItem<GenerationOrder>
  return (
    typeof requestId === 'string' &&
    Number.isInteger(credits) &&
    credits >= 0 &&
    Object.values(PATHS).includes(path) &&
    typeof task === 'object' &&
    task !== null
  )
}
