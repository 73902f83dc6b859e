/** Samples of equal length, one list a channel. */
export type Sound = Float32Array<ArrayBuffer>[]
export type SoundStream = AsyncGenerator<Sound, void>

export const silence = (channels: number, frames: number): Sound =>
  Array.from({ length: channels }, () => new Float32Array(frames))

/** A stream of sound that can be read by position, as long as reading moves forward. It is silent outside the stream. */
export class Tape {
  #held: Sound
  #start = 0
  /** How far the stream has been read. */
  #end = 0

  constructor(
    private readonly stream: SoundStream,
    readonly channels: number,
  ) {
    this.#held = silence(channels, 0)
  }

  /** Views of some frames; everything before them may be forgotten. */
  async read(from: number, frames: number): Promise<Sound> {
    if (from < this.#start || from + frames > this.#end) await this.#wind(from, from + frames)
    return this.#held.map((samples) => samples.subarray(from - this.#start, from - this.#start + frames))
  }

  async close() {
    await this.stream.return()
  }

  async #wind(from: number, to: number) {
    const pieces = [{ start: this.#start, sound: this.#held }]
    while (this.#end < to) {
      const sound = (await this.stream.next()).value ?? silence(this.channels, to - this.#end)
      pieces.push({ start: this.#end, sound })
      this.#end += sound[0]!.length
    }
    this.#start = from
    this.#held = silence(this.channels, this.#end - from)
    for (const { start, sound } of pieces) {
      for (const [channel, samples] of this.#held.entries())
        samples.set(sound[channel]!.subarray(Math.max(0, from - start)), Math.max(0, start - from))
    }
  }
}
