import { MIX_RATE, toFrames, toMs } from '../sound/mixRate'
import type { Sound } from '../sound/Tape'
import type { EngineWorker } from '../startWorker'

const BLOCK_FRAMES = MIX_RATE / 2
/** Sound is handed to the speaker this far ahead. */
const AHEAD_FRAMES = 1.5 * MIX_RATE
/** The time that the speaker is given to start a block. */
const LEAD_FRAMES = 0.04 * MIX_RATE
/** Firefox may wait for its own audio thread for ever when it is asked for the latency. */
const TELLS_LATENCY = !navigator.userAgent.includes('Firefox')

/** One run of the sound from a time on, without a seek or a pause. It is the preview's clock. */
export class Playback {
  readonly #outlet: GainNode
  /** The output's frame up to which sound is handed over. */
  #fed: number
  /** The speaker's frame less the output's; it moves on when sound came too late. */
  #offset = -Infinity
  #positionMs: number
  #cued = false
  #feeding = false
  #stopped = false

  constructor(
    private readonly speaker: AudioContext,
    private readonly worker: EngineWorker,
    private readonly fromMs: number,
  ) {
    this.#outlet = new GainNode(speaker)
    this.#outlet.connect(speaker.destination)
    this.#fed = toFrames(fromMs)
    this.#positionMs = fromMs
  }

  /** The time that is being heard. It never goes back, nor past the sound that is there. */
  get positionMs() {
    if (this.#offset === -Infinity) return this.fromMs
    const latency = (TELLS_LATENCY && this.speaker.outputLatency) || 0
    const heard = this.#now - latency * MIX_RATE - this.#offset
    return (this.#positionMs = Math.max(this.#positionMs, toMs(Math.min(heard, this.#fed))))
  }

  get starved() {
    return this.speaker.state !== 'running' || this.#ahead <= 0
  }

  /** Keeps the speaker supplied; to be called often. */
  async feed() {
    if (this.#feeding) return
    this.#feeding = true
    try {
      if (!this.#cued) await this.worker.call('cueSound', this.fromMs)
      this.#cued = true
      while (!this.#stopped && this.#ahead < AHEAD_FRAMES) {
        const block = await this.worker.call('nextSound', BLOCK_FRAMES)
        if (!this.#stopped) this.#schedule(block)
      }
    } finally {
      this.#feeding = false
    }
  }

  stop() {
    this.#stopped = true
    this.#outlet.disconnect()
  }

  get #now() {
    return Math.round(this.speaker.currentTime * MIX_RATE)
  }

  get #ahead() {
    return this.#fed + this.#offset - this.#now
  }

  #schedule(block: Sound) {
    const buffer = new AudioBuffer({ numberOfChannels: 2, length: BLOCK_FRAMES, sampleRate: MIX_RATE })
    for (const [channel, samples] of block.entries()) buffer.copyToChannel(samples, channel)
    if (this.#ahead < LEAD_FRAMES) this.#offset = this.#now + LEAD_FRAMES - this.#fed
    const source = new AudioBufferSourceNode(this.speaker, { buffer })
    source.connect(this.#outlet)
    source.start((this.#fed + this.#offset) / MIX_RATE)
    this.#fed += BLOCK_FRAMES
  }
}
