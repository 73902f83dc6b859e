import type { AccountLibrary } from '@/session/AccountLibrary'
import { Latest } from '@/session/Latest'
import { Model } from '@/session/Model'
import { findPaid, isRefusal, sendPaid, submissionPath } from '@/session/paidSubmission'
import { speechWork, type SpeechInput } from '@/session/pendingSpeech'
import type { AssetRecord, WorkRecord } from '@/session/records'
import { WorkFailure } from '@/session/WorkFailure'
import { isSpeechSubmission, type AvatarSpeechSubmission } from './avatarRecords'
import { StoredSubmission } from './StoredSubmission'

/** The paid speech of an avatar, from its record on the device to its sound in the library. */
export class AvatarSpeechTask extends Model {
  pending: AvatarSpeechSubmission | undefined = undefined
  busy = false
  /** The service refused to tell of the task or to hand out its sound, so waiting may lead nowhere. */
  lost = false
  /** The service does not know the submission and did not take it again, so it may be given up. */
  unclaimed = false
  /** The last speech that was made, and the signature of the draft that it was made from. */
  audio: AssetRecord | undefined = undefined
  fingerprint = ''
  readonly #stored: StoredSubmission<AvatarSpeechSubmission>
  readonly #latest = new Latest()

  constructor(private readonly library: AccountLibrary) {
    super()
    this.#stored = new StoredSubmission(
      library,
      'avatar-audio',
      isSpeechSubmission,
      (record) => record.requestId,
    )
  }

  /** Takes up what an earlier run or another tab has left open. */
  restore() {
    this.pending ??= this.#stored.load()
  }

  /** Stores a new submission, which `send` then sends. */
  begin(input: SpeechInput, credits: number, fingerprint: string) {
    this.restore()
    if (this.busy || this.pending) throw new Error('SUBMIT_UNKNOWN')
    const requestId = this.library.paid.requestId(speechWork(input))
    const record = { owner: this.library.session().owner, requestId, input, credits, taskId: 0, fingerprint }
    this.#stored.store(record)
    this.pending = record
  }

  /** Makes sure that the service has the task: it is looked up before it is ever sent. */
  async send() {
    const { pending } = this
    if (this.busy || !pending || pending.taskId) return
    const current = this.#latest.follow()
    this.busy = true
    try {
      const taskId = await this.#taskOf(pending, current)
      if (!current()) return
      pending.taskId = taskId
      this.unclaimed = false
      this.#note(pending)
    } finally {
      if (current()) this.busy = false
    }
  }

  /** Asks how far the task is; true when its sound has just become `audio`. */
  async follow() {
    const { pending } = this
    if (!pending?.taskId) return false
    const current = this.#latest.follow()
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

  /** Ends the record. A request without a task keeps its id among the paid works. */
  drop() {
    if (this.pending) this.#stored.remove(this.pending)
    this.#forget()
  }

  clear() {
    this.#forget()
    this.audio = undefined
    this.fingerprint = ''
  }

  #forget() {
    this.#latest.drop()
    this.pending = undefined
    this.busy = false
    this.lost = this.unclaimed = false
  }

  async #taskOf(pending: AvatarSpeechSubmission, current: () => boolean) {
    const { library } = this
    const { paid } = library
    const { input, requestId, credits: authorizedCredits } = pending
    const lookUp = () => library.api(submissionPath(requestId))
    const sentBefore = paid.wasSent(requestId)
    const known = await findPaid(paid, requestId, lookUp)
    if (known || !current()) return known
    this.unclaimed = sentBefore
    return sendPaid(paid, {
      work: speechWork(input),
      requestId,
      mark: (started) => {
        if (started) this.#stored.store(pending)
        else if (current()) this.drop()
      },
      lookUp,
      send: () =>
        library.api('/task/text-dubbing/submissions', 'POST', { ...input, requestId, authorizedCredits }),
    })
  }

  async #assetOf(taskId: number) {
    const assetId = await this.library.api<number>(`/task/${taskId}/to-asset`, 'POST')
    return this.library.asset(assetId)
  }

  #note(pending: AvatarSpeechSubmission) {
    try {
      this.#stored.store(pending)
    } catch {
      // Without room for the task's id, the stored request id still finds it.
    }
  }
}
