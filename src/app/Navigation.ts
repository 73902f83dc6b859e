import { nextTick } from 'vue'
import { closeTopDialog } from '@/platform/dialogs'
import { ServiceError } from '@/platform/ServiceError'
import { isRefusal } from '@/session/isRefusal'
import { messageOf } from '@/session/messageOf'
import type { AppController } from './AppController'
import type { BackStep, Way } from './PageRules'
import { closeTopSheet } from './sheetStack'
import { sessionState, type PageName, type TabName } from './state'

/** The addresses of pictures and sounds run out, as a rule after an hour. */
const ADDRESSES_LAST_MS = 30 * 60_000
const RECHECK_MS = 5000

interface StackEntry {
  page: PageName
  /** Brings back what the page showed; it may have been opened for something else since. */
  reopen?: () => unknown
}

/** Moves between the pages of the one page, and follows the phone and the session. */
export class Navigation {
  /** The page is visible. */
  shown = false
  /** The page shown was reached by going back, so it opens where it was left. */
  returned = false
  #stack: StackEntry[] = []
  #earlyTap = (): unknown => undefined
  /** The page shown was opened without a session, so it has to load once there is one. */
  #openedByGuest = false
  /** Set while the check has no answer and is made again: a phone often wakes before its line does. */
  #recheck: ReturnType<typeof setTimeout> | undefined
  #nextOrderRead: ReturnType<typeof setTimeout> | undefined
  /** When the page shown was opened, or renewed since; milliseconds since 1970. */
  #loadedAt = 0

  constructor(private readonly app: AppController) {}

