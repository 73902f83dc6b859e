import type { PlatformAdapter } from '@/platform/types'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { isCode, isStrongPassword } from '@/session/entryRules'
import { Latest } from '@/session/Latest'
import { Model } from '@/session/Model'
import type { SessionCredential } from '@/session/records'
import { runWechatAuthorization } from '@/session/wechatAuthorization'
import { writeAlone } from '@/session/writeAlone'
import { RightsLedger } from './RightsLedger'

export type IdentityProvider = 'EMAIL' | 'WECHAT_OPEN'
export type CodeKind = 'set' | 'bindPhone' | 'bindEmail' | 'cancelUser' | 'cancelEmail'

const CODE_PAUSE_MS = 60_000

/** The ways to sign in to the account: phone, e-mail, WeChat and password; and closing it. One change runs at a time. */
export class AccountSecurity extends Model {
  /** What the service offers; it is the same for every user, so it outlasts a sign-out. */
  capabilities: { emailVerification?: boolean } = { emailVerification: false }
  /** Both the phone and the service offer WeChat. */
  wechatAvailable = false
  busy = false
  /** By kind and target, the moment from which another code may be asked for. */
  codeSentUntil: Record<string, number> = {}
  /** Settles when no change that ends the token awaits its answer, and whoever asked for one has gone on. */
  answered: Promise<unknown> = Promise.resolve()
  readonly ledger: RightsLedger
  readonly #latest = new Latest()

  constructor(
    private readonly platform: PlatformAdapter,
    private readonly session: () => SessionCredential,
    private readonly adopt: (token: string) => Promise<void>,
    private readonly library: AccountLibrary,
  ) {
    super()
    this.ledger = new RightsLedger(library)
  }

  /** Without a phone number, WeChat is what proves who closes the account. */
  get wechatOnly() {
    return !this.library.user?.phone && this.library.user?.wechatBound === true
  }

  clear() {
    this.#latest.drop()
    this.wechatAvailable = this.busy = false
    this.codeSentUntil = {}
    this.ledger.clear()
  }

  async loadCapabilities() {
    this.capabilities = await this.library.browse('/login/capabilities')
    this.wechatAvailable =
      Boolean(this.platform.wechatAuthorize) &&
      (await this.library.browse<boolean>('/wechat/app/capabilities'))
  }

  /** Whether the account keeps a way to sign in without this one. */
  canUnbind(provider: IdentityProvider) {
    const { user } = this.library
    return Boolean(user?.phone || (provider === 'EMAIL' ? user?.wechatBound : user?.email))
  }

  /** Whole seconds until another code may be asked for. */
  codeWait(kind: CodeKind, target: string, now = Date.now()) {
    return Math.max(0, Math.ceil(((this.codeSentUntil[`${kind}:${target}`] ?? 0) - now) / 1000))
  }

  async code(kind: CodeKind, target = '') {
    if (this.codeWait(kind, target)) throw new Error('CODE_COOLDOWN')
    await writeAlone(this, this.#latest, () => this.#sendCode(kind, target))
    this.codeSentUntil[`${kind}:${target}`] = Date.now() + CODE_PAUSE_MS
  }

  bindPhone(phone: string, code: string) {
    return this.#credential('/user/bindPhone', { phone, code })
  }

  async bindEmail(email: string, code: string) {
    if (!this.capabilities.emailVerification) throw new Error('EMAIL_UNAVAILABLE')
    await this.#credential('/user/bindEmail', { email, code })
  }

  async unbind(provider: IdentityProvider, code: string) {
    if (!this.canUnbind(provider)) throw new Error('LAST_CREDENTIAL')
    await this.#credential('/user/unbindIdentity', { provider, code })
  }

  /** Links WeChat, or has it confirm who the user is before the account is closed. */
  async wechat(purpose: 'bind' | 'reauth') {
    if (this.busy || !this.wechatAvailable) throw new Error('WECHAT_UNAVAILABLE')
    await writeAlone(this, this.#latest, async () => {
      await runWechatAuthorization(
        purpose,
        (path, method, body) => this.library.browse(path, method, body),
        this.platform.wechatAuthorize,
        () => this.session().token,
      )
      await this.library.account()
    })
  }

  /** The first password of an account. */
  async setPassword(password: string, confirmation: string, code: string) {
    checkNewPassword(password, confirmation)
    await this.#credential('/login/setPassword', { password, code })
  }

  /** The service ends every session; the caller ends this one. */
  async changePassword(passwordOld: string, password: string, confirmation: string) {
    checkNewPassword(password, confirmation)
    if (password === passwordOld) throw new Error('SAME_PASSWORD')
    await writeAlone(this, this.#latest, () =>
      this.#endToken('/login/updatePassword', { passwordOld, password }),
    )
  }

  /** Deletes the account; the caller ends the session. */
  async cancel(code: string, confirmed: boolean, reauthenticated = false) {
    const proven = this.wechatOnly ? reauthenticated : isCode(code)
    if (!confirmed || !proven) throw new Error('CONFIRM_REQUIRED')
    await writeAlone(this, this.#latest, () => this.#endToken('/user/cancel', { code }))
  }

  #sendCode(kind: CodeKind, target: string) {
    if (kind === 'set') return this.library.browse('/login/sendSetPasswordCode', 'POST')
    if (kind === 'cancelEmail') return this.library.browse('/user/sendCancelAccountEmailCode', 'POST')
    if (kind === 'bindEmail') return this.#postForm('/user/sendBindEmailCode', { email: target })
    return this.library.browse('/user/sendCode', 'POST', { phone: target, codeType: kind })
  }

  /** A change that answers with a fresh token. */
  #credential(path: string, fields: object) {
    return writeAlone(this, this.#latest, async () => {
      const fresh = await this.#endToken<{ tokenValue?: string } | null>(path, { ...fields, endpoint: 'APP' })
      if (fresh && !fresh.tokenValue) throw new Error('SESSION_TOKEN_MISSING')
      if (fresh?.tokenValue) await this.adopt(fresh.tokenValue)
      await this.library.account()
    })
  }

  #endToken<T>(path: string, fields: object) {
    const answer = this.#postForm<T>(path, fields)
    this.answered = answer.catch(() => undefined).then(() => new Promise((goOn) => setTimeout(goOn)))
    return answer
  }

  #postForm<T>(path: string, fields: object) {
    return this.library.browse<T>(path, 'POST', fields, true)
  }
}

function checkNewPassword(password: string, confirmation: string) {
  if (password !== confirmation) throw new Error('PASSWORD_MISMATCH')
  if (password.includes('_')) throw new Error('UNDERSCORE_IN_PASSWORD')
  if (!isStrongPassword(password)) throw new Error('INVALID_PASSWORD')
}
