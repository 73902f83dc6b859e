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
import { messageOf } from './messageOf'
import { Model } from './Model'
import { PaidWorks } from './PaidWorks'
import type { PendingSpeechSubmission } from './pendingSpeech'
import type { TaskStatus, UserRecord } from './records'
import { SessionVault } from './SessionVault'
import { isId } from './valueChecks'
import { runWechatAuthorization } from './wechatAuthorization'

interface SignInReply {
  tokenValue: string
  firstLogin?: number
}

/**
 * The signed-in session: the current credential, how it is won, kept in protected storage and given up. It also holds
 * the state that ends with the session; the workbench and the speech submission build on it.
 */
export abstract class SignedSession extends Model {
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
  /** The service answered that it knows no task of the started record, so the user may give it up. */
  unclaimed = false
  readonly vault: SessionVault | undefined
  #operation = 0
  #recoveryRevision = 0

  constructor(readonly platform: PlatformAdapter) {
    super()
    this.vault = platform.secureSession && markRaw(new SessionVault(platform.secureSession))
  }

  /** Finds the task of a started record and fetches the known one. */
  abstract refresh(): Promise<void>
  abstract loadPendingSpeech(): Promise<void>

  /** What the signed-in user has sent to be paid. */
  get paid() {
    return new PaidWorks(this.platform, this.owner)
  }

  /** Sends with the current token, also while nobody is signed in. */
  async api<T = unknown>(path: string, method: HttpMethod = 'GET', body?: RequestBody, form = false) {
    const reply = await this.platform.request<T>(path, method, body, this.token, form)
    if (reply.code !== 0) throw new ServiceError(reply.code, reply.message)
    return reply.result
  }

  /** Stores the recovery record on the device. */
  remember() {
    if (!this.recovery) return
    if (this.openElsewhere()) throw new Error('SUBMIT_UNKNOWN')
    this.platform.store({ ...this.recovery })
  }

  /** Stores a step that costs nothing when it is forgotten, so it goes on where it can't be stored. */
  protected note() {
    try {
      this.remember()
    } catch {
      // A submission says so before anything is sent.
    }
  }

  /** The unresolved submission that another tab of the same user keeps in the one place there is. */
  protected openElsewhere() {
    const stored = this.platform.load(this.owner)
    const open = stored?.submitStarted && !stored.taskId && stored.requestId !== this.recovery?.requestId
    return open ? stored : undefined
  }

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

  async restore() {
    const { vault } = this
    if (this.restored || this.busy || this.owner || !vault) return false
    return this.exclusively(async () => {
      const ended = this.sessionEnded()
      try {
        const saved = await vault.load()
        if (ended()) return false
        if (!saved) {
          this.restored = true
          return false
        }
        this.token = saved.token
        this.owner = saved.owner
        const user = await this.api<UserRecord | null>('/user/getUserInfo')
        if (ended()) return false
        if (user?.id !== saved.owner) {
          await this.clearSession()
          throw new Error('SESSION_CHANGED')
        }
        await this.#loadRecords()
        if (ended()) return false
        this.restored = true
        return true
      } catch (error) {
        if (!ended()) this.#forgetCredential()
        throw error
      }
    })
  }

  async login(phone: string, secret: string, mode: 'sms' | 'password' = 'password') {
    if (this.busy || this.owner) throw new Error('BUSY')
    await this.exclusively(async () => {
      const ended = this.sessionEnded()
      try {
        const [path, field] =
          mode === 'sms'
            ? ['/login/loginByPhoneAndMsg', 'code']
            : ['/login/loginByPhoneAndPassword', 'password']
        const body = { phone, [field]: secret, endpoint: 'APP' }
        await this.#adopt(await this.api<SignInReply>(path, 'POST', body, true))
        this.restored = true
        await this.persistSession()
        await this.#loadRecords()
        if (ended()) throw new Error('SESSION_CHANGED')
      } catch (error) {
        if (!ended()) this.#forgetCredential()
        throw error
      }
    })
    const { recovery } = this
    if (!recovery?.taskId && !recovery?.submitStarted) return
    await this.#resolveRecovery(() => !this.owner || !this.token)
  }

  async loginWechat() {
    if (this.busy || this.owner) throw new Error('BUSY')
    await this.exclusively(async () => {
      const ended = this.sessionEnded()
      try {
        const { token } = await runWechatAuthorization(
          'login',
          (path, method, body) => this.api(path, method, body),
          this.platform.wechatAuthorize,
          () => this.token,
        )
        const reply = token as SignInReply | undefined
        if (!reply?.tokenValue) throw new Error('SESSION_TOKEN_MISSING')
        await this.#adopt(reply)
        await this.#loadRecords()
        if (ended()) throw new Error('SESSION_CHANGED')
        this.restored = true
        await this.persistSession()
      } catch (error) {
        if (!ended()) await this.clearSession()
        throw error
      }
    })
    if (this.recovery?.submitStarted) await this.#resolveRecovery(() => !this.owner)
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
    this.transfer = undefined
    this.#operation++
    this.busy = false
    this.uploading = false
    this.firstLogin = false
    this.token = ''
    this.owner = 0
    this.forgetWork()
    this.pendingSpeech = undefined
    this.pendingSpeechOwner = 0
    return Promise.resolve(removal).catch(() => {
      this.storageError = 'SECURE_STORAGE_ERROR'
    })
  }

  /** Runs one operation at a time; one that outlives its session no longer counts. */
  protected async exclusively<T>(work: () => Promise<T>) {
    const operation = ++this.#operation
    this.busy = true
    try {
      return await work()
    } finally {
      if (operation === this.#operation) this.busy = false
    }
  }

  protected forgetWork() {
    this.video = undefined
    this.takeRecovery(undefined)
    this.task = undefined
    this.resultUrl = ''
    this.progress = 0
    this.recoveryError = ''
  }

  protected takeRecovery(record: SubmissionRecovery | undefined) {
    this.#recoveryRevision++
    this.recovery = record
    this.unclaimed = false
  }

  /** A test that is true once the session of now has ended. */
  protected sessionEnded() {
    const { sessionRevision } = this
    return () => this.sessionRevision !== sessionRevision
  }

  /** A test that is true once the record of now was replaced or its session has ended. */
  protected recordReplaced() {
    const revision = this.#recoveryRevision
    const ended = this.sessionEnded()
    return () => revision !== this.#recoveryRevision || ended()
  }

  async #adopt({ tokenValue, firstLogin }: SignInReply) {
    this.token = tokenValue
    this.firstLogin = firstLogin === 0
    const user = await this.api<UserRecord | null>('/user/getUserInfo')
    if (!isId(user?.id)) throw new Error('INVALID_USER')
    this.owner = user.id
  }

  async #loadRecords() {
    this.takeRecovery(this.platform.load(this.owner))
    await this.loadPendingSpeech()
  }

  async #resolveRecovery(signedOut: () => boolean) {
    try {
      await this.refresh()
    } catch (error) {
      if (signedOut()) throw error
      this.recoveryError = messageOf(error)
    }
  }

  #forgetCredential() {
    this.token = ''
    this.owner = 0
    this.takeRecovery(undefined)
  }
}