  /** The saved session is being fetched and checked. A sign-in, which keeps the flow busy too, has its page open. */
  get #confirming() {
    const { models, state } = this.app
    return models.flow.busy && !models.flow.restored && !state.showLogin
  }

  /** The form's work keeps its page; the check of the saved session doesn't. */
  get held() {
    return this.app.sources.working && !this.#confirming
  }

  /** Keeps a tap until the saved session is there; false when it can be followed at once. */
  waits(control: string, tap: () => unknown) {
    this.app.state.awaited = this.#confirming ? control : ''
    this.#earlyTap = tap
    return this.#confirming
  }

  go = (page: PageName) => {
    const { state } = this.app
    if (state.page === page) return
    this.#stack.push({ page: state.page, reopen: this.app.page.bookmark?.() })
    this.#enter(page, 'go')
  }

  back = () => {
    if (this.app.page.back?.() || this.held) return
    const entry = this.#stack.pop()
    this.#enter(entry?.page ?? 'home', 'back')
    entry?.reopen?.()
  }

  switchTab = (tab: TabName) => {
    if (this.held) return
    this.#stack = []
    this.#enter(tab, this.app.state.page === tab ? 'again' : 'tab')
  }

  /** The page is nothing without its user, so it waits for the saved session. */
  openAccount = () => {
    if (!this.waits('account', this.openAccount)) this.go('account')
  }

  /** Goes home after a submission, with the new work in the list. */
  returnHome = async () => {
    this.go('home')
    this.#stack = []
    await this.app.works.loadHome()
  }

  /** Takes the back key: closes the topmost thing that is open, else goes back. False leaves the app. */
  backPress = (): boolean => {
    const { page, state } = this.app
    const steps: BackStep[] = [
      ...(page.pickers?.() ?? []),
      [state.importOpen, () => (state.importOpen = false)],
      [state.legalKind, () => (state.legalKind = '')],
      [this.held, () => undefined],
      ...(page.sheets?.() ?? []),
      [state.showLogin, () => this.#leaveSignIn()],
      [state.toolsOpen, () => (state.toolsOpen = false)],
      [!this.app.isRoot || this.#stack.length, this.back],
    ]
    if (closeTopDialog() || closeTopSheet()) return true
    const step = steps.find(([open]) => open)
    step?.[1]()
    return Boolean(step)
  }

  /** The page became visible: restores or checks the session and takes up polling. */
  show = async () => {
    const { models, runner, state, t, works } = this.app
    this.shown = true
    clearTimeout(this.#recheck)
    await this.followSession()
    const { sessionRevision } = models.flow
    try {
      // Whoever has begun to sign in may be somebody else.
      const signingIn = state.showLogin && (models.auth.phone || models.auth.email)
      const restored = !signingIn && (await models.flow.restore())
      if (restored) await this.login()
      else if (state.awaited) this.#earlyTap()
      await models.guard.validate()
      this.#stopRechecks()
      if (state.notice === t('sessionCheckFailed')) state.notice = ''
      // Another phone may have started work, credits may have been bought on the website, or a new day has begun.
      if (!restored && models.flow.owner) {
        void (state.page === 'home' ? works.loadHome() : works.loadAccount())
      }
    } catch (error) {
      const { restored, token } = models.flow
      // The saved session was rejected with a status such as 401, which the guard doesn't see.
      if (token && !restored && error instanceof ServiceError && error.code === 201) this.sessionExpired()
      // The notice may have been closed since, and the page has taken up what it could.
      const told = this.#recheck && !state.awaited
      this.#stopRechecks()
      state.awaited = ''
      this.#openedByGuest ||= !models.flow.owner
      // Whoever signed out needn't hear of it, and an expired session has already said so.
      const ended = models.flow.sessionRevision !== sessionRevision
      // A browser without protected storage has no session to restore.
      const nothingKept = messageOf(error) === 'SECURE_STORAGE_ERROR'
      if (this.shown && !ended && !nothingKept) {
        if (!isRefusal(error)) this.#checkLater()
        if (told) return
        state.notice = t(models.flow.owner ? 'sessionCheckFailed' : 'sessionRestoreFailed')
      }
    }
    // Without a line nothing can be renewed; the next check sees to it.
    const late = !this.#recheck && Date.now() - this.#loadedAt > ADDRESSES_LAST_MS
    const renew = async () => {
      await this.app.page.shown?.(late)
      if (late) this.#loadedAt = Date.now()
    }
    if (this.shown) await runner.background(renew)
    // Whoever looks in for a moment wants to know whether it is done.
    runner.schedule(0)
    await this.#readOrder()
  }

  hide = () => {
    this.shown = false
    this.#stopRechecks()
    clearTimeout(this.#nextOrderRead)
    this.app.page.hidden?.()
    this.app.runner.stop()
    this.app.audition.stopAudio()
  }

  dispose = () => this.hide()

  /** What follows a sign-in or a restored session. */
  login = async () => {
    const { models, resume, runner, state, t, works } = this.app
    const { owner, savedOwner } = models.flow
    // The check of the saved session has failed, and now somebody else has signed in.
    if (savedOwner && savedOwner !== owner) {
      this.#resetAll()
      models.fillForm()
    }
    state.showLogin = false
    // The sheets that made way for the sign-in come back beneath the one that greets a new user.
    await nextTick()
    this.app.account.signedIn()
    models.mediaImport.restore()
    state.notice = models.flow.storageError ? t('securePersistenceFailed') : ''
    resume.restore()
    if (models.flow.recoveryError) state.notice = runner.errorText(models.flow.recoveryError)
    const guestPage = this.#openedByGuest && this.app.page
    if (state.awaited) this.#earlyTap()
    await works.loadHome()
    if (guestPage === this.app.page) await runner.background(async () => guestPage.signedIn?.())
    runner.schedule()
  }

  logout = async () => {
    const ended = this.app.models.flow.logout()
    this.#resetAll()
    await ended
    Object.assign(this.app.state, { notice: '', showLogin: false })
  }

  /** Ends the session when it has ended in another tab; a sleeping page learns of that only when it is shown. */
  followSession = async () => {
    // The old token ends in every tab before the answer brings the new one, or the end of the account.
    await this.app.models.account.answered
    if (await this.app.models.flow.endedElsewhere()) this.sessionExpired()
  }

  /** The service no longer accepts the credential. */
  sessionExpired = () => {
    this.credentialInvalidated()
    this.app.state.notice = this.app.t('sessionExpired')
  }

  /** With the account goes all that the phone keeps for it. */
  accountDeleted = () => {
    const { models, platform, runner } = this.app
    const { owner } = models.flow
    this.credentialInvalidated()
    void runner.background(async () => platform.forgetOwner?.(owner))
  }

  /** Leads to the sign-in with the new password. */
  passwordChanged = () => {
    this.credentialInvalidated()
    Object.assign(this.app.models.auth, { mode: 'password', completed: true })
  }

  credentialInvalidated = () => {
    void this.app.models.flow.clearSession()
    this.#resetAll()
    this.app.state.showLogin = true
  }

  /** Restoring a session locks the sign-in and every form, so it waits until they are left. */
  #checkLater() {
    this.#recheck = setTimeout(() => {
      const { isRoot, models, state } = this.app
      if (!models.flow.owner && (state.showLogin || !isRoot)) this.#checkLater()
      else void this.show()
    }, RECHECK_MS)
  }

  /** An open order may be paid while its status can't be read, which says nothing of the session. */
  async #readOrder() {
    try {
      await this.app.models.purchase.refresh()
    } catch (error) {
      clearTimeout(this.#nextOrderRead)
      if (this.shown && !isRefusal(error))
        this.#nextOrderRead = setTimeout(() => void this.#readOrder(), RECHECK_MS)
    }
  }

  #stopRechecks() {
    clearTimeout(this.#recheck)
    this.#recheck = undefined
  }

  #enter(page: PageName, way: Way) {
    const { audition, runner, state } = this.app
    if (state.page !== page) this.app.page.leave?.()
    audition.stopAudio()
    state.notice = ''
    this.#openedByGuest = !this.app.models.flow.owner
    this.returned = way === 'back'
    this.#loadedAt = Date.now()
    state.page = page
    this.app.page.enter?.(way)
    runner.schedule()
  }

  /** From a forgotten password back to the password, then out of sign-in; a running reset keeps its page. */
  #leaveSignIn() {
    const { auth } = this.app.models
    if (auth.resetting) return
    if (auth.mode === 'forgot') return auth.changeMode('password')
    auth.secret = ''
    auth.clearPasswords()
    this.app.state.showLogin = false
  }

  #resetAll() {
    const { audition, models, page, quotes, runner, sessionEnd, state } = this.app
    while (closeTopDialog());
    page.leave?.()
    for (const model of models.features) model.clear()
    for (const reset of sessionEnd) reset()
    quotes.resetQuote()
    Object.assign(state, sessionState())
    audition.stopAudio()
    this.#stack = []
    models.flow.savedOwner = 0
    state.page = 'home'
    runner.stop()
  }
}
