import type { ToolEntry } from '@/session/catalog'
import type { AssetRecord } from '@/session/records'
import type { AppController } from './AppController'
import type { PageName } from './state'

/** Tools with a page of their own; the others share the create screen. */
const TOOL_PAGE: Record<string, PageName> = {
  tts: 'speech',
  clone: 'voice-create',
  voice: 'voice-create',
  generate: 'generation',
  image: 'generation',
  canvas: 'canvas',
  avatar: 'avatar',
}

const SINGLE_MATERIAL = ['image', 'avatar', 'clone', 'voice']

/** Opens the tools and feeds them what was chosen in the library. */
export class Tools {
  constructor(private readonly app: AppController) {}

  openTool = async (tool: ToolEntry) => {
    const { models, navigation, quotes, resume, runner, sources, state } = this.app
    const { batch, flow } = models
    state.toolsOpen = false
    if (batch.busy) return
    if (batch.pending) return resume.showPending()
    const page = TOOL_PAGE[tool.key]
    if (page) {
      state.selectedTool = tool
      navigation.go(page)
      return
    }
    if (sources.working) return
    if (flow.submissionUnknown) return resume.resume()
    if (flow.recovery?.submitStarted) await runner.runAction(() => flow.startDraft())
    state.selectedTool = tool
    quotes.resetQuote()
    navigation.go('create')
    if (this.app.requireSignIn()) await sources.load()
  }

  /** Opens a tool with assets of the library as its sources. */
  useAssets = async (assets: AssetRecord[], tool: ToolEntry) => {
    const { glue, lipAudio, quotes, runner, sources, state, t } = this.app
    const [first] = assets
    if (!first) return
    const takesSound = tool.key === 'lip' && first.kind === 'audio'
    if (assets.length > 1 && (SINGLE_MATERIAL.includes(tool.key) || takesSound)) {
      state.notice = t('singleMaterialRequired')
      glue.say('singleMaterialRequired')
      return
    }
    await this.openTool(tool)
    if (state.page !== 'create' || state.showLogin || sources.locked) return
    await runner.runAction(async () => {
      if (takesSound) return lipAudio.use(first)
      sources.useVideos(assets)
      await quotes.estimate()
    })
  }
}
