import type { ToolEntry } from '@/session/catalog'
import type { AssetRecord } from '@/session/records'
import { Feature } from './Feature'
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

/** Pages that first take up what an earlier run has left unfinished. */
const WORKBENCH: PageName[] = ['create', 'speech']

const pageOf = (tool: ToolEntry) => TOOL_PAGE[tool.key] ?? 'create'

const SINGLE_MATERIAL = ['image', 'avatar', 'clone', 'voice']

/** Opens the tools and feeds them what was chosen in the library. */
export class Tools extends Feature {
  openTool = async (tool: ToolEntry) => {
    const { models, resume, state } = this.app
    if (this.waits(tool, () => this.openTool(tool))) return
    state.toolsOpen = false
    if (models.batch.busy) return
    if (models.batch.pending) return resume.showPending()
    await this.app.rulesOf(pageOf(tool)).openTool?.(tool)
  }

  /** Opens a tool with assets of the library as its sources. */
  useAssets = async (assets: AssetRecord[], tool: ToolEntry) => {
    const { runner, state, t } = this.app
    const [first] = assets
    if (!first || this.waits(tool, () => this.useAssets(assets, tool))) return
    const takesSound = tool.key === 'lip' && first.kind === 'audio'
    if (assets.length > 1 && (SINGLE_MATERIAL.includes(tool.key) || takesSound)) {
      state.notice = t('singleMaterialRequired')
      this.app.say('singleMaterialRequired')
      return
    }
    const opened = this.openTool(tool)
    // The assets take their places at the tap: what is chosen while the tool loads is newer.
    const { useAssets } = this.app.page
    const open = state.page === pageOf(tool) && !state.showLogin
    if (open && useAssets) await runner.runAction(() => useAssets(assets, tool))
    await opened
  }

  /** Only the saved session tells what is unfinished, so a tap that comes before it may have to wait. */
  waits(tool: ToolEntry, tap: () => unknown) {
    return WORKBENCH.includes(pageOf(tool)) && this.app.navigation.waits(tool.key, tap)
  }

  /** Makes room for a new task; false while one is at work or the last submission has to be looked up first. */
  freeWorkbench() {
    const { models, resume, runner, sources } = this.app
    const { flow } = models
    if (sources.working) return false
    if (flow.submissionUnknown) {
      void resume.resume()
      return false
    }
    const { assetId, submitStarted } = flow.recovery ?? {}
    // A task ends with its videos; a speech has only taken their place.
    if (submitStarted) void runner.runAction(() => (assetId ? sources.startOver() : flow.startDraft()))
    return true
  }
}
