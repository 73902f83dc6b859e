import { watch } from 'vue'
import { localizedMessage, lookupText } from '@/i18n/texts'
import { toast } from '@/platform/dialogs'
import type { PlatformAdapter } from '@/platform/types'
import { Account } from './account/Account'
import { Agent } from './agent/Agent'
import { Support } from './agent/Support'
import { Assets } from './assets/Assets'
import { Audition } from './Audition'
import { AvatarTool } from './avatar/AvatarTool'
import { Canvas } from './canvas/Canvas'
import { Cast } from './cast/Cast'
import { Create } from './create/Create'
import { Languages } from './create/Languages'
import { Places } from './create/Places'
import { Quotes } from './create/Quotes'
import { Resume } from './create/Resume'
import { Sources } from './create/Sources'
import { Editor } from './editor/Editor'
import { Generation } from './generation/Generation'
import { createModels } from './models'
import { Navigation } from './Navigation'
import type { PageRules } from './PageRules'
import { pageRules } from './pages'
import { Runner } from './Runner'
import { SpeechTool } from './speech/SpeechTool'
import { createState, TABS, type PageName } from './state'
import { Tools } from './Tools'
import { VoiceCreation } from './voices/VoiceCreation'
import { VoiceLibrary } from './voices/VoiceLibrary'
import { Detail } from './works/Detail'
import { Works } from './works/Works'

/** The one object that owns the app's state: every model, the screen state and what the page's controls do. */
export class AppController {
  readonly state = createState()
  readonly models
  /** What the features reset when the session ends. */
  readonly sessionEnd: (() => void)[] = []
  readonly runner = new Runner(this)
  readonly audition = new Audition(this)
  readonly navigation = new Navigation(this)
  readonly works = new Works(this)
  readonly detail = new Detail(this)
  readonly editor = new Editor(this)
  readonly cast = new Cast(this)
  readonly quotes = new Quotes(this)
  readonly languages = new Languages(this)
  readonly sources = new Sources(this)
  readonly places = new Places(this)
  readonly voiceCreation = new VoiceCreation(this)
  readonly voiceLibrary = new VoiceLibrary(this)
  readonly tools = new Tools(this)
  readonly resume = new Resume(this)
  readonly create = new Create(this)
  readonly speechTool = new SpeechTool(this)
  readonly avatarTool = new AvatarTool(this)
  readonly canvas = new Canvas(this)
  readonly agent = new Agent(this)
  readonly support = new Support(this)
  readonly assets = new Assets(this)
  readonly generation = new Generation(this)
  readonly account = new Account(this)
  readonly #pages = pageRules(this)

  constructor(readonly platform: PlatformAdapter) {
    this.models = createModels(platform, () => this.navigation.sessionExpired())
    const { works } = this.models.library
    watch(
      () => works.records,
      () => void this.works.loadNewCovers(),
    )
    // Credits that were bought may arrive only after a price was found too high for them.
    watch(
      () => this.totalCredits,
      () => this.state.page === 'create' && void this.create.page.shown?.(false),
    )
  }

  t = (key: string) => lookupText(key, this.state.locale)

  message = (key: string, params?: Record<string, unknown>) =>
    localizedMessage(key, this.state.locale, params)

  /** A short toast with one of the shell's texts. */
  say = (key: string) => toast(this.t(key))

  /** Whether somebody is signed in; to a guest it offers sign-in. */
  requireSignIn = () => {
    const signedIn = this.models.flow.owner > 0
    if (!signedIn) this.state.showLogin = true
    return signedIn
  }

  rulesOf(page: PageName): PageRules {
    return this.#pages[page]
  }

  /** The rules of the page shown. */
  get page() {
    return this.rulesOf(this.state.page)
  }

  /** The page looks like one of the tabs, without a button that leads back. */
  get isRoot() {
    return this.page.root?.() ?? TABS.some((tab) => tab.key === this.state.page)
  }

  get activeTab() {
    return this.page.tab ?? this.state.page
  }

  get title() {
    return this.page.title?.() ?? this.t(this.state.page)
  }

  /** The user's credits; null before the account is loaded. */
  get totalCredits() {
    return this.models.library.rights ? this.models.library.balance : null
  }

  copyUrl = async (text: string) => {
    try {
      await navigator.clipboard.writeText(text)
      this.state.notice = this.message('developerConsole.copied')
    } catch {
      this.state.notice = this.message('developerConsole.copyFailed')
    }
  }
}
