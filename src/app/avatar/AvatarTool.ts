import type { AvatarMedia } from '@/services/avatar/AvatarStore'
import { AVATAR } from '@/session/taskTypes'
import { Feature } from '../Feature'
import type { PageRules } from '../PageRules'
import { avatarErrorText } from './avatarErrorText'

/** The talking-avatar tool: its page, and the speech that is generated for it. */
export class AvatarTool extends Feature {
  readonly state = this.sessionState(() => ({ avatarSettingsOpen: false }))

  readonly page: PageRules = {
    title: () => this.app.t('avatar'),
    enter: (way) => {
      if (way !== 'back') return
      void this.load()
      // A video that failed meanwhile has given its credits back.
      if (this.app.models.flow.owner) void this.app.works.loadAccount()
    },
    shown: () => this.app.models.avatarSpeech.ensureQuote(),
    leave: () => (this.state.avatarSettingsOpen = false),
    signedIn: () => this.load(),

    poll: {
      delay: 5000,
      due: () => Boolean(this.app.models.avatar.speech.pending?.taskId),
      tick: () => this.app.runner.background(() => this.#followSpeech()),
    },

    openTool: async () => {
      this.app.navigation.go('avatar')
      await this.load()
    },

    useAssets: async ([asset]) => {
      try {
        await this.app.models.avatar.select(asset!, asset!.kind as AvatarMedia)
      } catch (error) {
        throw new Error(avatarErrorText(error, this.app.models.avatar, this.app.state.locale), {
          cause: error,
        })
      }
    },
  }

  /** Loads the configuration and takes up what was left open, with the script that it was made from. */
  load = async () => {
    const { models, runner } = this.app
    const { avatar, avatarSpeech, flow } = models
    await avatar.load()
    if (!flow.owner) return
    const { pending } = avatar.speech
    if (pending) await avatarSpeech.refill(pending.input)
    await avatarSpeech.open()
    // Speech that was finished while the user was elsewhere need not wait for the next poll.
    await runner.background(() => this.#followSpeech())
    runner.schedule()
  }

  closeSettings = async () => {
    const { audition, models } = this.app
    this.state.avatarSettingsOpen = false
    audition.stopAudio()
    await models.avatar.prepareQuote()
  }

  submitAvatarSpeech = () => {
    const { avatarSpeech } = this.app.models
    return this.#send(() => avatarSpeech.submit(avatarSpeech.quote?.credits ?? -1))
  }

  resumeAvatarAudio = () => this.#send(() => this.app.models.avatar.sendAudio())

  /** Leaves the form before anything can fail: a failure above its button would read as the video's, and be paid again. */
  openVideo = (id: number) => {
    const { detail, works } = this.app
    const work = { id, status: 0, assetId: 0, assetName: '', taskType: AVATAR }
    return Promise.all([detail.openWork(work), works.loadWorks()])
  }

  async #followSpeech() {
    const { models, state } = this.app
    const { avatar } = models
    try {
      await avatar.refreshSpeech()
    } catch (error) {
      if (!avatar.speech.pending) {
        // Speech that failed has given its credits back, and is told only this once.
        await this.#loadBalance()
        if (state.page === 'avatar') state.notice = ''
      }
      // A task that is gone has its card, which need not be repeated every few seconds.
      if (!avatar.speechLost) throw error
    }
  }

  async #send(send: () => Promise<void>) {
    const { audition, runner } = this.app
    this.state.avatarSettingsOpen = false
    audition.stopAudio()
    await runner.runAction(send)
    runner.schedule()
    await this.#loadBalance()
  }

  /** The speech's quote tells the balance too, and the price of what was refused. */
  async #loadBalance() {
    const { models, works } = this.app
    if (models.flow.owner) await Promise.all([works.loadAccount(), models.avatarSpeech.estimate()])
  }
}
