import { markRaw } from 'vue'
import type { PickedMedia, PlatformAdapter } from '@/platform/types'
import type { PendingSpeechSubmission, SpeechInput } from './pendingSpeech'
import type { AssetRecord } from './records'
import { SessionState } from './SessionState'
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
import {
  giveUpSubmission,
  refreshTask,
  resultOf,
  submitVideo,
  taskIdsOf,
  type FreeQuota,
  type SubmissionInput,
} from './submission'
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
export class SessionFlow extends SessionState {
  readonly vault: SessionVault | undefined

  constructor(platform: PlatformAdapter) {
    super(platform)
    this.vault = platform.secureSession && markRaw(new SessionVault(platform.secureSession))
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
    this.restored = true
    this.forgetSession()
    return Promise.resolve(removal).catch(() => {
      this.storageError = 'SECURE_STORAGE_ERROR'
    })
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
    this.dropWork()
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
}
