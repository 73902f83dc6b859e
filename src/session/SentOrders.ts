import { markRaw } from 'vue'
import type { HttpMethod, PlatformAdapter, RequestBody } from '@/platform/types'
import { uuid4 } from '@/platform/uuid4'
import { isRefusal } from './isRefusal'
import { SETTLED_MS } from './readList'
import { isId } from './valueChecks'

/** What a feature brings to be paid. Its two requests give the id of what was started; 0 when there is nothing. */
export interface PaidOrder<Id extends number | string = number> {
  /** The `orderKey` of all that was chosen: the same for the very same order only. */
  key: string
  /** Sends it. The service starts a request id once, however often it comes. */
  send: (requestId: string) => Promise<Id | 0>
  /** Asks what a request has started. Where the service can't tell, the order is sent again. */
  find?: (requestId: string) => Promise<Id | 0>
}

export interface Service {
  api: (path: string, method?: HttpMethod, body?: RequestBody) => Promise<unknown>
}

interface SentOrder {
  key: string
  requestId: string
  /** 0 while the service has named nothing that the request has started. */
  taskId: number | string
  /** How often it was sent without an answer: each of these requests may still arrive, also after it was given up. */
  unanswered: number
  /** When it was last sent, in milliseconds since 1970. */
  time: number
}

/** An earlier attempt at the very same order has started its task after all. */
export class ArrivedEarlier extends Error {
  constructor(readonly taskId: number | string) {
    super('ARRIVED_EARLIER')
  }
}

const DRAFT_KEY = 'paid-works'
const MOST_KEPT = 300
/** No request is on its way for longer. */
const KEPT_MS = 24 * 3600_000

/** Asks which task a request id has started. */
export const findTask = (service: Service) => async (requestId: string) =>
  taskIdOf(await service.api(`/task/submissions/${encodeURIComponent(requestId)}`))

/** An order that starts a task. */
export const taskOrder = (service: Service, key: string, path: string, body: object): PaidOrder => ({
  key,
  send: async (requestId) => taskIdOf(await service.api(path, 'POST', { ...body, requestId })),
  find: findTask(service),
})

/** The id in a reply that names a task, else 0. */
export const taskIdOf = (reply: unknown) => (isId(reply) ? reply : 0)

/** A request that is answered with a refusal has started nothing. */
export function noneIfRefused(error: unknown) {
  if (isRefusal(error)) return 0 as const
  throw error
}

/** Names an order by all that makes it the same one, without keeping any of its texts readable. */
export function orderKey(kind: string | number, ...choices: unknown[]) {
  let hash = 0xcbf29ce484222325n
  for (const letter of JSON.stringify(choices)) {
    hash = BigInt.asUintN(64, (hash ^ BigInt(letter.codePointAt(0)!)) * 0x100000001b3n)
  }
  return `${kind} ${hash.toString(36)}`
}

/** A file of an order is known by its size in bytes: uploaded once more, the same one has another id. */
export const fileKey = (size: number | undefined, id: unknown) => size || `#${String(id)}`

/** A task on a video, and on the portrait or the sound that goes with it. */
export function videoOrderKey(task: Record<string, unknown>, size?: number, companionSize?: number) {
  const { assetId, imageS3Id, audioAssetId, ...options } = task
  const chosen = Object.entries(options).toSorted(([one], [other]) => one.localeCompare(other))
  const files = [fileKey(size, assetId), fileKey(companionSize, imageS3Id ?? audioAssetId)]
  return orderKey('video', files, chosen)
}

/**
 * The paid orders of one user, from the confirmation to the answer. A request id belongs to one order, which it can't start
 * twice. The list lives on the device alone, so every tab and every run knows the same.
 */
export class SentOrders {
  constructor(
    private readonly platform: Pick<PlatformAdapter, 'loadDraft' | 'storeDraft'>,
    private readonly owner: number,
  ) {
    markRaw(this)
  }

