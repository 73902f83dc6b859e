import { ServiceError } from '@/platform/ServiceError'
import type {
  HttpMethod,
  PickedMedia,
  PlatformAdapter,
  RequestBody,
  SubmissionRecovery,
  TransferHandle,
} from '@/platform/types'
import { Model } from './Model'
import type { PendingSpeechSubmission } from './pendingSpeech'
import type { TaskStatus } from './records'
import { findTask, SentOrders } from './SentOrders'
import { StoredOrder } from './StoredOrder'

/** What ends with the session: the credential, the one task in work, and its record on the device. */
export class SessionState extends Model {
  token = ''
  owner = 0
  /** The last sign-in was the account's first. */
  firstLogin = false
  video: PickedMedia | undefined = undefined
  recovery: SubmissionRecovery | undefined = undefined
  task: TaskStatus | undefined = undefined
  /** An operation of the flow is running; most others refuse to start. */
  busy = false
  uploading = false
  progress = 0
  resultUrl = ''
  /** Why an earlier submission could not be looked up after sign-in. */
  recoveryError = ''
  transfer: TransferHandle | undefined = undefined
  uploadCancelled = false
  /** The saved credential has been dealt with in this run of the app. */
  restored = false
  /** Raised by every end of a session. */
  sessionRevision = 0
  storageError = ''
  /** The last speech that no task is known for: its text also comes back from here after a refusal. */
  pendingSpeech: PendingSpeechSubmission | undefined = undefined
  pendingSpeechOwner = 0
  /** A submission is going out, and nothing has failed yet. */
  submitting = false
  /** A look-up has brought no task for the started record, so the user may give it up. */
  mayGiveUp = false
  readonly findTask = findTask(this)
  #operation = 0
  #recoveryRevision = 0

  constructor(readonly platform: PlatformAdapter) {
    super()
  }

  /** What the signed-in user has sent to be paid. */
  get paid() {
    return new SentOrders(this.platform, this.owner)
  }

  /** A submission may have reached the service, which has not named its task yet. */
  get submissionUnknown() {
    return Boolean(this.recovery?.submitStarted && !this.recovery.taskId)
  }

  /** The outcome of a submission is open. */
  get unconfirmed() {
    return this.submissionUnknown && !this.submitting
  }

  /** Sends with the current token, also while nobody is signed in. */
  async api<T = unknown>(path: string, method: HttpMethod = 'GET', body?: RequestBody, form = false) {
    const reply = await this.platform.request<T>(path, method, body, this.token, form)
    if (reply.code !== 0) throw new ServiceError(reply.code, reply.message)
    return reply.result
  }

  /** Stores the recovery record on the device. */
  remember() {
    if (this.recovery) this.#stored.store({ ...this.recovery })
  }

  /** Stores a step that costs nothing when it is forgotten, so it goes on where it can't be stored. */
  note() {
    try {
      this.remember()
    } catch {
      // A submission says so before anything is sent.
    }
  }

  /** The unresolved submission that another tab of the same user keeps in the one place there is. */
  openElsewhere() {
    return this.#stored.other(this.recovery)
  }

  /** Takes up a submission that another tab has left open, in place of this tab's video. */
  takeUpOpen() {
    const open = this.openElsewhere()
    if (!open) return
    this.video = undefined
    this.takeRecovery(open)
  }

  /** An open submission comes first. */
  refuseUnknown() {
    this.takeUpOpen()
    if (this.submissionUnknown) throw new Error('SUBMIT_UNKNOWN')
  }

  /** Runs one operation at a time; one that outlives its session no longer counts. */
  async exclusively<T>(work: () => Promise<T>) {
    const operation = ++this.#operation
    this.busy = true
    try {
      return await work()
    } finally {
      if (operation === this.#operation) {
        this.busy = this.submitting = this.uploading = false
        this.transfer = undefined
      }
    }
  }

  /** Forgets the session, the work in it and whatever still runs for it. */
  forgetSession() {
    this.sessionRevision++
    this.#operation++
    this.transfer?.cancel()
    this.transfer = undefined
    this.busy = this.submitting = this.uploading = this.firstLogin = false
    this.token = ''
    this.owner = 0
    this.forgetWork()
    this.pendingSpeech = undefined
    this.pendingSpeechOwner = 0
  }

  /** Forgets the work in hand, here and on the device. */
  dropWork() {
    this.#stored.remove(this.recovery)
    this.forgetWork()
  }

  forgetWork() {
    this.video = undefined
    this.takeRecovery(undefined)
    this.task = undefined
    this.resultUrl = ''
    this.progress = 0
    this.recoveryError = ''
  }

  takeRecovery(record: SubmissionRecovery | undefined) {
    this.#recoveryRevision++
    this.recovery = record
    this.mayGiveUp = false
  }

  get #stored() {
    const { owner, platform } = this
    const load = () => platform.load(owner)
    return new StoredOrder<SubmissionRecovery>(
      { load, store: platform.store, remove: () => platform.remove(owner) },
      ({ submitStarted, taskId }) => submitStarted && !taskId,
      ({ requestId }) => requestId,
    )
  }

  /** A test that is true once the session of now has ended. */
  sessionEnded() {
    const { sessionRevision } = this
    return () => this.sessionRevision !== sessionRevision
  }

  /** A test that is true once the record of now was replaced or its session has ended. */
  recordReplaced() {
    const revision = this.#recoveryRevision
    const ended = this.sessionEnded()
    return () => revision !== this.#recoveryRevision || ended()
  }
}
