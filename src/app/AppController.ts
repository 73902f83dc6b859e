import { STORED_LOCALE_KEY } from '@/i18n/locale'
import { loadTexts, localizedMessage, lookupText, type Locale } from '@/i18n/texts'
import type { PlatformAdapter } from '@/platform/types'
import { toolNameKey } from '@/session/catalog'
import { messageOf } from '@/session/messageOf'
import { Audition } from './audition'
import { Detail } from './detail'
import { Glue } from './glue'
import { Languages } from './languages'
import { LipAudio } from './lipAudio'
import { createModels } from './models'
import { Navigation } from './navigation'
import { Quotes } from './quotes'
import { Resume } from './resume'
import { Runner } from './runner'
import { Sources } from './sources'
import { createState, TABS, type PageName } from './state'
import { Swap } from './swap'
import { TaskVoice } from './taskVoice'
import { STORED_THEME_KEY, type Theme } from './theme'
import { Tools } from './tools'
import { Works } from './works'

/** Pages whose title is not the text of the page's own name. */
const TITLE_KEYS: Partial<Record<PageName, string>> = {
  canvas: 'canvas.title',
  editor: 'editor.videoEdit',
  cast: 'castAnnotation.pageTitle',
  pricing: 'viewPlans',
  developer: 'developerConsole',
}

const TOOL_PAGES: PageName[] = ['create', 'speech', 'voice-create', 'generation', 'avatar']

/** The one object that owns the app's state: every model, the screen state and what the page's controls do. */
export class AppController {
  readonly state = createState()
  readonly models
  readonly runner = new Runner(this)
  readonly audition = new Audition(this)
  readonly navigation = new Navigation(this)
  readonly works = new Works(this)
  readonly detail = new Detail(this)
  readonly quotes = new Quotes(this)
  readonly languages = new Languages(this)
  readonly sources = new Sources(this)
  readonly swap = new Swap(this)
  readonly lipAudio = new LipAudio(this)
  readonly taskVoice = new TaskVoice(this)
  readonly tools = new Tools(this)
  readonly resume = new Resume(this)
  readonly glue = new Glue(this)

  constructor(readonly platform: PlatformAdapter) {
    this.models = createModels(platform, () => this.navigation.sessionExpired())
  }

  t = (key: string) => lookupText(key, this.state.locale)

  message = (key: string, params?: Record<string, unknown>) =>
    localizedMessage(key, this.state.locale, params)

  /** Whether somebody is signed in; to a guest it offers sign-in. */
  requireSignIn = () => {
    const signedIn = this.models.flow.owner > 0
    if (!signedIn) this.state.showLogin = true
    return signedIn
  }

  /** The page is one of the tabs, which have no way back. */
  get isRoot() {
    return TABS.some((tab) => tab.key === this.state.page)
  }

  get activeTab() {
    return this.state.page === 'canvas' ? 'agent' : this.state.page
  }

  get title() {
    const { page, selectedTool } = this.state
    if (page === 'generation' && selectedTool.key === 'image') return this.message('imageGeneration.title')
    const key = TITLE_KEYS[page] ?? (TOOL_PAGES.includes(page) ? toolNameKey(selectedTool.key) : page)
    return key.includes('.') ? this.message(key) : this.t(key)
  }

  /** The user's credits; null before the account is loaded. */
  get totalCredits() {
    return this.models.library.rights ? this.models.library.balance : null
  }

  setTheme = (theme: Theme) => {
    this.state.theme = theme
    keepSetting(STORED_THEME_KEY, theme)
  }

  /** Every text follows at once, as soon as the other language is here. */
  setLocale = (locale: Locale) =>
    this.runner.runAction(async () => {
      await loadTexts(locale)
      this.state.locale = locale
      keepSetting(STORED_LOCALE_KEY, locale)
    })

  copyUrl = async (text: string) => {
    try {
      await navigator.clipboard.writeText(text)
      const isAddress = /^https?:/.test(text)
      this.state.notice = isAddress ? this.t('copied') : this.message('developerConsole.copied')
    } catch (error) {
      this.state.notice = messageOf(error)
    }
  }
}

/** Without room on the phone a choice lasts for this run. */
function keepSetting(key: string, value: string) {
  try {
    localStorage.setItem(key, value)
  } catch {
    // The screens follow the choice all the same.
  }
}
