/*
 * Keeps what is typed for a sign-in or a password reset and turns it into requests through the
 * SessionFlow. Getters derive the address and the permission to go on from the raw fields, and
 * sendCode, login and resetPassword check them again, returning quietly when something is missing.
 * `capabilities` has to run before other calling codes, e-mail or WeChat open up. A change of
 * address or mode empties the secrets, and two separate turns, for codes and for submissions, keep
 * replies that arrive after `clear` from setting the mode, an error or a countdown.
 */
import { ServiceError } from '@/platform/ServiceError'
import { DEFAULT_CALLING_CODE } from './callingCodes'
import {
  EMAIL_PATTERN,
  INTERNATIONAL_MOBILE_PATTERN,
  isCode,
  isInternationalInput,
  isStrongPassword,
  MAINLAND_MOBILE_PATTERN,
  normalizeDigits,
  normalizeInternational,
  smsRegionOpen,
  stripChinaPrefix,
} from './entryRules'
import { Latest } from './Latest'
import { messageOf } from './messageOf'
import { Model } from './Model'
import type { SessionFlow } from './SessionFlow'

type AuthMode = 'sms' | 'password' | 'forgot'
export type RecoveryChannel = 'phone' | 'email'

const COOLDOWN_MS = 60_000
/** The service's answer to a password sign-in that it wants done by code. */
const SIGN_IN_BY_CODE = 11001

/** What the user types to sign in by code or password, or to reset a forgotten password. */
export class AuthForm extends Model {
  mode: AuthMode = 'sms'
  regionCode = DEFAULT_CALLING_CODE
  /**
   * Kept as typed; requests and deadlines use normalizedPhone.
   */
  phone = ''
  email = ''
  recoveryChannel: RecoveryChannel = 'phone'
  emailVerification = false
  wechatAvailable = false
  /** Calling codes besides "+86" that the service sends codes to. */
  openCallingCodes: string[] = []
  /** The code, or in mode "password" the password. */
  secret = ''
  newPassword = ''
  confirmation = ''
  resetting = false
  /** The last reset succeeded. */
  completed = false
  /**
   * Needed to sign in, not to reset a password.
   */
  agreed = false
  sending = false
  error = ''
  /** When the next code may be asked for, by address. */
  readonly deadlines = new Map<string, number>()
  readonly #latestCode = new Latest()
  /**
   * Sign-ins and resets share these turns, so a newer one of either kind makes the older one late.
   */
  readonly #latestSubmission = new Latest()

  constructor(
    readonly flow: SessionFlow,
    private readonly now = () => Date.now(),
  ) {
    super()
  }

  /** The phone number as the service knows it: a bare mainland number, others with their calling code. */
  get normalizedPhone() {
    // A typed calling code goes before the chosen region.
    if (isInternationalInput(this.phone)) return normalizeInternational(this.phone)
    if (this.regionCode === DEFAULT_CALLING_CODE) return stripChinaPrefix(this.phone)
    const digits = normalizeDigits(this.phone).replace(/\D/g, '')
    // Without digits the result stays '', so a region alone never looks like a number. "9123-4567"
    // in "+852" gives "+85291234567".
    return digits && this.regionCode + digits
  }

  get validPhone() {
    const number = stripChinaPrefix(this.normalizedPhone)
    return MAINLAND_MOBILE_PATTERN.test(number) || INTERNATIONAL_MOBILE_PATTERN.test(number)
  }

  /** The service sends codes to this number's calling code. */
  get smsOpen() {
    if (!this.phone.trim().startsWith('+')) return smsRegionOpen(this.regionCode, this.openCallingCodes)
    const number = normalizeInternational(this.phone)
    // A mainland number has lost its "+86" by now: "+86 13800138000" is "13800138000", with no
    // code left to compare.
    if (!number.startsWith('+')) return true
    return [DEFAULT_CALLING_CODE, ...this.openCallingCodes].some((code) => number.startsWith(code))
  }

