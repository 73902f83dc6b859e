import type { PickedMedia, TransferHandle } from '@/platform/types'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { isRefusal } from '@/session/isRefusal'
import { USER_CANCELLED } from '@/session/isUserCancelled'
import { Model } from '@/session/Model'
import type { VoiceRecord } from '@/session/records'
import { draftPlace, StoredOrder } from '@/session/StoredOrder'
import { uploadFile } from '@/session/uploadFile'
import { uploadKind } from './cloneRules'
import { VOICE_TYPES } from './VoiceStore'

/** What tells the voice of a submission from others that are new: a clone's clip by its file id, or a design's name. */
type VoiceSign = { audioS3Id: number } | { designName: string }

/** A new voice that may have reached the service. */
export type PendingVoice = VoiceSign & {
  owner: number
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
  /** Empty for a clone. */
  designName: string
}

/**
 * Sends a new voice so that it takes one slot. The service knows no request id for it: a record on the device stands until
 * the voice is known, as the one with its sign that was not there before. A dropped one may still arrive, so the next one
 * looks for it first.
 */
export class VoiceSubmission extends Model {
  pending: PendingVoice | null = null
  /** A look-up has brought no such voice, so the record may be dropped. */
  mayGiveUp = false
  sending = false
  #transfer: TransferHandle | undefined

  constructor(
    private readonly library: AccountLibrary,
    /** Names the record on the device. */
    private readonly draftKey: 'voice-clone' | 'voice-design',
  ) {
    super()
  }

  /** Names the voices that were cleared or refused since the last one that was made. */
  get #droppedKey() {
    return `${this.draftKey}-dropped`
  }

  /** The outcome is open. */
  get unconfirmed() {
    return this.pending !== null && !this.sending
  }

  restore() {
    this.pending = this.#stored(this.library.session().owner).load() ?? this.pending
    this.mayGiveUp = false
  }

  /** Reads the device, where another tab may have left a record. */
  refuseWhilePending() {
    this.restore()
    if (this.pending) throw new Error('CLONE_SUBMISSION_UNKNOWN')
  }

  /** Gives the file id of the clip. */
  upload(clip: PickedMedia, onProgress: (percent: number) => void, current: () => boolean) {
    return uploadFile(
      this.library,
      'media',
      { ...clip, kind: uploadKind(clip.format) },
      {
        check: () => {
          if (!current()) throw new Error(USER_CANCELLED)
        },
        hold: (transfer) => (this.#transfer = transfer),
        onProgress,
      },
    )
  }

  /** Gives the reply to the order; nothing when the wizard has moved on, or a look-up found the voice first. */
  async send<T>(sign: VoiceSign, order: () => Promise<T>, current: () => boolean) {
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
    const record = { owner, ...sign, priorIds: voices.map(({ id }) => id) }
    this.#stored(owner).store(record)
    this.pending = record
    this.sending = true
    try {
      const reply = await order()
      if (!current()) return undefined
      this.#forget(record)
      // What was dropped meanwhile is this very voice, in a tab that has yet to hear of it.
      this.#keepDropped(owner, this.#dropped(owner).slice(dropped.length))
      return reply
    } catch (error) {
      if (!current()) throw error
      if (!this.pending) return undefined
      if (isRefusal(error)) this.#drop(record)
      throw error
    } finally {
      this.sending = false
    }
  }

  /** Gives the id of the voice that the pending order has made; nothing when none is pending any more. */
  async find() {
    const record = this.pending
    if (!record) return undefined
    const answered = !this.sending
    let failure: unknown
    const voices = await this.#ownVoices().catch((error: unknown) => {
      failure = error
      return []
    })
    if (!sameVoice(this.pending, record)) return undefined
    const [made, another] = madeBy(record, voices)
    if (!made || another) {
      this.mayGiveUp = answered
      throw failure ?? new Error('CLONE_SUBMISSION_UNKNOWN')
    }
    this.#forget(record)
    this.#keepDropped(record.owner, [])
    return made.id
  }

  giveUp() {
    if (this.pending && this.mayGiveUp) this.#drop(this.pending)
  }

  /** The record stays on the device. */
  clear() {
    this.#transfer?.cancel()
    this.pending = null
    this.mayGiveUp = false
  }

  async #ownVoices(): Promise<ListedVoice[]> {
    const page = { offset: 0, limit: 200, orderBy: 'createTime' }
    const voices = await this.library.api<(Omit<VoiceRecord, 'id'> & { id: string | number })[] | null>(
      '/user/timbre/info/page',
      'POST',
      page,
    )
    return (voices ?? []).map(({ id, audioS3Id, type, name }) => ({
      id: String(id),
      audioS3Id: Number(audioS3Id),
      designName: type === VOICE_TYPES.design ? name : '',
    }))
  }

  #stored(owner: number) {
    return new StoredOrder<PendingVoice>(
      draftPlace(this.library.platform, owner, this.draftKey),
      (record) => isVoiceOf(owner, record),
      (record) => JSON.stringify(record),
    )
  }

  #dropped(owner: number) {
    const records = this.library.platform.loadDraft?.(owner, this.#droppedKey)
    return Array.isArray(records) ? records.filter((record) => isVoiceOf(owner, record)) : []
  }

  #keepDropped(owner: number, records: PendingVoice[]) {
    const { platform } = this.library
    try {
      if (records.length) platform.storeDraft?.(owner, this.#droppedKey, records)
      else platform.removeDraft?.(owner, this.#droppedKey)
    } catch {
      // A full store must not lock the tool.
    }
  }

  #drop(record: PendingVoice) {
    this.#forget(record)
    this.#keepDropped(record.owner, [...this.#dropped(record.owner), record])
  }

  #forget(record: PendingVoice) {
    this.#stored(record.owner).remove(record)
    this.pending = null
    this.mayGiveUp = false
  }
}

function isVoiceOf(owner: number, stored: unknown): stored is PendingVoice {
  const record = Object(stored) as PendingVoice
  const signed = 'designName' in record ? record.designName : Number.isSafeInteger(record.audioS3Id)
  return record.owner === owner && Array.isArray(record.priorIds) && Boolean(signed)
}

function madeBy(order: PendingVoice, voices: ListedVoice[]) {
  const added = voices.filter(({ id }) => !order.priorIds.includes(id))
  if ('designName' in order) return added.filter(({ designName }) => designName === order.designName)
  return added.filter(({ audioS3Id }) => audioS3Id === order.audioS3Id)
}

const sameVoice = (one: PendingVoice | null, other: PendingVoice) =>
  JSON.stringify(one) === JSON.stringify(other)
