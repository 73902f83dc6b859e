import type { AccountLibrary } from '@/session/AccountLibrary'
import { Choices } from '@/session/Choices'
import { isRefusal } from '@/session/isRefusal'
import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import { PAGE_SIZE, PagedList } from '@/session/PagedList'
import { speechQuoteBody, type SpeechInput, type SpeechQuote } from '@/session/pendingSpeech'
import type { VoiceRecord, WorkRecord } from '@/session/records'
import { SPEECH_TASKS } from '@/session/taskTypes'
import { isCredits } from '@/session/valueChecks'
import { presetContent } from './presetContent'
import { normalizeToneMarkers, toneRunCount, type ToneEmotion, type ToneMarker } from './sentences'
import {
  contentOfJob,
  contentOfTask,
  copyContent,
  exactContent,
  LEVEL,
  MAX_SCRIPT_LENGTH,
  settingsText,
  spokenSpans,
  submissionInput,
  type SpeechContent,
  type SpeechTask,
} from './speechContent'
import type { SpeechExample } from './speechPresets'
import { SpeechTranslation } from './SpeechTranslation'
import { markersAfterEdit, TONE_RUN_LIMIT } from './toneMarkers'
import { VoicePages, type VoiceSource } from './VoicePages'

/** Who submits a draft's job, so that neither a crash nor a lost reply charges it twice. */
export interface SpeechFlow {
  readonly owner: number
  readonly busy: boolean
  readonly recovery: { submitStarted: boolean } | undefined
  /** Where it takes only shorter scripts than the service. */
  readonly maxTextCharacters?: number | null
  submitSpeech(input: SpeechInput, credits: number): Promise<void>
}

/** One text-to-speech job while it is written, with a quote that counts only for the job as it stands. */
export class SpeechDraft extends Model implements SpeechContent {
  mode: SpeechContent['mode'] = 'direct'
  text = ''
  language = 'zh'
  originalText = ''
  originalLanguage = 'zh'
  voice: VoiceRecord | null = null
  rate = LEVEL.normal
  volume = LEVEL.normal
  emotion: ToneEmotion = 'neutral'
  markers: ToneMarker[] = []
  textNormalization: SpeechContent['textNormalization'] = 'auto'
  /**
   * What presets, records of the history and translations replaced; the last one comes back first. With each content go the
   * source that its script belonged to, and whether the person had changed it. Who looks through the presets must not lose
   * the script that they began with.
   */
  overwritten: { content: SpeechContent; translatedFingerprint: string; edited: boolean }[] = []
  /** The person has changed the content since it replaced another one. */
  #edited = false
  quote: SpeechQuote | null = null
  /** The signature that the quote was asked for. */
  quoteKey = ''
  quoting = false
  /** Why the last quote, translation or voice failed. */
  error = ''
  readonly history
  readonly translation: SpeechTranslation = new SpeechTranslation(this)
  readonly voicePages: VoicePages
  /** Every change of the job makes running quotes late. */
  readonly #latest = new Latest()
  /** A voice that is on its way gives way only to another one, a record of the history to any change. */
  readonly choices = new Choices()

  constructor(
    readonly flow: SpeechFlow,
    readonly library: AccountLibrary,
  ) {
    super()
    this.voicePages = new VoicePages(library)
    this.history = new PagedList<WorkRecord>(library, (page) =>
      library.api(`/task/list?page=${page}&size=${PAGE_SIZE}&taskTypes=${SPEECH_TASKS.join()}`),
    )
  }

  /** The job is being submitted, or has been. */
  get locked() {
    return this.flow.busy || Boolean(this.flow.recovery?.submitStarted)
  }

  get toneRuns() {
    return toneRunCount(spokenSpans(this) ?? [])
  }

  get overToneLimit() {
    return this.toneRuns > TONE_RUN_LIMIT
  }

  get canUndo() {
    return this.overwritten.length > 0
  }

  /** The source has changed, and the script is still that of the earlier one. */
  get untranslated() {
    return this.mode === 'translate' && this.originalText.trim() !== '' && this.translation.foreign
  }

  get maxLength() {
    return Math.min(this.flow.maxTextCharacters ?? MAX_SCRIPT_LENGTH, MAX_SCRIPT_LENGTH)
  }

  /** No translation of it can be made. */
  get sourceTooLong() {
    return this.mode === 'translate' && this.originalText.length > MAX_SCRIPT_LENGTH
  }

  get valid() {
    const { text, voice, rate } = this
    const textFits = text.trim() !== '' && text.length <= this.maxLength && !this.sourceTooLong
    const scriptFits = textFits && !this.overToneLimit && !this.untranslated
    const voiceFits = voice?.activationRequired !== true && this.languages().includes(this.language)
    return !this.choices.waiting && scriptFits && voiceFits && rate >= LEVEL.min && rate <= LEVEL.max
  }

  get ready() {
    const { quote, translation } = this
    if (!quote || !this.valid || this.locked || this.quoting || translation.translating) return false
    return quote.canSubmit && quote.availableCredits >= quote.credits && this.signature() === this.quoteKey
  }

  payload() {
    return speechQuoteBody(submissionInput(this))
  }

  settings() {
    return settingsText(this)
  }

  signature() {
    return JSON.stringify(this.payload())
  }

  /** The languages that the voice speaks. */
  languages() {
    const { supportedLanguages, lang } = this.voice ?? {}
    if (supportedLanguages?.length) return supportedLanguages
    return lang ? [lang] : []
  }

  /** Changes the job; its quote no longer counts. */
  update(change: Partial<SpeechContent>) {
    this.choices.drop('record')
    if ('voice' in change) this.choices.drop('voice')
    Object.assign(this, change)
    this.#edited = true
    this.invalidate()
  }

