import { SPEECH_LANGUAGES } from '../../src/services/speech/speechLanguages.ts'
import type { VoiceRecord } from '../../src/session/records.ts'
import { serviceTime } from '../clock.ts'
import { speak } from '../media/speech.ts'
import type { User } from '../records.ts'
import { Refusal, type Reason } from '../refusals.ts'
import { languageOf, originOf, type ServiceContext } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { CLONED, FAILED, TRAINING, USABLE, type OwnVoice, type Voice, type VoiceSlots } from './records.ts'
import { SYSTEM_VOICES } from './systemVoices.ts'

const TRIAL_SLOTS = 3
const TRAINING_MS = 7000
const SAMPLE_MS = 5000
const GREETING = '你好，很高兴认识你。这是我的声音，不管是讲故事、播新闻，还是介绍一件好东西，我都可以试试。'
const EVERY_LANGUAGE = SPEECH_LANGUAGES.map(({ code }) => code)

const NO_SLOTS: Reason = [16101, '音色名额已用完', 'No voice slots remain.']
const NO_STABLE_VOICE: Voice['failure'] = [
  '没能从这段录音里提取出稳定的音色，换一段安静的录音再试',
  'We couldn’t get a stable voice from this recording. Try a quieter one.',
]

/** Whether speech can be made with a voice; with a language, whether it speaks that one too. */
export function canSpeak(voice: Voice | undefined, language?: string): voice is Voice {
  if (voice?.status !== USABLE || voice.activationRequired || voice.retentionExpired) return false
  return !language || voice.supportedLanguages.includes(language)
}

/** Every voice that can be asked for: the service's, and each user's own with their slots and favourites. */
export class Voices {
  #own: OwnVoice[] = []
  readonly #slots = new Map<number, VoiceSlots>()
  /** The users who favour a voice, and those who have spoken with it, by its id. */
  readonly #fans = new Map<string, Set<number>>()
  readonly #speakers = new Map<string, Set<number>>()

  constructor(private readonly sandbox: Sandbox) {}

  /** Newest first. */
  of(user: User) {
    return this.#own
      .filter(({ owner, groupId }) => owner === user.id && !groupId)
      .toSorted((a, b) => b.createTime - a.createTime)
  }

  /** A system voice or one of the user's own, never another's. */
  find(user: User | undefined, id: unknown): Voice | undefined {
    return [...SYSTEM_VOICES, ...this.#own.filter(({ owner }) => owner === user?.id)].find(
      (voice) => voice.id === String(id),
    )
  }

  get(user: User | undefined, id: unknown) {
    return this.find(user, id) ?? notFound()
  }

  own(user: User, matches: (voice: OwnVoice) => boolean) {
    return this.of(user).find(matches) ?? notFound()
  }

  slots(user: User) {
    if (!this.#slots.has(user.id)) this.#slots.set(user.id, { plan: TRIAL_SLOTS, packs: 0, used: 0 })
    return this.#slots.get(user.id)!
  }

  isFull(user: User) {
    const { plan, packs, used } = this.slots(user)
    return used >= plan + packs
  }

  takeSlot(user: User) {
    if (this.isFull(user)) throw new Refusal(NO_SLOTS)
    this.slots(user).used++
  }

  /** A cloned voice that speaks every language at once, unless the fields say otherwise. It takes no slot. */
  add(user: User, fields: Pick<OwnVoice, 'name'> & Partial<OwnVoice>) {
    const id = this.sandbox.nextId()
    const voice: OwnVoice = {
      id: String(id),
      timbreUserId: this.sandbox.nextId(),
      owner: user.id,
      createTime: Date.now(),
      type: CLONED,
      status: USABLE,
      lang: 'all',
      langName: '通用',
      supportedLanguages: EVERY_LANGUAGE,
      supportsEmotionOverride: true,
      pitch: 130 + (id % 8) * 12,
      ...fields,
    }
    this.#own.push(voice)
    return voice
  }

  remove(voice: OwnVoice) {
    this.#own = this.#own.filter((other) => other !== voice)
  }

  /** A purchase brings expired voices back, and keeps them until this time. */
  restore(user: User, until: number) {
    for (const voice of this.of(user).filter(
      ({ expireTime }) => expireTime && expireTime < serviceTime(until),
    )) {
      Object.assign(voice, { retentionExpired: false, deleteTime: null, expireTime: serviceTime(until) })
    }
  }

  fans(voice: Voice) {
    return setOf(this.#fans, voice.id)
  }

  /** The user has made speech with the voice. */
  markUsed(user: User, id: unknown) {
    setOf(this.#speakers, String(id)).add(user.id)
  }

  usedBy(user: User) {
    return [...this.#speakers].filter(([, users]) => users.has(user.id)).map(([id]) => id)
  }

  /** A clone trains, becomes usable, and has its sample a little later. One with "[fail]" in its name fails. */
  settle() {
    for (const voice of this.#own) {
      const trained = this.sandbox.clock.now() - (voice.trainingSince ?? Infinity)
      if (trained >= TRAINING_MS && voice.status === TRAINING) this.#endTraining(voice)
      if (trained >= TRAINING_MS + SAMPLE_MS) delete voice.trainingSince
    }
  }

  /** The record of a voice for whoever asks. */
  describe(context: ServiceContext, voice: Voice): VoiceRecord {
    const { pitch: _pitch, sample: _sample, owner: _owner, createTime: _time, ...shown } = voice as OwnVoice
    const { failure, trainingSince, ...record } = shown
    const fans = this.fans(voice)
    const audible = voice.status === USABLE && trainingSince === undefined && !voice.retentionExpired
    return {
      ...record,
      collected: fans.has(context.get('user')?.id ?? 0) ? 1 : 0,
      collectCount: (voice.collectCount ?? 0) + fans.size,
      failureReason: failure?.[languageOf(context) === 'en' ? 1 : 0],
      auditionUrl: audible ? this.sandbox.files.address(this.#sampleOf(voice), originOf(context)) : null,
    }
  }

  #sampleOf({ id, pitch, sample }: Voice) {
    return sample ?? this.sandbox.files.common(`voice-${id}.wav`, () => speak(GREETING, { pitch }).bytes)
  }

  #endTraining(voice: OwnVoice) {
    voice.status = voice.name.includes('[fail]') ? FAILED : USABLE
    if (voice.status === USABLE) return
    voice.failure = NO_STABLE_VOICE
    this.#slots.get(voice.owner)!.used--
  }
}

function setOf(sets: Map<string, Set<number>>, id: string) {
  if (!sets.has(id)) sets.set(id, new Set())
  return sets.get(id)!
}

function notFound(): never {
  throw new Refusal('notFound')
}
