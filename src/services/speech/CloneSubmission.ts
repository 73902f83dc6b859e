import type { PickedMedia, UploadTicket } from '@/platform/types'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { Model } from '@/session/Model'
import { isRefusal } from '@/session/paidSubmission'
import type { VoiceRecord } from '@/session/records'
import { uploadKind } from './cloneRules'

/** A clone that may have reached the service. */
export interface PendingClone {
  owner: number
  /** The file id of its clip. */
  audioS3Id: number
  /** The user's voices just before it was sent. */
  priorIds: string[]
}

export interface CloneOrder {
  name: string
  remark?: string
  audioS3Id: number
  format: string
  audioSource: 'upload' | 'library' | 'record'
}

const DRAFT_KEY = 'voice-clone'

/**
 * Sends a clone so that it takes one slot. The service knows no request id for it: a record on the device stands until the
 * new voice is known, as the one voice of that clip that was not there before.
 */
export class CloneSubmission extends Model {
  pending: PendingClone | null = null
  /** The service was asked and has no such voice, so the record may be dropped. */
  unclaimed = false
  #sending = false

  constructor(private readonly library: AccountLibrary) {
    super()
  }

  restore() {
    this.pending = this.#stored(this.library.session().owner) ?? this.pending
    this.unclaimed = false
  }

  /** Reads the device, where another tab may have left a record. */
  refuseWhilePending() {
    this.restore()
    if (this.pending) throw new Error('CLONE_SUBMISSION_UNKNOWN')
  }

  /** Gives the file id of the clip. */
  async upload({ path, name, format, size }: PickedMedia, onProgress: (percent: number) => void) {
    const { library } = this
    const file = { name, format, size, kind: uploadKind(format) }
    const ticket = await library.api<UploadTicket>('/file/app-upload/media', 'POST', file)
    await library.platform.upload(ticket, path, onProgress).done
    await library.api(`/file/app-upload/${ticket.fileId}/complete`, 'POST')
    return ticket.fileId
  }

  /** Gives the id of the new voice; nothing when the wizard has moved on. */
  async send(order: CloneOrder, current: () => boolean) {
    const priorIds = (await this.#ownVoices()).map(({ id }) => id)
    if (!current()) return undefined
    this.refuseWhilePending()
    const record = { owner: this.library.session().owner, audioS3Id: order.audioS3Id, priorIds }
    this.library.platform.storeDraft?.(record.owner, DRAFT_KEY, record)
    this.pending = record
    this.#sending = true
    try {
      const id = await this.library.api<string | number | null>('/user/timbre/info/saveUpdate', 'POST', order)
      if (!current()) return undefined
      if (!id) throw new Error('CLONE_SUBMISSION_UNKNOWN')
      this.#forget(record)
      return String(id)
    } catch (error) {
      if (current() && isRefusal(error)) this.#forget(record)
      throw error
    } finally {
      this.#sending = false
    }
  }

  /** Gives the id of the voice that the pending clone has made; nothing when none is pending any more. */
  async find() {
    const record = this.pending
    if (!record) return undefined
    const answered = !this.#sending
    const voices = await this.#ownVoices()
    if (!sameClone(this.pending, record)) return undefined
    const [made, another] = voices.filter(
      ({ id, audioS3Id }) => Number(audioS3Id) === record.audioS3Id && !record.priorIds.includes(id),
    )
    if (!made || another) {
      this.unclaimed = answered
      throw new Error('CLONE_SUBMISSION_UNKNOWN')
    }
    this.#forget(record)
    return made.id
  }

  giveUp() {
    if (this.pending && this.unclaimed) this.#forget(this.pending)
  }

  /** The record stays on the device. */
  clear() {
    this.pending = null
    this.unclaimed = false
  }

  async #ownVoices() {
    const page = { offset: 0, limit: 200, orderBy: 'createTime' }
    const voices = await this.library.api<(Omit<VoiceRecord, 'id'> & { id: string | number })[]>(
      '/user/timbre/info/page',
      'POST',
      page,
    )
    return voices.map(({ id, audioS3Id }) => ({ id: String(id), audioS3Id }))
  }

  #stored(owner: number) {
    const record = Object(this.library.platform.loadDraft?.(owner, DRAFT_KEY)) as PendingClone
    const whole =
      record.owner === owner && Array.isArray(record.priorIds) && Number.isSafeInteger(record.audioS3Id)
    return whole ? record : null
  }

  #forget(record: PendingClone) {
    // By now the device may hold another tab's record.
    if (sameClone(this.#stored(record.owner), record))
      this.library.platform.removeDraft?.(record.owner, DRAFT_KEY)
    this.clear()
  }
}

const sameClone = (one: PendingClone | null, other: PendingClone) =>
  JSON.stringify(one) === JSON.stringify(other)