  updateText(text: string) {
    this.update({ text, markers: markersAfterEdit(this.text, text, this.markers) })
    this.translation.overrule()
  }

  updateMarkers(markers: ToneMarker[]) {
    this.update({ markers: normalizeToneMarkers(this.text, markers) })
  }

  holdOverwrite() {
    this.overwritten.push(this.#snapshot())
    this.#edited = false
  }

  applyPreset(example: SpeechExample, uiLocale = 'zh-CN') {
    const before = JSON.stringify(copyContent(this))
    this.holdOverwrite()
    this.#replace({ ...presetContent(example, uiLocale, this, this.languages()), markers: [] })
    // The second tap of a double one has replaced nothing.
    if (JSON.stringify(copyContent(this)) === before) this.#edited = this.overwritten.pop()!.edited
  }

  undoPreset() {
    const last = this.overwritten.pop()
    if (!last) return
    // What was made of it since is nowhere else. It comes back after all that was replaced before.
    if (this.#edited) this.overwritten.unshift(this.#snapshot())
    this.update(last.content)
    this.translation.translatedFingerprint = last.translatedFingerprint
    this.#edited = last.edited
  }

  /** Translates the source into the script, unless that was done already; or the script back into the source. */
  async translateSource(reverse = false, force = false) {
    if (!this.flow.owner) throw new Error('LOGIN_REQUIRED')
    if (reverse) await this.translation.intoSource()
    else if (force || this.translation.outdated) await this.translation.intoScript()
  }

  async loadHistory(more = false) {
    if (this.flow.owner) await (more ? this.history.more() : this.history.search())
  }

  /** Takes an earlier task into the draft: all of it, or only its voice, speed and volume. Tells whether it was still wanted. */
  async useHistory(id: number, keepContent = false) {
    this.invalidate()
    try {
      const content = await this.choices.fetch('record', async () => {
        const task = await this.library.api<SpeechTask>(`/task/${id}`)
        const voice = await this.library.voice(task.timbre).catch((error: unknown) => {
          // A script outlives its voice, and then waits for another one.
          if (keepContent || !isRefusal(error)) throw error
          return null
        })
        return { ...contentOfTask(task, this.language), voice }
      })
      if (!content) return false
      const { rate, voice, volume } = content
      if (keepContent) this.update({ rate, voice, volume })
      else {
        this.holdOverwrite()
        this.#replace(content)
      }
      return true
    } finally {
      await this.ensureQuote()
    }
  }

  /** Makes an empty draft the job that was submitted before a restart. */
  async refill(job: SpeechInput) {
    if (this.text) return
    this.#replace(exactContent(job))
    await this.#withVoice(job.timbre, async (voice) => {
      this.update({ voice })
      await this.ensureQuote()
    })
  }

  /** What a screen needs when it opens. A quote that was asked for meanwhile stays: it may be about to be confirmed. */
  async open() {
    this.invalidate()
    await this.loadVoices()
    if (this.valid && !this.quote && !this.quoting) await this.estimate()
  }

  async loadVoices(source: VoiceSource = this.voicePages.source, more = false) {
    this.error = ''
    await this.voicePages.load(source, more).catch((error: unknown) => (this.error = messageOf(error)))
  }

  async selectVoice({ id }: VoiceRecord) {
    this.update({ voice: null })
    await this.#withVoice(id, async (voice) => {
      this.voice = voice
      if (!this.languages().includes(this.language)) this.language = this.languages()[0] ?? ''
      await this.estimate()
    })
  }

  async estimate() {
    this.invalidate()
    if (!this.valid || !this.flow.owner) return
    const current = this.#latest.follow()
    this.quoteKey = this.signature()
    this.quoting = true
    try {
      const quote = await this.library.api<SpeechQuote | null>(
        '/task/text-dubbing/quote',
        'POST',
        this.payload(),
      )
      if (!current()) return
      if (!quote || !isCredits(quote.credits) || !Number.isFinite(quote.availableCredits))
        throw new Error('QUOTE_CHANGED')
      this.quote = quote
    } catch (error) {
      if (current()) this.error = messageOf(error)
    } finally {
      if (current()) this.quoting = false
    }
  }

  /** Asks for the quote that a change has dropped or the balance didn't cover, unless that is under way or has just failed. */
  async ensureQuote() {
    if (this.valid && !this.locked && !this.ready && !this.quoting && !this.error) await this.estimate()
  }

  async submit(credits: number) {
    if (!this.ready || credits !== this.quote?.credits) throw new Error('QUOTE_CHANGED')
    await this.flow.submitSpeech(submissionInput(this), credits)
  }

  invalidate() {
    this.#latest.drop()
    this.quote = null
    this.quoteKey = ''
    this.quoting = false
    this.error = ''
  }

  /** The language stays for whoever signs in next. */
  clear() {
    this.choices.clear()
    this.history.clear()
    this.translation.clear()
    this.voicePages.clear()
    this.overwritten = []
    this.#replace({ ...contentOfJob({ text: '', language: this.language }), voice: null })
  }

  #snapshot() {
    const { translatedFingerprint } = this.translation
    return { content: copyContent(this), translatedFingerprint, edited: this.#edited }
  }

  #replace(content: Partial<SpeechContent>) {
    this.update(content)
    this.#edited = false
    if (this.mode === 'translate') this.translation.settle()
  }

  async #withVoice(id: string, take: (voice: VoiceRecord) => Promise<void>) {
    try {
      const voice = await this.choices.fetch('voice', () => this.library.voice(id))
      if (voice) await take(voice)
    } catch (error) {
      this.error = messageOf(error)
    }
  }
}
