import { toRef, type InjectionKey, type Ref } from 'vue'
import { mediaSource } from '@/platform/mediaFiles'
import { Choices } from '@/session/Choices'
import { clampValue } from '@/session/clampValue'
import type { VoiceRecord } from '@/session/records'
import type { AppController } from './AppController'

/** The player as the voice screens see it; times are seconds. */
export interface AuditionPlayer {
  voice: Readonly<Ref<VoiceRecord | null>>
  time: Readonly<Ref<number>>
  duration: Readonly<Ref<number>>
  seek: (seconds: number) => void
  stop: () => void
}

export const AUDITION_PLAYER = 'wembix-voice-audition' as unknown as InjectionKey<AuditionPlayer>

/** The one audio player of the app: a voice's sample, a speech work or an asset's sound, never two at once. */
export class Audition {
  #player: HTMLAudioElement | undefined
  /** A sound whose address is on its way. */
  readonly #awaited = new Choices()

  constructor(private readonly app: AppController) {}

  get player(): AuditionPlayer {
    const { state } = this.app
    return {
      voice: toRef(state, 'currentVoice'),
      time: toRef(state, 'audioTime'),
      duration: toRef(state, 'audioDuration'),
      seek: this.seekAudio,
      stop: this.stopAudio,
    }
  }

  /** Plays a voice's sample; the same voice again pauses it, and once more plays it on. */
  play = (voice: VoiceRecord) => {
    const { state } = this.app
    if (this.#player && state.currentVoice?.id === voice.id) {
      if (this.#player.paused) this.#start(this.#player)
      else this.#player.pause()
      return
    }
    this.stopAudio()
    if (!voice.auditionUrl) return
    const player = this.#open(voice.auditionUrl)
    state.currentVoice = voice
    state.playingVoice = voice.id
    // The phone pauses it too, as for a call or when the headphones are taken off, and may play it on.
    const follow = () => {
      if (player !== this.#player) return
      state.playingVoice = player.paused ? '' : voice.id
      state.audioTime = finite(player.currentTime)
      state.audioDuration = finite(player.duration)
    }
    for (const event of ['canplay', 'play', 'timeupdate', 'pause']) player.addEventListener(event, follow)
    this.#start(player)
  }

  /** Plays an asset's sound or a local file; the same address again stops it. */
  playAssetAudio = (url: string) => {
    const { state } = this.app
    const playing = state.playingAudioUrl === url
    this.stopAudio()
    if (playing) return
    const player = this.#open()
    state.playingAudioUrl = url
    player.addEventListener('pause', () => player === this.#player && this.stopAudio())
    this.#load(player, url).catch(() => this.#fail(player))
  }

  /** Plays the result of a speech work, unless another sound is asked for before its address is here; a second tap stops it. */
  playWork = async (taskId: number, name = '') => {
    const { models, state } = this.app
    const id = `task:${taskId}`
    if (state.playingVoice === id) return this.stopAudio()
    if (state.currentVoice?.id === id) return this.play(state.currentVoice)
    this.stopAudio()
    const result = await this.#awaited.fetch('sound', () => models.library.result(taskId))
    if (result) this.play({ id, name, langName: '', auditionUrl: result.url })
  }

  seekAudio = (seconds: number) => {
    const { state } = this.app
    if (!this.#player) return
    state.audioTime = clampValue(seconds, 0, state.audioDuration)
    this.#player.currentTime = state.audioTime
  }

  stopAudio = () => {
    const { state } = this.app
    this.#awaited.clear()
    this.#player?.pause()
    this.#player?.removeAttribute('src')
    // Else a headset or the lock screen could play it on, and no button here would stop it.
    this.#player?.load()
    this.#player = undefined
    state.playingAudioUrl = ''
    state.playingVoice = ''
    state.currentVoice = null
    state.audioTime = 0
    state.audioDuration = 0
  }

  #open(url?: string) {
    const player = new Audio(url)
    this.#player = player
    player.addEventListener('error', () => this.#fail(player))
    return player
  }

  async #load(player: HTMLAudioElement, url: string) {
    const source = await mediaSource(url)
    if (player !== this.#player) return
    player.src = source
    this.#start(player)
  }

  #start(player: HTMLAudioElement) {
    player.play().catch((error: unknown) => {
      const reason = error instanceof DOMException ? error.name : ''
      // A browser may take a sound that had to be loaded for one that nobody asked for. The next tap plays it.
      if (reason === 'NotAllowedError') this.#wait(player)
      // A pause that comes before the first sound is no failure.
      else if (reason !== 'AbortError') this.#fail(player)
    })
  }

  #wait(player: HTMLAudioElement) {
    if (player !== this.#player) return
    this.app.state.playingVoice = ''
    this.app.state.playingAudioUrl = ''
  }

  #fail(player: HTMLAudioElement) {
    if (player !== this.#player) return
    this.stopAudio()
    this.app.state.notice = this.app.t('detailMediaFailed')
  }
}

function finite(seconds: number) {
  return Number.isFinite(seconds) ? seconds : 0
}
