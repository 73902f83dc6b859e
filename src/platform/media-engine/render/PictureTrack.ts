import { EncodedPacket, EncodedVideoPacketSource, type Output } from 'mediabunny'
import type { CompositionJob } from '../../compositionJob'
import { frameCount } from '../timeline'
import type { Compositor } from './Compositor'

const KEY_FRAME_S = 2
/** Frames that may wait for the encoder. */
const QUEUE = 4

/** The pictures of a file that is being written, as H.264 at a constant rate. */
export class PictureTrack {
  readonly #source = new EncodedVideoPacketSource('avc')
  readonly #encoder: VideoEncoder
  readonly #fps: number
  readonly #frames: number
  #sent = 0
  #encoded = 0
  #stored = Promise.resolve()
  #failure?: unknown
  #wake = () => {}

  constructor(
    output: Output,
    job: CompositionJob,
    config: VideoEncoderConfig,
    private readonly compositor: Compositor,
    private readonly onProgress: (fraction: number) => void,
  ) {
    this.#fps = job.fps
    this.#frames = frameCount(job)
    output.addVideoTrack(this.#source, { frameRate: job.fps, maximumPacketCount: this.#frames })
    this.#encoder = new VideoEncoder({
      output: (chunk, meta) => this.#store(EncodedPacket.fromEncodedChunk(chunk), mended(meta)),
      error: (error) => this.#fail(error),
    })
    this.#encoder.addEventListener('dequeue', () => this.#wake())
    this.#encoder.configure(config)
  }

  get complete() {
    return this.#sent === this.#frames
  }

  async writeSecond() {
    const fps = this.#fps
    for (const end = Math.min(this.#frames, this.#sent + Math.ceil(fps)); this.#sent < end; this.#sent++) {
      const frame = await this.compositor.frameAt((this.#sent * 1000) / fps, 1000 / fps)
      while (this.#encoder.encodeQueueSize >= QUEUE && !this.#failure)
        await new Promise<void>((resolve) => (this.#wake = resolve))
      if (this.#failure) throw this.#failure
      this.#encoder.encode(frame, { keyFrame: this.#sent % Math.round(KEY_FRAME_S * fps) === 0 })
      frame.close()
    }
  }

  async finish() {
    this.compositor.close()
    await this.#encoder.flush().catch((error: unknown) => this.#fail(error))
    await this.#stored
    if (this.#failure) throw this.#failure
    this.#encoder.close()
  }

  #store(packet: EncodedPacket, meta?: EncodedVideoChunkMetadata) {
    this.#stored = this.#stored
      .then(() => this.#source.add(packet, meta))
      .catch((error: unknown) => this.#fail(error))
    this.onProgress(this.#encoded++ / this.#frames)
  }

  #fail(error: unknown) {
    this.#failure ??= error
    this.#wake()
  }
}

/** Firefox writes the first byte of both parameter sets twice, which players and converters complain about. */
function mended(meta?: EncodedVideoChunkMetadata) {
  const { decoderConfig } = meta ?? {}
  const bytes = [...new Uint8Array((decoderConfig?.description ?? []) as ArrayBuffer)]
  if (!decoderConfig || !bytes[8] || bytes[8] !== bytes[9]) return meta
  // Each set follows its length; the second has a count before that.
  for (const start of [8 + bytes[7]! + 3, 8]) {
    bytes.splice(start, 1)
    bytes[start - 1]!--
  }
  return { decoderConfig: { ...decoderConfig, description: Uint8Array.from(bytes) } }
}
