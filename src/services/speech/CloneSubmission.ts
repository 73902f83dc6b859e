import type { PickedMedia, TransferHandle, UploadTicket } from '@/platform/types'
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

interface ListedVoice {
  id: string
  audioS3Id: number
}

const DRAFT_KEY = 'voice-clone'
/** The clones that were cleared or refused since the last one that made a voice. */
const DROPPED_KEY = 'voice-clone-dropped'

/**
 * Sends a clone so that it takes one slot. The service knows no request id for it: a record on the device stands until the
 * new voice is known, as the one voice of that clip that was not there before. A dropped clone may still arrive, so the
 * next one looks for it first.
 */
export class CloneSubmission extends Model {
  pending: PendingClone | null = null
  /** The service was asked and has no such voice, so the record may be dropped. */
  unclaimed = false
  #sending = false
  #transfer: TransferHandle | undefined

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
    this.#transfer = library.platform.upload(ticket, path, onProgress)
    await this.#transfer.done
    await library.api(`/file/app-upload/${ticket.fileId}/complete`, 'POST')
    return ticket.fileId
  }

  /** Gives the id of the new voice; nothing when the wizard has moved on, or a look-up found the voice first. */
  async send(order: CloneOrder, current: () => boolean) {
    const voices = await this.#ownVoices()
    if (!current()) return undefined
    this.refuseWhilePending()
    const { owner } = this.library.session()
    const dropped = this.#dropped(owner)
    const missing = dropped.filter((earlier) => !madeBy(earlier, voices).length)
    if (missing.length < dropped.length) {
      this.#keepDropped(owner, missing)
      throw new Error('CLONE_ARRIVED_LATE')
    }
    const record = { owner, audioS3Id: order.audioS3Id, priorIds: voices.map(({ id }) => id) }
    this.library.platform.storeDraft?.(owner, DRAFT_KEY, record)
    this.pending = record
    this.#sending = true
    try {
      const id = await this.library.api<string | number | null>('/user/timbre/info/saveUpdate', 'POST', order)
      if (!current()) return undefined
      if (!id) throw new Error('CLONE_SUBMISSION_UNKNOWN')
      this.#forget(record)
      // What was dropped meanwhile is this very clone, in a tab that has yet to hear of its voice.
      this.#keepDropped(owner, this.#dropped(owner).slice(dropped.length))
      return String(id)
    } catch (error) {
      if (!current()) throw error
      if (!this.pending) return undefined
      if (isRefusal(error)) this.#drop(record)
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
    const [made, another] = madeBy(record, voices)
    if (!made || another) {
      this.unclaimed = answered
      throw new Error('CLONE_SUBMISSION_UNKNOWN')
    }
    this.#forget(record)
    this.#keepDropped(record.owner, [])
    return made.id
  }

  giveUp() {
    if (this.pending && this.unclaimed) this.#drop(this.pending)
  }

  /** The record stays on the device. */
  clear() {
    this.#transfer?.cancel()
    this.pending = null
    this.unclaimed = false
  }

  async #ownVoices(): Promise<ListedVoice[]> {
    const page = { offset: 0, limit: 200, orderBy: 'createTime' }
    const voices = await this.library.api<(Omit<VoiceRecord, 'id'> & { id: string | number })[]>(
      '/user/timbre/info/page',
      'POST',
      page,
    )
    return voices.map(({ id, audioS3Id }) => ({ id: String(id), audioS3Id: Number(audioS3Id) }))
  }

  #stored(owner: number) {
    const record = this.library.platform.loadDraft?.(owner, DRAFT_KEY)
    return isCloneOf(owner, record) ? record : null
  }

  #dropped(owner: number) {
    const records = this.library.platform.loadDraft?.(owner, DROPPED_KEY)
    return Array.isArray(records) ? records.filter((record) => isCloneOf(owner, record)) : []
  }

  #keepDropped(owner: number, records: PendingClone[]) {
    const { platform } = this.library
    try {
      if (records.length) platform.storeDraft?.(owner, DROPPED_KEY, records)
      else platform.removeDraft?.(owner, DROPPED_KEY)
    } catch {
      // A full store must not lock the tool.
    }
  }

  #drop(record: PendingClone) {
    this.#forget(record)
    this.#keepDropped(record.owner, [...this.#dropped(record.owner), record])
  }

  #forget(record: PendingClone) {
    // By now the device may hold another tab's record.
    if (sameClone(this.#stored(record.owner), record))
      this.library.platform.removeDraft?.(record.owner, DRAFT_KEY)
    this.pending = null
    this.unclaimed = false
  }
}

function isCloneOf(owner: number, stored: unknown): stored is PendingClone {
  const record = Object(stored) as PendingClone
  return record.owner === owner && Array.isArray(record.priorIds) && Number.isSafeInteger(record.audioS3Id)
}

const madeBy = (clone: PendingClone, voices: ListedVoice[]) =>
  voices.filter(({ id, audioS3Id }) => audioS3Id === clone.audioS3Id && !clone.priorIds.includes(id))

const sameClone = (one: PendingClone | null, other: PendingClone) =>
  JSON.stringify(one) === JSON.stringify(other)
