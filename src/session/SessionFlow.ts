import { markRaw } from 'vue'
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
import type { PendingSpeechSubmission, SpeechInput } from './pendingSpeech'
import type { AssetRecord, TaskStatus } from './records'
import { SentOrders } from './SentOrders'
import { SessionVault } from './SessionVault'
import { restoreSession, signIn, signInByWechat } from './signIn'
import {
  clearPendingSpeech,
  loadPendingSpeech,
  openSpeech,
  prepareSpeechRetry,
  quoteSpeech,
  retrySpeech,
  storePendingSpeech,
  submitSpeech,
} from './speechSubmission'
import { StoredOrder } from './StoredOrder'
import {
  giveUpSubmission,
  refreshTask,
  resultOf,
  submitVideo,
  taskIdsOf,
  type FreeQuota,
  type SubmissionInput,
} from './submission'
import { RECORDED_TASKS } from './taskTypes'
import {
  cancelUpload,
  chooseVideo,
  reuseVideoAsset,
  uploadPortrait,
  uploadVideo,
  useVideoAsset,
} from './videoSource'

/**
 * The signed-in session and its one task at a time: choose, upload, submit, follow, save. What the service has confirmed
 * stands in the recovery record at once, so that no crash and no lost reply starts or charges a task twice.
 */
export class SessionFlow extends Model {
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
  /** Whose saved credential this run has found first, also when it could not be checked. */
  savedOwner = 0
  /** Raised by every end of a session. */
  sessionRevision = 0
  storageError = ''
  /** The signed-in user's speech that no task is known for. */
  pendingSpeech: PendingSpeechSubmission | undefined = undefined
  /** A submission is going out, and nothing has failed yet. */
  submitting = false
  /** A look-up has brought no task for the started record, so the user may give it up. */
  mayGiveUp = false
  /** How many look-ups of the started record are on their way. */
  lookUps = 0
  readonly vault: SessionVault | undefined
  #recoveryRevision = 0

