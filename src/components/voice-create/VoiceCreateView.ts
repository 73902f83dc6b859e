import { errorText } from '@/app/errorText'
import { localizedMessage, lookupText, type Locale } from '@/i18n/texts'
import { toast } from '@/platform/dialogs'
import type { VoiceCreationStore } from '@/services/speech/VoiceCreationStore'
import type { VoiceSubmission } from '@/services/speech/VoiceSubmission'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { isUserCancelled } from '@/session/isUserCancelled'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'

interface VoiceCreateProps {
  readonly creation: VoiceCreationStore
  readonly library: AccountLibrary
  readonly locale: Locale
  readonly owner: number
  readonly playingAudio: string
}

interface VoiceCreateEvents {
  audio: (address: string) => void
  stopAudio: () => void
  voices: () => void
  login: () => void
  changed: () => void
}

/** What the creation page and its wizards share for as long as they are on the screen. */
export class VoiceCreateView extends Model {
  pageError = ''
  #left = false

  constructor(
    readonly props: VoiceCreateProps,
    readonly events: VoiceCreateEvents,
  ) {
    super()
  }

  get creation() {
    return this.props.creation
  }

  get shownError() {
    const error = this.pageError || this.creation.error
    // The card of the unconfirmed clone says so already.
    if (!error || error === 'CLONE_SUBMISSION_UNKNOWN') return ''
    return errorText(error, this.props.locale)
  }

  t = (key: string) => lookupText(key, this.props.locale)

  message = (key: string, params?: Record<string, unknown>) =>
    localizedMessage(key, this.props.locale, params)

  /** A text of the wizard that runs. */
  wizard = (key: string, params?: Record<string, unknown>) =>
    this.message(`voiceLibrary.wizard.${this.creation.mode}.${key}`, params)

  async enter() {
    this.creation.restore()
    if (!this.props.owner) return
    // A clone that was left in training needn't wait for the next poll, which also tells of a failure.
    void this.creation.refreshClone().catch(() => {})
    await this.creation.quota().catch((error: unknown) => (this.pageError = messageOf(error)))
  }

  leave() {
    this.#left = true
    if (this.creation.mode === 'clone' && this.creation.cloneStatus?.settled) this.creation.leaveClone()
    this.events.stopAudio()
  }

  goTo(step: number) {
    this.events.stopAudio()
    this.#dismissError()
    this.creation.step = step
  }

  async runPageAction(body: () => unknown) {
    if (!this.props.owner) return this.events.login()
    this.#dismissError()
    try {
      await body()
      this.events.changed()
    } catch (error) {
      if (!isUserCancelled(error)) this.pageError = messageOf(error)
    }
  }

  record = () => {
    // The microphone would hear the player.
    this.events.stopAudio()
    this.pageError = ''
    return this.creation.record()
  }

  auditionAudio = async () => {
    const { audio, audioFileId } = this.creation
    if (this.props.playingAudio) return this.events.stopAudio()
    if (!audio) return
    if (audio.path) return this.events.audio(audio.path)
    await this.runPageAction(async () => {
      const address = (await this.props.library.mediaUrls([audioFileId]))[audioFileId]
      if (!address) throw new Error('DOWNLOAD_FAILED')
      if (!this.#left) this.events.audio(address)
    })
  }

  /** A design that is under way is not left for a clone. */
  findClone = () =>
    this.runPageAction(async () => {
      await this.creation.recover()
      if (this.creation.mode === 'design') toast(this.t('cloneFound'))
    })

  findDesign = () =>
    this.runPageAction(async () => {
      await this.creation.recoverDesign()
      this.#showVoices()
    })

  giveUp = (submission: VoiceSubmission) => {
    this.#dismissError()
    submission.giveUp()
  }

  startOver = () => {
    this.creation.leaveClone()
    this.goTo(0)
    return this.enter()
  }

  saveAndFinish = () =>
    this.runPageAction(async () => {
      await this.creation.saveDesign()
      this.creation.clearDesign()
      this.#showVoices()
    })

  #showVoices() {
    if (!this.#left) this.events.voices()
  }

  #dismissError() {
    this.pageError = ''
    this.creation.error = ''
  }
}