  /**
   * The channel counts only during a reset; a leftover choice of e-mail doesn't affect signing in.
   */
  get emailRecovery() {
    return this.mode === 'forgot' && this.recoveryChannel === 'email'
  }

  get validAddress() {
    if (!this.emailRecovery) return this.validPhone
    return this.emailVerification && EMAIL_PATTERN.test(this.email.trim())
  }

  get ready() {
    // A password needs no message, so it also works for numbers whose calling code is closed.
    const open = this.mode === 'password' || this.#codesOpen
    if (!this.validAddress || !open || !this.#consented || this.resetting || this.flow.busy) return false
    // An existing password only has to be there; the rules for strong ones apply to a new one.
    if (this.mode === 'password') return this.secret !== ''
    if (!isCode(this.secret)) return false
    return (
      this.mode === 'sms' || (isStrongPassword(this.newPassword) && this.newPassword === this.confirmation)
    )
  }

  /** Asks what the service offers. */
  async capabilities() {
    const offer = await this.flow.api<{
      emailVerification?: unknown
      internationalSmsCallingCodes?: unknown
    }>('/login/capabilities')
    // The reply is untyped input: only `true` itself opens e-mail, and a list that is missing or
    // malformed opens no further calling code.
    this.emailVerification = offer.emailVerification === true
    // Without this the form would go on asking for an address that no code is sent to.
    if (!this.emailVerification) this.recoveryChannel = 'phone'
    const codes = offer.internationalSmsCallingCodes
    this.openCallingCodes = Array.isArray(codes) ? codes.filter((code) => typeof code === 'string') : []
    // A failure here only hides WeChat, while a failure of the first request goes to the caller.
    try {
      const offered = Boolean(await this.flow.api('/wechat/app/capabilities'))
      this.wechatAvailable = offered && Boolean(this.flow.platform.wechatAuthorize)
    } catch {
      this.wechatAvailable = false
    }
  }

  /** Seconds until the current address may ask for another code. */
  remaining() {
    const deadline = this.deadlines.get(this.#address(this.emailRecovery)) ?? 0
    // Rounded up, so 1 ms left still shows 1 and 0 appears only once sendCode lets the next
    // request through. An address without a deadline gives 0.
    return Math.max(0, Math.ceil((deadline - this.now()) / 1000))
  }

  /**
   * A code that was typed belonged to the earlier number. The deadlines stay, so going back to
   * that number doesn't shorten its wait.
   */
  changeRegion(code: string) {
    this.regionCode = code
    this.#forgetEntries()
  }

  changePhone(text: string) {
    this.phone = text
    this.#forgetEntries()
  }

  changeEmail(text: string) {
    this.email = text
    this.#forgetEntries()
  }

  changeMode(mode: AuthMode) {
    // A running reset or sign-in still reads and sets the mode when it ends, so it must not change
    // underneath.
    if (this.resetting || this.flow.busy) return
    this.mode = mode
    this.completed = false
    this.#forgetEntries()
  }

  clearPasswords() {
    this.newPassword = ''
    this.confirmation = ''
  }

  /** Back to a new form for the next user. */
  clear() {
    // The dropped requests no longer touch `sending`, so it has to be reset here, or the next user
    // could not ask for a code.
    this.#latestCode.drop()
    this.#latestSubmission.drop()
    this.regionCode = DEFAULT_CALLING_CODE
    this.phone = ''
    this.email = ''
    this.recoveryChannel = 'phone'
    this.agreed = false
    this.sending = false
    this.completed = false
    this.deadlines.clear()
    this.#forgetEntries()
  }

  async sendCode() {
    const waiting = this.sending || this.resetting || this.flow.busy || this.remaining() > 0
    if (waiting || !this.validAddress || !this.#codesOpen || !this.#consented) return
    // Channel and address are fixed before the first wait, because the user may edit the fields
    // meanwhile and the deadline must go to the address that was used.
    const byEmail = this.emailRecovery
    const address = this.#address(byEmail)
    const current = this.#latestCode.begin()
    this.sending = true
    this.error = ''
    try {
      if (byEmail) {
        const body = { email: this.#normalizedEmail, purpose: 'FORGET_PASSWORD' }
        await this.flow.api('/email/sendCode', 'POST', body)
      } else {
        const body = { phone: this.normalizedPhone, codeType: this.mode === 'forgot' ? 'forget' : 'login' }
        await this.flow.api('/user/sendCode', 'POST', body)
      }
      // The wait counts from the reply, not from the tap; a refused request sets no deadline, so
      // it can be repeated at once.
      if (current()) this.deadlines.set(address, this.now() + COOLDOWN_MS)
    } catch (error) {
      if (current() && address === this.#address(byEmail)) this.error = messageOf(error)
    } finally {
      // After `clear` the flag may already belong to a newer request.
      if (current()) this.sending = false
    }
  }

  /** True when signed in; a reset ends with the password sign-in still to do. */
  async login() {
    // This comes before the check of `ready`, which resetPassword makes itself.
    if (this.mode === 'forgot') {
      await this.resetPassword()
      return false
    }
    if (!this.ready) return false
    const current = this.#latestSubmission.begin()
    this.error = ''
    try {
      await this.flow.login(this.normalizedPhone, this.secret, this.mode)
      return true
    } catch (error) {
      if (!current()) return false
      const byCode = error instanceof ServiceError && error.code === SIGN_IN_BY_CODE
      // The account wants a code, so the form moves there. The message stays, and the password is
      // emptied below so that it isn't taken for the code.
      if (byCode && this.mode === 'password') this.mode = 'sms'
      this.error = messageOf(error)
      return false
    } finally {
      // Runs after success and failure alike, but a late turn must not wipe what has been typed
      // since.
      if (current()) this.secret = ''
    }
  }

  async resetPassword() {
    if (this.mode !== 'forgot' || !this.ready) return
    const current = this.#latestSubmission.begin()
    this.resetting = true
    this.error = ''
    const change = { code: this.secret, password: this.newPassword }
    try {
      if (this.emailRecovery) {
        const body = { email: this.#normalizedEmail, ...change }
        await this.flow.api('/login/forgetPasswordByEmail', 'POST', body, true)
      } else {
        const body = { phone: this.normalizedPhone, ...change }
        await this.flow.api('/login/forgetPassword', 'POST', body, true)
      }
      if (!current()) return
      // Set directly, because changeMode does nothing while `resetting` is true. The phone number
      // stays for the sign-in that follows.
      this.mode = 'password'
      this.completed = true
    } catch (error) {
      if (current()) this.error = messageOf(error)
    } finally {
      // Done for a late turn too: `clear` leaves `resetting` as it is, and nothing else would free
      // the form.
      this.secret = ''
      this.clearPasswords()
      this.resetting = false
    }
  }

  /** True when signed in through WeChat. */
  async wechat() {
    // Throws where `login` would return false, so callers have to check consent and availability
    // first.
    if (!this.agreed || !this.wechatAvailable) throw new Error('CONSENT_REQUIRED')
    this.error = ''
    try {
      await this.flow.loginWechat()
      this.secret = ''
      return true
    } catch (error) {
      const message = messageOf(error)
      // Backing out is no failure: the result is false and `error` stays empty.
      if (message !== 'AUTH_CANCELLED') this.error = message
      return false
    }
  }

  get #codesOpen() {
    return this.emailRecovery || this.smsOpen
  }

  get #consented() {
    return this.mode === 'forgot' || this.agreed
  }

  get #normalizedEmail() {
    return this.email.trim().toLowerCase()
  }

  /**
   * Normalized, so that different spellings of one address share a deadline: "+86 13800138000" and
   * "13800138000" are the same key.
   */
  #address(byEmail: boolean) {
    return byEmail ? `email:${this.#normalizedEmail}` : this.normalizedPhone
  }

  #forgetEntries() {
    this.secret = ''
    this.clearPasswords()
    this.error = ''
  }
}
