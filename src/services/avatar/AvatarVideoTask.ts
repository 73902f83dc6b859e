import type { AccountLibrary } from '@/session/AccountLibrary'
import { Latest } from '@/session/Latest'
import { Model } from '@/session/Model'
import { isAnswered, sendPaid } from '@/session/paidSubmission'
import { workKey } from '@/session/PaidWorks'
import { isVideoSubmission, type AvatarInput, type AvatarSubmission } from './avatarRecords'
import { StoredSubmission } from './StoredSubmission'

const videoWork = ({ imageAssetId, audioAssetId, aspectRatio, prompt }: AvatarInput & { prompt?: string }) =>
  workKey('avatar', imageAssetId, audioAssetId, aspectRatio, prompt)

/** The paid video of an avatar. The service can't be asked for it, but makes one task of a key however often it comes. */
export class AvatarVideoTask extends Model {
  pending: AvatarSubmission | undefined = undefined
  busy = false
  /** The submission was answered with a failure when it was sent again, so it may be given up. */
  refused = false
  readonly #stored: StoredSubmission<AvatarSubmission>
  readonly #latest = new Latest()

  constructor(private readonly library: AccountLibrary) {
    super()
    this.#stored = new StoredSubmission(
      library,
      'avatar',
      isVideoSubmission,
      (record) => record.idempotencyKey,
    )
  }

  /** Takes up what an earlier run or another tab has left open. */
  restore() {
    this.pending ??= this.#stored.load()
  }

  async submit(input: AvatarInput, prompt: string, maxAuthorizedCredits: number) {
    const { owner } = this.library.session()
    const video = { ...input, ...(prompt && { prompt }) }
    const idempotencyKey = this.library.paid.requestId(videoWork(video))
    this.pending = { owner, ...video, maxAuthorizedCredits, idempotencyKey }
    return this.#send(this.pending, () => this.drop())
  }

  async sendAgain() {
    if (this.busy || !this.pending) throw new Error('SUBMIT_UNKNOWN')
    try {
      return await this.#send(this.pending, () => undefined)
    } catch (error) {
      this.refused = isAnswered(error)
      throw error
    }
  }

  /** Ends the record. A key without a task stays among the paid works, so the same video gets it again. */
  drop() {
    if (this.pending) this.#stored.remove(this.pending)
    this.clear()
  }

  clear() {
    this.#latest.drop()
    this.pending = undefined
    this.busy = false
    this.refused = false
  }

  /** `unsent` is called when the device had no room for the record, so that nothing left it. */
  async #send(submission: AvatarSubmission, unsent: () => void) {
    const current = this.#latest.follow()
    this.busy = true
    try {
      const taskId = await sendPaid(this.library.paid, {
        work: videoWork(submission),
        requestId: submission.idempotencyKey,
        mark: (started) => (started ? this.#stored.store(submission) : unsent()),
        send: () => this.library.api('/avatar', 'POST', submission),
      })
      // The form stays locked until the video can be shown; it is paid whether or not the new balance can be read.
      if (current()) await this.library.account().catch(() => undefined)
      if (!current()) throw new Error('SESSION_CHANGED')
      this.drop()
      return taskId
    } finally {
      if (current()) this.busy = false
    }
  }
}
