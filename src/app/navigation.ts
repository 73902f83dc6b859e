import { closeTopDialog } from '@/platform/dialogs'
import { ServiceError } from '@/platform/ServiceError'
import { messageOf } from '@/session/messageOf'
import type { AppController } from './AppController'
import { closeTopSheet } from './sheetStack'
import { resetSessionState, type PageName, type TabName } from './state'

/** What leaving a page stops. A new feature adds its row here. */
const LEAVING: Partial<Record<PageName, (app: AppController) => void>> = {}

/** What signing in loads for the page that is open. */
const SIGNED_IN: Partial<Record<PageName, (app: AppController) => Promise<unknown>>> = {
  assets: ({ works }) => works.loadAssets(),
  create: ({ sources }) => sources.load(),
}

/** Moves between the pages of the one page, and follows the phone and the session. */
export class Navigation {
  /** The page is visible. */
  shown = false
  /** The page shown was reached by going back, so it opens where it was left. */
  returned = false
  #stack: PageName[] = []

  constructor(private readonly app: AppController) {}

  go = (page: PageName) => {
    const { models, runner, state, works } = this.app
    if (state.page === page) return
    this.#stack.push(state.page)
    state.notice = ''
    this.#enter(page)
    if (page === 'account' && models.flow.owner) void works.loadAccount()
    runner.schedule()
  }

  back = () => {
    const { detail, runner, sources, state } = this.app
    if (sources.working) return
    state.notice = ''
    this.#enter(this.#stack.pop() ?? 'home', true)
    if (state.page === 'detail') void detail.refreshDetail()
    runner.schedule()
  }

  switchTab = (tab: TabName) => {
    const { models, runner, sources, state, works } = this.app
    if (sources.working) return
    const again = state.page === tab
    state.notice = ''
    this.#stack = []
    this.#enter(tab)
    // The assets page loads its list itself when it opens.
    if (models.flow.owner && tab === 'assets' && again) void works.loadAssets()
    if (models.flow.owner && tab === 'home') void works.loadWorks()
    runner.schedule()
  }

  /** Goes home after a submission, with the new work in the list. */
  returnHome = async () => {
    const { runner, works } = this.app
    works.resetScope()
    this.go('home')
    this.#stack = []
    await Promise.all([works.loadWorks(), works.loadAccount()])
    runner.schedule()
  }

  /** Takes the back key: closes the topmost thing that is open, else goes back. False leaves the app. */
  backPress = (): boolean => {
    const { models, sources, state, taskVoice } = this.app
    const { mediaImport } = models
    const steps: [open: unknown, close: () => void][] = [
      [state.regionOpen, () => (state.regionOpen = false)],
      [state.voicePickerOpen, taskVoice.closePicker],
      [state.importOpen, () => (mediaImport.busy ? mediaImport.cancel() : (state.importOpen = false))],
      [state.legalKind, () => (state.legalKind = '')],
      [sources.working, () => undefined],
      [state.submitConfirm, () => (state.submitConfirm = false)],
      [state.languagePicker, () => (state.languagePicker = '')],
      [state.showLogin, () => this.#leaveSignIn()],
      [state.toolsOpen, () => (state.toolsOpen = false)],
      [!this.app.isRoot, this.back],
    ]
    if (closeTopDialog() || closeTopSheet()) return true
    const step = steps.find(([open]) => open)
    step?.[1]()
    return Boolean(step)
  }

  /** The page became visible: restores or checks the session and takes up polling. */
  show = async () => {
    const { models, runner, state, t } = this.app
    this.shown = true
    try {
      if (await models.flow.restore()) await this.login()
      await models.guard.validate()
    } catch (error) {
      // An expired session has already said so and opened sign-in.
      const expired = error instanceof ServiceError && error.code === 201
      // A browser without protected storage has no session to restore.
      const nothingKept = messageOf(error) === 'SECURE_STORAGE_ERROR'
      if (this.shown && !expired && !nothingKept) {
        state.notice = t(models.flow.owner ? 'sessionCheckFailed' : 'sessionRestoreFailed')
      }
    }
    runner.schedule()
  }

  hide = () => {
    this.shown = false
    this.app.runner.stop()
    this.app.audition.stopAudio()
  }

  dispose = () => {
    this.app.runner.stop()
    this.app.audition.stopAudio()
  }

  /** What follows a sign-in or a restored session. */
  login = async () => {
    const { models, resume, runner, state, t, works } = this.app
    models.mediaImport.restore()
    state.notice = ''
    if (models.flow.storageError) state.notice = t('securePersistenceFailed')
    state.showLogin = false
    resume.restore()
    if (models.flow.recoveryError) state.notice = runner.errorText(models.flow.recoveryError)
    await Promise.all([works.loadAccount(), works.loadWorks()])
    await SIGNED_IN[state.page]?.(this.app)
    runner.schedule()
  }

  logout = () =>
    this.app.runner.runAction(async () => {
      try {
        await this.app.models.flow.logout()
      } finally {
        this.#resetAll()
        this.app.state.showLogin = false
      }
    })

  /** The service no longer accepts the credential. */
  sessionExpired = () => {
    this.credentialInvalidated()
    this.app.state.notice = this.app.t('sessionExpired')
  }

  credentialInvalidated = () => {
    void this.app.models.flow.clearSession()
    this.#resetAll()
    this.app.state.showLogin = true
  }

  #enter(page: PageName, returned = false) {
    const { audition, detail, state, works } = this.app
    LEAVING[state.page]?.(this.app)
    audition.stopAudio()
    detail.leave()
    state.submitConfirm = false
    this.returned = returned
    state.page = page
    if (page === 'home') works.showRecent()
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
    const { audition, detail, models, quotes, runner, state } = this.app
    while (closeTopDialog());
    for (const model of models.features) model.clear()
    detail.leave()
    quotes.resetQuote()
    resetSessionState(state)
    audition.stopAudio()
    this.#stack = []
    state.page = 'home'
    runner.stop()
  }
}
