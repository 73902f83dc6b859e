import type { ToolEntry } from '@/session/catalog'
import type { AssetRecord } from '@/session/records'
import { Feature } from '../Feature'
import type { PageRules } from '../PageRules'

/** The page that clones and designs voices. */
export class VoiceCreation extends Feature {
  readonly page: PageRules = {
    title: () => this.app.t(this.#creation.mode === 'clone' ? 'clone' : 'voice'),
    leave: () => this.#creation.stopRecording(),
    // What was said until then is kept.
    hidden: () => {
      if (this.#creation.recording) void this.#creation.record()
    },
    poll: {
      delay: 5000,
      due: () => this.#creation.mode === 'clone' && this.#creation.clonePending,
      tick: () => this.app.runner.runAction(() => this.#creation.refreshClone()),
    },
    openTool: (tool) => this.#open(tool),
    useAssets: ([asset], tool) => tool.key === 'clone' && this.#cloneAsset(asset!),
  }

  get #creation() {
    return this.app.models.voiceCreation
  }

  #open(tool: ToolEntry) {
    const creation = this.#creation
    if (!creation.recording && !creation.busy) creation.switchMode(tool.key === 'clone' ? 'clone' : 'design')
    this.app.navigation.go('voice-create')
    this.app.requireSignIn()
  }

  #cloneAsset(asset: AssetRecord) {
    const creation = this.#creation
    // The status of an earlier clone would hide the clip; that voice goes on under "My voices".
    if (creation.cloneId && !creation.busy) creation.clearClone()
    creation.useAsset(asset)
  }
}
