import type { CompositionAudio } from '../../compositionJob'
import type { MediaShelf } from '../MediaShelf'
import { endOf } from '../timeline'
import { decodeSound } from './decodeSound'
import { MIX_RATE, toFrames, toMs } from './mixRate'
import { resample } from './resample'
import { stretch } from './stretch'
import { silence, Tape, type Sound } from './Tape'

/** A cut through a wave clicks; a fade this short is not heard. */
const SHORTEST_FADE_MS = 2
/** The share of the way back to full gain that the limiter goes with each frame. */
const RELEASE = 1 / (0.08 * MIX_RATE)

/** An item of the mix. Positions are frames of the output. */
interface Part {
  item: CompositionAudio
  start: number
  end: number
  /** The item's sound from `origin` on, once it has begun. */
  playing?: { origin: number; tape: Tape | undefined }
}

/** Mixes the items of a job to stereo, block by block from any time on. Only what is sounding is open. */
export class Mixer {
  #parts: Part[]
  #position: number
  #gain = 1

  constructor(
    items: CompositionAudio[],
    private readonly media: Pick<MediaShelf, 'audio'>,
    fromMs = 0,
  ) {
    this.#position = toFrames(fromMs)
    this.#parts = items
      .map((item) => ({ item, start: toFrames(item.startMs), end: toFrames(endOf(item)) }))
      .filter(({ item, start, end }) => item.volume > 0 && end > Math.max(start, this.#position))
  }

  async next(frames: number): Promise<Sound> {
    const from = this.#position
    const to = (this.#position += frames)
    const mix = silence(2, frames)
    for (const part of this.#parts) if (part.start < to) await this.#add(part, mix, from, to)
    this.#parts = this.#parts.filter(({ end }) => end > to)
    this.#limit(mix)
    return mix
  }

  async close() {
    for (const { playing } of this.#parts.splice(0)) await playing?.tape?.close()
  }

  async #add(part: Part, mix: Sound, blockStart: number, blockEnd: number) {
    const from = Math.max(blockStart, part.start)
    const to = Math.min(blockEnd, part.end)
    part.playing ??= { origin: from, tape: await this.#open(part.item, toMs(from - part.start)) }
    const { origin, tape } = part.playing
    if (!tape) return
    const sound = await tape.read(from - origin, to - from)
    for (const [channel, target] of mix.entries())
      addFaded(part, from, sound[channel] ?? sound[0]!, target.subarray(from - blockStart))
    if (to === part.end) await tape.close()
  }

  async #open({ path, sourceStartMs, sourceEndMs, speed }: CompositionAudio, skippedMs: number) {
    const track = await this.media.audio(path)
    const fromMs = sourceStartMs + skippedMs * speed
    const decoded = track && (await decodeSound(track, fromMs / 1000, sourceEndMs / 1000))
    if (!decoded) return undefined
    const { tape, rate } = decoded
    const paced = speed === 1 ? tape : new Tape(stretch(tape, rate, speed), tape.channels)
    return rate === MIX_RATE ? paced : new Tape(resample(paced, rate, MIX_RATE), tape.channels)
  }

  /** Leaves everything within full scale as it is. */
  #limit(mix: Sound) {
    const [left, right] = mix as [Float32Array, Float32Array]
    let gain = this.#gain
    for (let at = 0; at < left.length; at++) {
      const peak = Math.max(Math.abs(left[at]!), Math.abs(right[at]!))
      gain += (1 - gain) * RELEASE
      if (peak * gain > 1) gain = 1 / peak
      left[at]! *= gain
      right[at]! *= gain
    }
    this.#gain = gain
  }
}

function addFaded({ item, start, end }: Part, from: number, samples: Float32Array, target: Float32Array) {
  const wantedIn = toFrames(Math.max(item.fadeInMs, SHORTEST_FADE_MS))
  const wantedOut = toFrames(Math.max(item.fadeOutMs, SHORTEST_FADE_MS))
  const share = Math.min(1, (end - start) / (wantedIn + wantedOut))
  const fadeIn = wantedIn * share
  const fadeOut = wantedOut * share
  for (let at = 0; at < samples.length; at++) {
    const fade = Math.min(1, (from + at - start) / fadeIn, (end - from - at) / fadeOut)
    target[at]! += samples[at]! * item.volume * fade
  }
}
