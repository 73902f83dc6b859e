import { markRaw } from 'vue'
import type { PlatformAdapter } from '@/platform/types'
import { isUuid4, uuid4 } from '@/platform/uuid4'

interface SentWork {
  /** What was asked for, as `workKey` names it. */
  work: string
  requestId: string
  /** 0 while the service has named no task: the request may still be on its way, also after it was given up. */
  taskId: number
  /** When it was last sent, in milliseconds since 1970. */
  time: number
}

const DRAFT_KEY = 'paid-works'
const MOST_KEPT = 300
/** No request is on its way for longer. */
const KEPT_MS = 24 * 3600_000

/** Names a piece of work by all that makes it the same one, without keeping any of its texts readable. */
export function workKey(kind: string | number, ...inputs: unknown[]) {
  let hash = 0xcbf29ce484222325n
  for (const letter of JSON.stringify(inputs)) {
    hash = BigInt.asUintN(64, (hash ^ BigInt(letter.codePointAt(0)!)) * 0x100000001b3n)
  }
  return `${kind} ${hash.toString(36)}`
}

/**
 * Work on a video, which is known by its size in bytes: uploaded once more, the same file has another id and name. Of the
 * options only another target language makes it other work; the rest is easily chosen a little differently a second time.
 */
export function videoWork(
  kind: string | number,
  { id, size }: { id: number; size?: number },
  language?: string,
) {
  const video = size ? { size } : id
  return language ? workKey(kind, video, language) : workKey(kind, video)
}

/** What one user has lately sent to be paid. It lives on the device alone, so every tab and every run knows the same. */
export class PaidWorks {
  constructor(
    private readonly platform: Pick<PlatformAdapter, 'loadDraft' | 'storeDraft'>,
    private readonly owner: number,
  ) {
    markRaw(this)
  }

  /** The id to send a work under: that of an earlier attempt without a task, so that the two can't both be charged. */
  requestId(work: string) {
    return this.#read().findLast((sent) => sent.work === work && !sent.taskId)?.requestId ?? uuid4()
  }

  /** The id went out for something else, whose task the service would answer with. */
  isOtherWork(requestId: string, work: string) {
    return this.#read().some((sent) => sent.requestId === requestId && sent.work !== work)
  }

  /** The task that some tab has learned for the request; 0 when none has. */
  taskOf(requestId: string) {
    return this.#read().find((sent) => sent.requestId === requestId)?.taskId ?? 0
  }

  /** Notes a request before it leaves. Fails when the device has no room. */
  sending(work: string, requestId: string) {
    const others = this.#read().filter((sent) => sent.requestId !== requestId)
    this.#write([...others, { work, requestId, taskId: this.taskOf(requestId), time: Date.now() }])
  }

  /** The request has its task, so the same work asked for again is a new one. */
  accepted(requestId: string, taskId: number) {
    const all = this.#read()
    const noted = all.map((sent) => (sent.requestId === requestId ? { ...sent, taskId } : sent))
    const forgotten = all.filter((sent) => sent.requestId !== requestId)
    for (const record of [noted, forgotten]) {
      try {
        return this.#write(record)
      } catch {
        // The task exists, with or without room on the device.
      }
    }
  }

  #read() {
    const stored = this.platform.loadDraft?.(this.owner, DRAFT_KEY)
    const all: (SentWork | null)[] = Array.isArray(stored) ? stored : []
    return all.filter(
      (sent): sent is SentWork =>
        sent !== null && isUuid4(sent.requestId) && Date.now() - sent.time < KEPT_MS,
    )
  }

  #write(all: SentWork[]) {
    this.platform.storeDraft?.(this.owner, DRAFT_KEY, all.slice(-MOST_KEPT))
  }
}
