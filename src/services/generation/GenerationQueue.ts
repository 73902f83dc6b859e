import type { PlatformAdapter } from '@/platform/types'
import { uuid4 } from '@/platform/uuid4'
import { PaidQueue, type PaidItem, type PaidOrder, type PaidRecord } from '@/services/tasks/PaidQueue'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { isRefusal } from '@/session/paidSubmission'
import { workKey } from '@/session/PaidWorks'
import { MOST_VIDEOS } from './modelRules'
import type { GenerationKind, GenerationTask } from './records'

/** One task of a press: all its images, or one of its videos. */
interface GenerationOrder extends PaidOrder {
  path: string
  task: GenerationTask
}

type GenerationItem = PaidItem<GenerationOrder>
type PendingGenerations = PaidRecord<GenerationOrder>

const PATHS: Record<GenerationKind, string> = {
  image: '/image/generation/submissions',
  video: '/video/generation/submissions',
}

/** The tasks of one press of "Generate" on their way to the service. */
export class GenerationQueue extends PaidQueue<GenerationOrder> {
  /** How many tasks of the last press the service has, and how many it has not. */
  accepted = 0
  missing = 0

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
    const share = credits / tasks.length
    const items = this.itemsFor(tasks.map((each) => ({ path: PATHS[kind], task: each, credits: share })))
    await this.#run(items, () => this.start(items))
  }

  override async sendPending() {
    await this.#run(this.pending?.items ?? [], () => super.sendPending())
  }

  override giveUp() {
    return this.#run(this.pending?.items ?? [], () => super.giveUp())
  }

  protected isUsable({ items }: PendingGenerations) {
    return items.length >= 1 && items.length <= MOST_VIDEOS && items.every(isItem)
  }

  protected send({ path, task, requestId, credits }: GenerationItem) {
    return this.library.api(path, 'POST', { task, requestId, authorizedCredits: credits })
  }

  protected work({ task }: GenerationOrder) {
    return workKey('generation', { ...task, drawId: undefined, drawIndex: undefined })
  }

  /** A refusal that leaves no outcome open ends the submission, so that the form is free again. */
  async #run<T>(items: GenerationItem[], send: () => Promise<T>) {
    try {
      return await send()
    } catch (error) {
      const isOpen = this.pending?.items.some(({ started, taskId }) => started && !taskId)
      if (isRefusal(error) && !isOpen) await super.giveUp()
      throw error
    } finally {
      this.accepted = this.withTask(items).length
      this.missing = items.length - this.accepted
    }
  }
}

function isItem(value: unknown) {
  const { requestId, credits, path, task } = Object(value) as GenerationItem
  return (
    typeof requestId === 'string' &&
    Number.isInteger(credits) &&
    credits >= 0 &&
    Object.values(PATHS).includes(path) &&
    typeof task === 'object' &&
    task !== null
  )
}
