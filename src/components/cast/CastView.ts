import { errorText } from '@/app/errorText'
import { localizedText } from '@/i18n/locale'
import { localizedMessage, lookupText, type Locale } from '@/i18n/texts'
import type { CastModel } from '@/services/editor/cast/CastModel'
import type { CastRole, CastSegment } from '@/services/editor/cast/records'
import { formatClock } from '@/session/format'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'

const ERROR_KEYS: Record<string, string> = {
  CAST_CONFIRM_UNKNOWN: 'agentUnknown',
  INVALID_VOICE_LANGUAGE: 'castVoiceUnavailable',
  INVALID_VOICE: 'castVoiceUnavailable',
  VOICE_ALREADY_ASSIGNED: 'castVoiceUsed',
  CAST_CLONE_TOO_LONG: 'castCloneDuration',
}

const LETTERS = 26
const TONES = 10

interface Host {
  locale: () => Locale
  playSentence: (segment: CastSegment) => void
  /** The step is over: confirmed, cancelled, or scanned again. */
  submitted: () => void
}

/** Minutes and seconds of a time in milliseconds. */
export const timeLabel = (ms: number) => formatClock(ms / 1000)

export const timeRange = ({ bg, eg }: CastSegment) => `${timeLabel(bg)}–${timeLabel(eg)}`

/** What the cast screen remembers beside its model, and how it names things. */
export class CastView extends Model {
  /** The message of the last action's failure. */
  failure = ''
  /** What the role chooser is open for: a speaker, or one of their sentences. */
  chooser: { speaker: string; index?: number } | undefined = undefined
  addRoleOpen = false
  cancelOpen = false
  /** The key of the role whose voice is being chosen. */
  voiceRoleKey = ''
  openSpeaker = ''
  /** The index of the sentence that the preview is playing. */
  playingIndex: number | undefined = undefined

  constructor(
    readonly cast: CastModel,
    private readonly host: Host,
  ) {
    super()
  }

  get locale() {
    return this.host.locale()
  }

  get notice() {
    const { failure } = this
    return Object.hasOwn(ERROR_KEYS, failure) ? this.t(ERROR_KEYS[failure]!) : errorText(failure, this.locale)
  }

  t = (key: string) => lookupText(key, this.locale)
  text = (key: string, params?: Record<string, unknown>) =>
    localizedMessage(`castAnnotation.${key}`, this.locale, params)
  playSentence = (segment: CastSegment) => this.host.playSentence(segment)

  /** A to Z, then A2, B2 and so on. */
  speakerLetter(speaker: string) {
    const position = this.#positionOf(speaker)
    const round = Math.floor(position / LETTERS)
    return String.fromCodePoint(65 + (position % LETTERS)) + (round ? round + 1 : '')
  }

  speakerLabel(speaker: string) {
    return this.text('segments.speaker', { label: this.speakerLetter(speaker) })
  }

  speakerTone(speaker: string) {
    return `voice-tone-${this.#positionOf(speaker) % TONES}`
  }

  /** A role wears the colour of the first speaker that is bound to it. */
  roleTone({ key }: CastRole) {
    const cluster = this.cast.clusters.find(({ speaker }) => this.cast.bindings[speaker] === key)
    return cluster ? this.speakerTone(cluster.speaker) : ''
  }

  voiceLine({ voiceMode, timbreId, timbreName, timbreNameEn, usableForDestLang }: CastRole) {
    if (voiceMode === 'CLONE_THIS') return this.text('roleRail.voiceCloneThis')
    const name = localizedText(timbreName, timbreNameEn, this.locale) || this.text('roleRail.noVoice')
    return timbreId && !usableForDestLang ? `${name} · ${this.text('voicePicker.wrongLanguage')}` : name
  }

  askToCancel() {
    this.failure = ''
    this.cancelOpen = true
  }

  chooseVoice({ key }: CastRole) {
    this.failure = ''
    this.voiceRoleKey = key
  }

  /** Runs an action and keeps its failure; it never fails itself. */
  async run(action: () => unknown) {
    this.failure = ''
    try {
      await action()
    } catch (error) {
      this.failure = messageOf(error)
    }
  }

  /** Runs an action that ends the step when it gives true. */
  finish(action: () => Promise<boolean>) {
    return this.run(async () => {
      if (!(await action())) return
      this.cancelOpen = false
      this.host.submitted()
    })
  }

  #positionOf(speaker: string) {
    return Math.max(
      0,
      this.cast.clusters.findIndex((cluster) => cluster.speaker === speaker),
    )
  }
}
