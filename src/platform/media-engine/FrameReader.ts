import { EncodedPacketSink, VideoSampleSink, type InputVideoTrack, type VideoSample } from 'mediabunny'
import { Turns } from './Turns'

/** Some files round their times to whole milliseconds. */
const ROUNDING_S = 0.0006
/** From this distance on it may be quicker to begin anew at a key frame than to decode all the way. */
const LEAP_S = 0.5

/** Reads the frames of a video by time; quick while time moves forward. */
export class FrameReader {
  #frames?: AsyncGenerator<VideoSample, void>
  #current?: VideoSample
  #next?: VideoSample
  #askedS = 0
  readonly #turns = new Turns()

  constructor(private readonly track: Promise<InputVideoTrack>) {}

  /** The last frame at or before a time, else the first. It stays the reader's, and lives until the next call. */
  frameAt(ms: number) {
    const seconds = ms / 1000 + ROUNDING_S
    return this.#turns.take(() =>
      this.#moveTo(seconds).catch(async () => {
        // A browser takes back a decoder that rests for long; a broken file fails with a new one as well.
        await this.#rewind()
        return this.#moveTo(seconds)
      }),
    )
  }

  close() {
    void this.#turns.take(() => this.#rewind())
  }

  async #moveTo(seconds: number) {
    const track = await this.track
    if (await this.#isOutOfReach(track, seconds)) {
      await this.#rewind()
      this.#frames = new VideoSampleSink(track).samples(seconds)
      this.#current = await this.#decode()
      this.#next = await this.#decode()
    }
    this.#askedS = seconds
    while (this.#next && this.#next.timestamp <= seconds) {
      this.#current?.close()
      this.#current = this.#next
      this.#next = await this.#decode()
    }
    if (!this.#current) throw new Error('The video has no frame')
    return this.#current
  }

  async #isOutOfReach(track: InputVideoTrack, seconds: number) {
    if (!this.#current || seconds < Math.min(this.#current.timestamp, this.#askedS)) return true
    if (!this.#next || seconds < this.#next.timestamp + LEAP_S) return false
    const key = await new EncodedPacketSink(track).getKeyPacket(seconds, { metadataOnly: true })
    return key !== null && key.timestamp > this.#next.timestamp
  }

  async #decode() {
    return (await this.#frames?.next())?.value ?? undefined
  }

  async #rewind() {
    this.#current?.close()
    this.#next?.close()
    this.#current = this.#next = undefined
    await this.#frames?.return()
  }
}
