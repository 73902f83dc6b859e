import type { PreviewEvent } from '../../compositionJob'
import { failureCode } from '../failureCode'
import { MIX_RATE } from '../sound/mixRate'
import { startWorker } from '../startWorker'
import { Playback } from './Playback'
import { Screen } from './Screen'

const EVENT_MS = 100
/** A shorter wait is not worth a word on the screen. */
const PATIENCE_MS = 300

/** Plays a job on the page and tells how it stands. The sound keeps the time, and the picture follows it. */
export class Preview {
  readonly #worker = startWorker()
  readonly #screen = new Screen(this.#worker, () => this.#fail())
  readonly #closing = new AbortController()
  #speaker?: AudioContext
  #job = { durationMs: 0, fps: 30 }
  #run?: { playback: Playback; timer: number; startedAt: number }
  /** Where it stands while it doesn't play. */
  #restingMs = 0
  #state = { error: '', ready: false, ended: false }
  #slowLoads = 0

  constructor(private readonly onEvent: (event: PreviewEvent) => void) {
    // Some phones let sound begin only within a tap, and `play` may come long after one.
    const unlock = () => void this.#wakeSpeaker().then(() => this.#restSpeaker())
    document.addEventListener('click', unlock, { once: true, capture: true, signal: this.#closing.signal })
  }

  /** Takes a job in place of the last one, and is done when its picture shows. */
  async load(job: string) {
    let isSlow = false
    const patience = setTimeout(() => {
      isSlow = true
      this.#slowLoads++
      this.#tell()
    }, PATIENCE_MS)
    try {
      const { previewStartMs, ...facts } = await this.#worker.call('load', job)
      this.#job = facts
      await this.#moveTo(previewStartMs ?? this.#positionMs)
      this.#state = { error: '', ready: true, ended: false }
    } finally {
      clearTimeout(patience)
      if (isSlow) this.#slowLoads--
      this.#tell()
    }
  }

  attach(view: Element | null) {
    this.#screen.attach(view)
  }

  play() {
    if (this.#run) return
    if (this.#restingMs >= this.#job.durationMs) this.#restingMs = 0
    this.#state = { error: '', ready: true, ended: false }
    this.#start()
    this.#tell()
  }

  pause() {
    if (!this.#run) return
    this.#stop()
    this.#restSpeaker()
    this.#tell()
  }

  seek(ms: number) {
    this.#state.ended = false
    this.#moveTo(ms || 0).catch(() => this.#fail())
    this.#tell()
  }

  close() {
    this.#closing.abort()
    this.#stop()
    this.#screen.close()
    this.#worker.stop()
    void this.#speaker?.close()
    // The microphone can't be used in a session that only plays.
    if (navigator.audioSession) navigator.audioSession.type = 'auto'
  }

  get #positionMs() {
    return Math.min(this.#run?.playback.positionMs ?? this.#restingMs, this.#job.durationMs)
  }

  #moveTo(ms: number) {
    const wasPlaying = this.#run !== undefined
    this.#stop()
    this.#restingMs = Math.max(0, Math.min(ms, this.#job.durationMs))
    if (wasPlaying) this.#start()
    return this.#screen.show(this.#restingMs)
  }

  #start() {
    // Else an iPhone's silent switch would mute it.
    if (navigator.audioSession) navigator.audioSession.type = 'playback'
    void this.#wakeSpeaker()
    const playback = new Playback(this.#speaker!, this.#worker, this.#restingMs)
    const feed = () =>
      playback.feed().catch((error: unknown) => this.#run?.playback === playback && this.#fail(error))
    const timer = window.setInterval(() => {
      void feed()
      if (this.#positionMs >= this.#job.durationMs) this.#finish()
      else this.#tell()
    }, EVENT_MS)
    this.#run = { playback, timer, startedAt: performance.now() }
    void feed()
    this.#follow(playback)
  }

  #follow(playback: Playback, shownFrame = -1) {
    if (this.#run?.playback !== playback) return
    const ms = this.#positionMs
    const frame = Math.floor((ms * this.#job.fps) / 1000)
    if (frame !== shownFrame) this.#screen.show(ms).catch(() => this.#fail())
    requestAnimationFrame(() => this.#follow(playback, frame))
  }

  #stop() {
    this.#restingMs = this.#positionMs
    this.#run?.playback.stop()
    clearInterval(this.#run?.timer)
    this.#run = undefined
  }

  #finish() {
    this.#state.ended = true
    this.pause()
  }

  #fail(error?: unknown) {
    this.#state = { error: failureCode(error, 'PREVIEW_FAILED'), ready: false, ended: false }
    if (this.#run) this.pause()
    else this.#tell()
  }

  #wakeSpeaker() {
    this.#speaker ??= new AudioContext({ sampleRate: MIX_RATE })
    return this.#speaker.resume().catch(() => {})
  }

  /** A running speaker costs battery even in silence. */
  #restSpeaker() {
    if (!this.#run) this.#speaker?.suspend().catch(() => {})
  }

  #tell() {
    if (this.#closing.signal.aborted) return
    const run = this.#run
    const starved =
      run !== undefined && run.playback.starved && performance.now() - run.startedAt > PATIENCE_MS
    this.onEvent({
      ...this.#state,
      playing: run !== undefined,
      waiting: starved || this.#slowLoads > 0,
      currentMs: run ? Math.floor(this.#positionMs) : this.#restingMs,
    })
  }
}
