import type { InjectionKey } from 'vue'
import { toast } from '@/platform/dialogs'
import { TOOL_CATALOG } from '@/session/catalog'
import type { VoiceRecord } from '@/session/records'
import { Feature } from '../Feature'
import type { PageRules } from '../PageRules'

/** How a voice picker reaches the app, on whatever screen it stands. */
export const VOICE_LIBRARY = Symbol('voice library') as InjectionKey<VoiceLibrary>

/** The voices tab, and what every voice list asks of the app. */
export class VoiceLibrary extends Feature {
  readonly page: PageRules = {
    offersSignIn: () => this.app.models.voices.tab === 'mine',
    // A clone that has failed meanwhile no longer takes a slot.
    enter: () => {
      if (this.app.models.flow.owner) void this.app.works.loadAccount()
    },
    // What was in training may be ready.
    shown: () => {
      const { flow, voices } = this.app.models
      return flow.owner && voices.tab === 'mine' && voices.mine()
    },
  }

  /** The properties that a voice list has wherever it is mounted. */
  get listProps() {
    const { models, state } = this.app
    return {
      library: models.library,
      owner: models.flow.owner,
      locale: state.locale,
      playingVoice: state.playingVoice,
    }
  }

  get audition() {
    return this.app.audition.play
  }

  signIn = () => {
    this.app.state.showLogin = true
  }

  /** A toast, since a picker covers the notice line. */
  copyId = async (id: string) => {
    try {
      await navigator.clipboard.writeText(id)
      toast(this.app.message('voiceLibrary.card.copyIdSuccess'))
    } catch {
      toast(this.app.message('voiceLibrary.card.copyIdFailed'))
    }
  }

  /** A voice that was deleted is chosen nowhere any more, except beside an avatar's speech that it has spoken. */
  forget = async ({ id }: VoiceRecord) => {
    const { avatar, avatarSpeech, speech, taskForm } = this.app.models
    // That speech is paid, and counts only while the draft is the one that it was made from.
    const spoken = avatar.speech.pending?.fingerprint ?? avatar.speechFingerprint
    const drafts = spoken === avatarSpeech.signature() ? [speech] : [speech, avatarSpeech]
    for (const draft of drafts) if (draft.voice?.id === id) draft.update({ voice: null })
    // It makes room for a suggestion.
    if (taskForm.voice?.id === id) await this.app.places.clear('voice')
  }

  openPricing = () => this.app.account.openPricing()

  create = (mode: 'clone' | 'design') => {
    const key = mode === 'design' ? 'voice' : 'clone'
    return this.app.tools.openTool(TOOL_CATALOG.find((tool) => tool.key === key)!)
  }

  /** Shows where a new voice lies, whatever kind was listed before. */
  showMine = () => {
    const { voices } = this.app.models
    voices.tab = 'mine'
    voices.mineType = 'all'
    this.app.navigation.switchTab('voices')
  }
}