  /**
   * The id to send an order under: that of an attempt at the very same one which may still arrive, so that they can't both be
   * charged. If that one has arrived by now, the user is told instead. `taken` are ids of equal orders beside this one.
   */
  async begin({ key, find }: Omit<PaidOrder<number | string>, 'send'>, taken: string[] = []) {
    const earlier = this.#read().findLast(
      (sent) => sent.key === key && sent.unanswered && !sent.taskId && !taken.includes(sent.requestId),
    )
    const requestId = earlier?.requestId ?? uuid4()
    // Without an answer it goes out under the same id, which is safe too while the same user is signed in.
    const arrived = earlier && find && (await this.ask(requestId, find).catch(() => 0))
    if (arrived) throw new ArrivedEarlier(arrived)
    // A device without room says so here, before there is any other record of the order.
    this.#note(key, requestId)
    return requestId
  }

  /**
   * Sends an order whose record is already stored, and gives what it has started. A lost reply leaves the record, so that the
   * next attempt looks it up first. What the service has refused, and knows nothing of, is free again: nothing was charged,
   * and no earlier attempt may still arrive.
   */
  async send<Id extends number | string>(requestId: string, order: PaidOrder<Id>, free: () => void) {
    this.#note(order.key, requestId, 1)
    try {
      const id = await this.ask(requestId, order.send)
      if (!id) throw new Error('SUBMIT_UNKNOWN')
      return id
    } catch (error) {
      if (!isRefusal(error)) throw error
      const again = order.find ?? ((id: string) => order.send(id).catch(noneIfRefused))
      const id = await this.ask(requestId, again).catch(() => undefined)
      if (id) return id
      const { unanswered = 1 } = this.#sent(requestId) ?? {}
      if (id === 0) this.#update(requestId, { unanswered: unanswered - 1 })
      if (id === 0 && unanswered === 1) free()
      throw error
    }
  }

  /** The task that some tab has learned for the request; 0 when none has. */
  taskOf(requestId = '') {
    return Number(this.#sent(requestId)?.taskId ?? 0)
  }

  /** The tasks that were paid for so lately that a list may lack them. The id of anything else is a text. */
  get newTasks() {
    return this.#fresh.map(({ taskId }) => taskId).filter(isId)
  }

  /** A task that the user has deleted is missing from the lists for good: it no longer counts as new. */
  noteDeleted(taskId: number) {
    const sent = this.#read().find((known) => known.taskId === taskId)
    if (sent) this.#update(sent.requestId, { time: sent.time - SETTLED_MS })
  }

  /** The canvas runs of the last moments that are not among the listed ones, newest first. */
  unlistedRuns(listed: string[]) {
    const runs = this.#fresh.filter(({ key, taskId }) => key.startsWith('canvas ') && taskId)
    return runs
      .map(({ taskId }) => String(taskId))
      .filter((id) => !listed.includes(id))
      .toReversed()
  }

  /** Makes a request that tells what was started, and notes it; 0 when there is nothing. */
  async ask<Id extends number | string>(requestId: string, ask: (requestId: string) => Promise<Id | 0>) {
    const taskId = await ask(requestId)
    if (taskId) {
      // It is settled also where the device has no room for the id.
      this.#update(requestId, { unanswered: 0 })
      this.#update(requestId, { taskId })
    }
    return taskId
  }

  /** Notes a request before it leaves. Fails when the device has no room. */
  #note(key: string, requestId: string, more = 0) {
    const { taskId = 0, unanswered = 0 } = this.#sent(requestId) ?? {}
    this.#write({ key, requestId, taskId, unanswered: unanswered + more, time: Date.now() })
  }

  /** Notes what the service has answered, which is true with or without room on the device. */
  #update(requestId: string, change: Partial<SentOrder>) {
    const sent = this.#sent(requestId)
    try {
      if (sent) this.#write({ ...sent, ...change })
    } catch {
      // The next look-up tells it again.
    }
  }

  #sent(requestId: string) {
    return this.#read().find((sent) => sent.requestId === requestId)
  }

  /** What was sent so lately that a list may lack it. */
  get #fresh() {
    return this.#read().filter(({ time }) => Date.now() - time < SETTLED_MS)
  }

  #read() {
    const all = this.platform.loadDraft?.(this.owner, DRAFT_KEY) as SentOrder[] | undefined
    return all?.filter(({ time }) => Date.now() - time < KEPT_MS) ?? []
  }

  /** What was refused or never sent makes room. */
  #write(sent: SentOrder) {
    const open = this.#read().filter(({ taskId, unanswered }) => taskId || unanswered)
    const others = open.filter(({ requestId }) => requestId !== sent.requestId)
    this.platform.storeDraft?.(this.owner, DRAFT_KEY, [...others, sent].slice(-MOST_KEPT))
  }
}