  constructor(readonly platform: PlatformAdapter) {
    super()
    this.vault = platform.secureSession && markRaw(new SessionVault(platform.secureSession))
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

  restore = () => restoreSession(this)
  login = (phone: string, secret: string, mode: 'sms' | 'password' = 'password') =>
    signIn(this, phone, secret, mode)
  loginWechat = () => signInByWechat(this)

  async persistSession() {
    if (!this.vault) return
    const { sessionRevision, token, owner } = this
    const current = () => this.sessionRevision === sessionRevision && this.token === token
    try {
      await this.vault.save({ token, owner })
      if (current()) this.storageError = ''
    } catch {
      if (!current()) return
      this.storageError = 'SECURE_STORAGE_ERROR'
      await this.vault.clear().catch(() => undefined)
    }
  }

  async rotateToken(token: string) {
    this.token = token
    await this.persistSession()
  }

  /** Signs out on this phone, whatever runs. The service is told, but nobody waits for it or for the network. */
  async logout() {
    const { token } = this
    // Who signs out means this phone, also where another tab has signed in since.
    const ended = this.clearSession(this.vault?.clear())
    if (token) {
      this.platform.request('/login/logout', 'GET', undefined, token, false).catch(() => undefined)
    }
    await ended
  }

  /**
   * Whether this session was ended in another tab, by signing out there or by signing in somebody else. A token that was
   * renewed there, as by a new password, counts here too.
   */
  async endedElsewhere() {
    const { token } = this
    const latest = await this.vault?.latestToken()
    if (latest === undefined || !this.owner || this.token !== token) return false
    if (latest) this.token = latest
    return !latest
  }

  /**
   * Ends the session here: nothing that still runs may write any more, and sign-in is usable at once. Of the stored
   * credentials only its own is removed, so that a newer one of another tab stays.
   */
  clearSession(removal = this.vault?.clear(this.token)) {
    this.sessionRevision++
    this.restored = true
    this.transfer?.cancel()
    this.#forgetOperation()
    this.forgetCredential()
    this.#forgetWork()
    this.pendingSpeech = undefined
    return Promise.resolve(removal).catch(() => {
      this.storageError = 'SECURE_STORAGE_ERROR'
    })
  }

  forgetCredential() {
    this.token = ''
    this.owner = 0
    this.firstLogin = false
    this.takeRecovery(undefined)
  }

  choose = (onPicked?: (video: PickedMedia) => void) => chooseVideo(this, onPicked)
  useAsset = (asset: AssetRecord) => useVideoAsset(this, asset)
  reuseAsset = (asset: AssetRecord) => reuseVideoAsset(this, asset)
  upload = () => uploadVideo(this)
  cancelUpload = () => cancelUpload(this)
  uploadImage = (onPicked?: (image: PickedMedia) => void) => uploadPortrait(this, onPicked)

  /** Forgets the current work, here and on the device. */
  startDraft() {
    if (this.busy) throw new Error('BUSY')
    this.refuseUnknown()
    this.#stored.remove(this.recovery)
    this.#forgetWork()
  }

  quota = (stage = 'submit') => this.api<FreeQuota>(`/task/erase/free-quota?stage=${stage}`)
  submit = (input: SubmissionInput) => submitVideo(this, input)
  refresh = (): Promise<void> => refreshTask(this)
  giveUpSubmission = () => giveUpSubmission(this)
  taskIds = (assetId: number, taskType: number) => taskIdsOf(this, assetId, taskType)
  result = () => resultOf(this)

  async save() {
    if (this.busy) throw new Error('BUSY')
    await this.exclusively(async () => {
      const { url, name } = await this.result()
      await this.platform.saveVideo(url, name)
    })
  }

  get pendingSpeechSubmission() {
    return openSpeech(this)
  }

  submitSpeech = (input: SpeechInput, credits: number) => submitSpeech(this, input, credits)
  prepareSpeechRetry = () => prepareSpeechRetry(this)
  retrySpeechSubmission = (credits: number) => retrySpeech(this, credits)
  quoteSpeechSubmission = (input: SpeechInput) => quoteSpeech(this, input)
  storePendingSpeech = (record: PendingSpeechSubmission) => storePendingSpeech(this, record)
  loadPendingSpeech = () => loadPendingSpeech(this)
  clearPendingSpeech = (owner: number) => clearPendingSpeech(this, owner)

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
    // What was given up here may have been sent again there, under the same id.
    return this.#stored.other(this.recovery?.submitStarted ? this.recovery : undefined)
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

  takeRecovery(record: SubmissionRecovery | undefined) {
    this.#recoveryRevision++
    this.recovery = record
    this.mayGiveUp = false
    this.lookUps = 0
  }

  /** Runs one operation at a time; one that outlives its session no longer counts. */
  async exclusively<T>(work: (ended: () => boolean) => Promise<T>) {
    const ended = this.sessionEnded()
    this.busy = true
    try {
      return await work(ended)
    } finally {
      if (!ended()) this.#forgetOperation()
    }
  }

  /** A test that is true once the session of now has ended. */
  sessionEnded() {
    const { sessionRevision } = this
    return () => this.sessionRevision !== sessionRevision
  }

  /** A test that is true once the record of now was replaced, as by the end of its session. */
  recordReplaced() {
    const revision = this.#recoveryRevision
    return () => revision !== this.#recoveryRevision
  }

  get #stored() {
    const { owner, platform } = this
    const load = () => platform.load(owner, RECORDED_TASKS)
    return new StoredOrder<SubmissionRecovery>(
      { load, store: platform.store, remove: () => platform.remove(owner) },
      ({ submitStarted, taskId }) => submitStarted && !taskId,
      ({ requestId }) => requestId,
    )
  }

  #forgetOperation() {
    this.busy = this.submitting = this.uploading = false
    this.transfer = undefined
  }

  #forgetWork() {
    this.video = undefined
    this.takeRecovery(undefined)
    this.task = undefined
    this.resultUrl = ''
    this.progress = 0
    this.recoveryError = ''
  }
}
