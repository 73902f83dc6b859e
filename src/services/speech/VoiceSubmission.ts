import type { AccountLibrary } from '@/session/AccountLibrary'
import { isRefusal } from '@/session/isRefusal'
import { Model } from '@/session/Model'
import type { VoiceRecord } from '@/session/records'
import { draftPlace, StoredOrder } from '@/session/StoredOrder'
import { VOICE_TYPES } from './VoiceStore'

/** What tells the voice of a submission from others that are new: a clone's clip by its file id, or a design's name. */
type VoiceSign = { audioS3Id: number; designName?: never } | { audioS3Id?: never; designName: string }

/** A new voice that may have reached the service. */
type PendingVoice = VoiceSign & {
  owner: number
  /** The user's voices just before it was sent. */
  priorIds: string[]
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
  /** The ids of the voices made in this run, which the service may not list yet. */
  readonly #made: string[] = []

  constructor(
    private readonly library: AccountLibrary,
    /** Names the record on the device. */
    private readonly draftKey: 'voice-clone' | 'voice-design',
  ) {
    super()
  }

  /** The outcome is open. */
  get unconfirmed() {
    return this.pending !== null && !this.sending
  }

  restore() {
    this.pending = this.#stored.load() ?? this.pending
    this.mayGiveUp = false
  }

  /** Reads the device, where another tab may have left a record. */
  refuseWhilePending() {
    this.restore()
    if (this.pending) throw new Error('CLONE_SUBMISSION_UNKNOWN')
  }

  /** Gives the reply to the order. */
  async send<T>(sign: VoiceSign, order: () => Promise<T>) {
    const voices = await this.#ownVoices()
    this.refuseWhilePending()
    const dropped = this.#dropped
    const missing = dropped.filter((earlier) => !madeBy(earlier, voices).length)
    if (missing.length < dropped.length) {
      this.#dropped = missing
      throw new Error('CLONE_ARRIVED_LATE')
    }
    const { owner } = this.library.session()
    const record = { owner, ...sign, priorIds: [...voices.map(({ id }) => id), ...this.#made] }
    this.#stored.store(record)
    this.pending = record
    this.sending = true
    try {
      const reply = await order()
      this.#made.push(String(reply))
      this.#forget(record)
      // What was dropped meanwhile is this very voice, in a tab that has yet to hear of it.
      this.#dropped = this.#dropped.slice(dropped.length)
      return reply
    } catch (error) {
      if (isRefusal(error)) this.#drop(record)
      throw error
    } finally {
      this.sending = false
    }
  }

  /** Gives the id of the voice that the pending order has made; nothing when none is pending. */
  async find() {
    const record = this.pending
    if (!record) return undefined
    const [made, another] = madeBy(record, await this.#ownVoices())
    if (!made || another) {
      this.mayGiveUp = true
      throw new Error('CLONE_SUBMISSION_UNKNOWN')
    }
    this.#forget(record)
    this.#dropped = []
    return made.id
  }

  giveUp() {
    if (this.pending && this.mayGiveUp) this.#drop(this.pending)
  }

  /** The record stays on the device. */
  clear() {
    this.pending = null
    this.mayGiveUp = false
  }

  /** The service writes an id as a text or as a number. */
  async #ownVoices(): Promise<VoiceRecord[]> {
    const page = { offset: 0, limit: 200, orderBy: 'createTime' }
    const voices = await this.library.api<(Omit<VoiceRecord, 'id'> & { id: string | number })[] | null>(
      '/user/timbre/info/page',
      'POST',
      page,
    )
    return (voices ?? []).map((voice) => ({ ...voice, id: String(voice.id) }))
  }

  get #stored() {
    const { owner } = this.library.session()
    return new StoredOrder<PendingVoice>(
      draftPlace(this.library.platform, owner, this.draftKey),
      (record) =>
        record.owner === owner &&
        Array.isArray(record.priorIds) &&
        (record.designName || Number.isSafeInteger(record.audioS3Id)),
      (record) => JSON.stringify(record),
    )
  }

  /** The voices that were cleared or refused since the last one that was made. */
  get #dropped(): PendingVoice[] {
    const records = this.#droppedPlace.load()
    return Array.isArray(records) ? records : []
  }

  set #dropped(records) {
    try {
      this.#droppedPlace.store(records)
    } catch {
      // A full store must not lock the tool.
    }
  }

  get #droppedPlace() {
    const { platform, session } = this.library
    return draftPlace(platform, session().owner, `${this.draftKey}-dropped`)
  }

  #drop(record: PendingVoice) {
    this.#forget(record)
    this.#dropped = [...this.#dropped, record]
  }

  #forget(record: PendingVoice) {
    this.#stored.remove(record)
    this.clear()
  }
}

function madeBy({ audioS3Id, designName, priorIds }: PendingVoice, voices: VoiceRecord[]) {
  const added = voices.filter(({ id }) => !priorIds.includes(id))
  if (!designName) return added.filter((voice) => Number(voice.audioS3Id) === audioS3Id)
  return added.filter(({ name, type }) => type === VOICE_TYPES.design && name === designName)
}
