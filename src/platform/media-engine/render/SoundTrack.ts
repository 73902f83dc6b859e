import { AudioSample, AudioSampleSource, canEncodeAudio, type Output } from 'mediabunny'
import { CODE_LOST } from '../failureCode'
import type { Mixer } from '../sound/Mixer'
import { MIX_RATE, toFrames } from '../sound/mixRate'

const BITRATE = 192_000
const PACKET_FRAMES = 1024
/** An encoder adds a few packets of its own. */
const SPARE_PACKETS = 16
/** While a block is mixed, the pictures' encoder is not fed: it must be over before that runs dry. */
const BLOCK_FRAMES = 2 * PACKET_FRAMES

/** The mixed sound of a file that is being written, as AAC. */
export class SoundTrack {
  readonly #source = new AudioSampleSource({ codec: 'aac', bitrate: BITRATE })
  readonly #frames: number
  #written = 0

  /** Fetches an encoder where the browser has none; needed before any sound is written. */
  static async loadEncoder() {
    if (await canEncodeAudio('aac', { numberOfChannels: 2, sampleRate: MIX_RATE, bitrate: BITRATE })) return
    const encoder = await import('@mediabunny/aac-encoder').catch(() => {
      throw new Error(CODE_LOST)
    })
    encoder.registerAacEncoder()
  }

  constructor(
    output: Output,
    private readonly mixer: Mixer,
    durationMs: number,
  ) {
    this.#frames = Math.max(1, toFrames(durationMs))
    const maximumPacketCount = Math.ceil(this.#frames / PACKET_FRAMES) + SPARE_PACKETS
    output.addAudioTrack(this.#source, { maximumPacketCount })
  }

  /** The share that is written. */
  get progress() {
    return this.#written / this.#frames
  }

  async writeSecond() {
    const end = Math.min(this.#frames, this.#written + MIX_RATE)
    while (this.#written < end) await this.#write(Math.min(BLOCK_FRAMES, end - this.#written))
  }

  async #write(frames: number) {
    const data = new Float32Array(2 * frames)
    for (const [channel, samples] of (await this.mixer.next(frames)).entries())
      data.set(samples, channel * frames)
    const timestamp = this.#written / MIX_RATE
    const sample = new AudioSample({
      data,
      format: 'f32-planar',
      numberOfChannels: 2,
      sampleRate: MIX_RATE,
      timestamp,
    })
    await this.#source.add(sample)
    sample.close()
    this.#written += frames
  }
}
