import { speechLanguageName } from '@/services/speech/speechLanguages'
import { voiceDisplayName } from '@/services/speech/voiceLabels'
import { TOOL_CATALOG } from '@/session/catalog'
import type { VoiceRecord, WorkRecord } from '@/session/records'
import { SPEECH } from '@/session/taskTypes'
import { Feature } from '../Feature'
import type { PageRules } from '../PageRules'

const TOOL = TOOL_CATALOG.find(({ key }) => key === 'tts')!

/** The text-to-speech tool: its page, its submission, and the way back to one whose outcome is unknown. */
export class SpeechTool extends Feature {
  readonly state = this.sessionState(() => ({
    speechSettingsOpen: false,
    /** Offers to send a submission again that the service doesn't know. */
    speechRetryOpen: false,
    speechRetryCredits: 0,
    speechKeyboardHeight: 0,
  }))

  readonly page: PageRules = {
    title: () => this.app.t(TOOL.key),
    keyboardHeight: () => this.state.speechKeyboardHeight,

    enter: (way) => {
      const { speech } = this.app.models
      // The quote tells the balance too, which may have been topped up meanwhile.
      if (way === 'back' && !speech.locked) void speech.estimate()
    },
    // Whoever was short of credits may have bought some on the website.
    shown: () => this.app.models.speech.ensureQuote(),

    leave: () => {
      this.state.speechSettingsOpen = false
      this.state.speechRetryOpen = false
      this.app.state.submitConfirm = false
    },

    signedIn: async () => {
      if (this.app.tools.freeWorkbench()) await this.app.models.speech.open()
    },

    sheets: () => [[this.app.state.submitConfirm, () => (this.app.state.submitConfirm = false)]],

    openTool: async () => {
      if (!this.app.tools.freeWorkbench()) return
      this.app.navigation.go('speech')
      if (this.app.requireSignIn()) await this.app.models.speech.open()
    },

    submission: () => {
      const { models, state, t } = this.app
      const { choices, language, quote, quoting, ready, text, voice } = models.speech
      const needsVoice = !voice && !choices.waiting
      const missing = text.trim() ? needsVoice && 'chooseVoicePrompt' : 'speechInputFirst'
      return {
        tool: `${t(TOOL.key)} · ${speechLanguageName(language, state.locale)}`,
        subject: voiceDisplayName(voice, state.locale),
        credits: quote?.credits,
        pricing: quoting || choices.waiting,
        label: t(missing || 'startSpeech'),
        ready,
        hidden: this.state.speechSettingsOpen || this.state.speechKeyboardHeight > 0,
        submit: this.submit,
        confirm: this.confirmSubmit,
      }
    },
  }

  useVoice = async (voice: VoiceRecord) => {
    const { models, state, tools } = this.app
    if (tools.waits(TOOL, () => this.useVoice(voice))) return
    const opened = tools.openTool(TOOL)
    // The voice takes its place at the tap: what is chosen while the tool loads is newer.
    const open = state.page === 'speech' && !state.showLogin && !models.speech.locked
    if (open) await models.speech.selectVoice(voice)
    await opened
  }

  closeSpeechSettings = async () => {
    const { audition, models } = this.app
    this.state.speechSettingsOpen = false
    audition.stopAudio()
    await models.speech.estimate()
  }

  playSpeechHistory = ({ id, assetName }: WorkRecord) =>
    this.app.runner.runAction(() => this.app.audition.playWork(id, assetName))

  submit = () => {
    const { audition, models, state } = this.app
    this.state.speechSettingsOpen = false
    audition.stopAudio()
    state.submitConfirm = models.speech.ready
  }

  confirmSubmit = () => {
    const { speech } = this.app.models
    this.app.state.submitConfirm = false
    return this.#pay(() => speech.submit(speech.quote?.credits ?? -1))
  }

  /** Finds the task of the last submission and shows it, or offers to send the submission again. */
  resume = () =>
    this.app.runner.runAction(async () => {
      const { models, runner, state, works } = this.app
      const { flow } = models
      const stayed = runner.stay()
      this.state.speechSettingsOpen = false
      try {
        const quote = flow.submissionUnknown ? await flow.prepareSpeechRetry() : await flow.refresh()
        if (!stayed()) return
        if (!quote) return await Promise.all([this.#openTask(), works.loadHome()])
        this.#showPending()
        this.state.speechRetryCredits = quote.credits
        this.state.speechRetryOpen = true
      } catch (error) {
        if (!stayed()) return
        if (!flow.submissionUnknown) throw error
        this.#showPending()
        state.notice = runner.errorText(error)
      }
    })

  retrySpeechSubmit = () => {
    this.state.speechRetryOpen = false
    return this.#pay(() => this.app.models.flow.retrySpeechSubmission(this.state.speechRetryCredits))
  }

  /** Gives up a submission that the service does not know; its script stays in the draft. */
  giveUp = () => this.#unlock(() => this.app.models.flow.giveUpSubmission())

  newSpeechDraft = () => this.#unlock(() => this.app.models.flow.startDraft())

  #unlock(free: () => void) {
    return this.app.runner.runAction(async () => {
      free()
      await this.app.models.speech.estimate()
    })
  }

  /** The locked draft shows what is waiting, and still holds it when the service refuses it. */
  #showPending() {
    const { flow, speech } = this.app.models
    this.app.navigation.go('speech')
    if (flow.pendingSpeechSubmission) void speech.refill(flow.pendingSpeechSubmission)
  }

  async #pay(send: () => Promise<void>) {
    const { models, runner, state, works } = this.app
    if (models.flow.busy) return
    await runner.runAction(async () => {
      try {
        await send()
      } catch (error) {
        // Price or balance may be what has changed.
        if (!models.speech.locked) await models.speech.estimate()
        throw error
      }
      await Promise.all([state.page === 'speech' && this.#openTask(), works.loadHome()])
    }, 'submitDone')
  }

  async #openTask() {
    const { flow, speech } = this.app.models
    const { recovery, task } = flow
    if (!recovery?.taskId) return
    const { taskId: id, taskType } = recovery
    const status = task?.id === id ? task.status : 0
    const work = { id, status, assetId: 0, assetName: '', taskType: taskType ?? SPEECH }
    await this.app.detail.openWork({ ...work, textPreview: speech.text })
  }
}
