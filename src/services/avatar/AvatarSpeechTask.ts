import type { AccountLibrary } from '@/session/AccountLibrary'
import { isRefusal } from '@/session/isRefusal'
import { Model } from '@/session/Model'
import { OpenOrder } from '@/session/OpenOrder'
import { speechOrder, type SpeechInput } from '@/session/pendingSpeech'
import type { AssetRecord, WorkRecord } from '@/session/records'
import { WorkFailure } from '@/session/WorkFailure'
import { isSpeechSubmission, type AvatarSpeechSubmission } from './avatarRecords'

/** The paid speech of an avatar, from its record on the device to its sound in the library. */
export class AvatarSpeechTask extends Model {
  readonly order: OpenOrder<AvatarSpeechSubmission>
  /** The service refused to tell of the task or to hand out its sound, so waiting may lead nowhere. */
  lost = false
  /** The last speech that was made, and the signature of the draft that it was made from. */
  audio: AssetRecord | undefined = undefined
  fingerprint = ''

  constructor(private readonly library: AccountLibrary) {
    super()
    this.order = new OpenOrder<AvatarSpeechSubmission>(library, {
      draftKey: () => 'avatar-audio',
      isWhole: (record, owner) => record.owner === owner && isSpeechSubmission(record),
      idOf: (record) => record.requestId,
      paid: ({ input, credits }) => speechOrder(library, input, credits),
    })
  }

  get pending() {
    return this.order.pending
  }

  get busy() {
    return this.order.busy
  }

  async submit(input: SpeechInput, credits: number, fingerprint: string) {
    const { owner } = this.library.session()
    const speech = { input, credits, taskId: 0, fingerprint }
    // The very same speech that exists since an earlier attempt is simply used.
    const taskId = await this.order.submit((requestId) => ({ owner, requestId, ...speech }), false)
    this.order.update({ taskId })
  }

  /** Makes sure that the service has the task. */
  async sendAgain() {
    if (this.busy || !this.pending || this.pending.taskId) return
    this.order.update({ taskId: await this.order.sendAgain() })
  }

  /** Asks how far the task is; true when its sound has just become `audio`. */
  async follow() {
    const { pending } = this
    if (!pending?.taskId) return false
    const current = this.order.follow()
    try {
      const task = await this.library.api<WorkRecord>(`/task/${pending.taskId}`)
      const audio = current() && task.status === 1 ? await this.#assetOf(pending.taskId) : undefined
      if (!current()) return false
      this.lost = false
      if (task.status === 0) return false
      this.drop()
      if (!audio) throw new WorkFailure(task, 'SPEECH_FAILED')
      this.audio = audio
      this.fingerprint = pending.fingerprint
      return true
    } catch (error) {
      if (current() && isRefusal(error)) this.lost = true
      throw error
    }
  }

  giveUp() {
    if (this.lost) return this.drop()
    this.order.giveUp()
  }

  drop() {
    this.order.drop()
    this.lost = false
  }

  clear() {
    this.order.clear()
    this.lost = false
    this.audio = undefined
    this.fingerprint = ''
  }

  async #assetOf(taskId: number) {
    const assetId = await this.library.api<number>(`/task/${taskId}/to-asset`, 'POST')
    return this.library.asset(assetId)
  }
}
