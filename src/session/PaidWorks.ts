import { markRaw } from 'vue'
import type { PlatformAdapter } from '@/platform/types'
import { isUuid4, uuid4 } from '@/platform/uuid4'

interface SentWork {
  /** What was asked for, as `workKey` names it. */
  work: string
  requestId: string
  /** 0 while the service has named no task. */
  taskId: number
  /** How often it was sent without an answer: each of these requests may still arrive, also after it was given up. */
  unanswered: number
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

  /**
   * The id to send a work under: that of an earlier attempt which may still arrive, so that the two can't both be charged.
   * The sender's own earlier id comes first, also when another tab has got its task since.
   */
  requestId(work: string, own = '') {
    const attempts = this.#read().filter((sent) => sent.work === work)
    const earlier =
      attempts.find((sent) => sent.requestId === own) ?? attempts.findLast((sent) => !sent.taskId)
    return earlier?.requestId ?? uuid4()
  }

  /** The id has gone out before. */
  wasSent(requestId: string) {
    return this.#read().some((sent) => sent.requestId === requestId)
  }

  /** The task that some tab has learned for the request; 0 when none has. */
  taskOf(requestId: string) {
    return this.#read().find((sent) => sent.requestId === requestId)?.taskId ?? 0
  }

  /** Notes a request before it leaves. Fails when the device has no room. */
  sending(work: string, requestId: string) {
    const all = this.#read()
    const { taskId = 0, unanswered = 0 } = all.find((sent) => sent.requestId === requestId) ?? {}
    const others = all.filter((sent) => sent.requestId !== requestId)
    this.#write([...others, { work, requestId, taskId, unanswered: unanswered + 1, time: Date.now() }])
  }

  /** The request has its task, so the same work asked for again is a new one. */
  accepted(requestId: string, taskId: number) {
    this.#change(requestId, () => ({ taskId }))
  }

  /** The last request was refused. An id that was never sent without an answer is not used again. */
  refused(requestId: string) {
    this.#change(requestId, ({ unanswered }) => (unanswered > 1 ? { unanswered: unanswered - 1 } : undefined))
  }

  /** The user was told that the request has its task, so the same work is a new one also for whoever sent it. */
  told(requestId: string) {
    this.#change(requestId, () => ({ work: '' }))
  }

  /** Notes what has become of a request, or forgets it where there is nothing to note or no room to do so. */
  #change(requestId: string, change: (sent: SentWork) => Partial<SentWork> | undefined) {
    const all = this.#read()
    const sent = all.find((each) => each.requestId === requestId)
    if (!sent) return
    const others = all.filter((each) => each !== sent)
    const changed = change(sent)
    for (const record of [changed ? [...others, { ...sent, ...changed }] : others, others]) {
      try {
        return this.#write(record)
      } catch {
        // What the service has answered is true with or without room on the device.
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
