import {
  AudioBufferSource,
  BufferTarget,
  CanvasSource,
  EncodedAudioPacketSource,
  EncodedPacket,
  MkvOutputFormat,
  Mp4OutputFormat,
  NullTarget,
  Output,
  WavOutputFormat,
  WebMOutputFormat,
  type Rotation,
} from 'mediabunny'
import { holdMedia } from '@/platform/mediaFiles'

interface ClockClip {
  /** As it is seen, after any rotation. */
  width?: number
  height?: number
  /** It is stored turned, as a phone's recordings are. */
  rotation?: Rotation
  webm?: boolean
}

export const CLOCK = { seconds: 4, fps: 25, hertz: 1500, bits: 8, barHeight: 0.1 }

const greyOfSecond = (second: number) => 60 + 40 * second

/** A clip that tells its time: its grey is the second, a bar code along its top the frame. It sounds at 1500 Hz. */
export async function clockClip({ width = 640, height = 360, rotation = 0, webm = false }: ClockClip = {}) {
  const canvas = rotation % 180 ? new OffscreenCanvas(height, width) : new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')!
  context.translate(canvas.width / 2, canvas.height / 2)
  context.rotate((-rotation * Math.PI) / 180)
  context.scale(width, height)
  context.translate(-0.5, -0.5)

  const target = new BufferTarget()
  const output = new Output({ format: webm ? new WebMOutputFormat() : new Mp4OutputFormat(), target })
  const pictures = new CanvasSource(canvas, {
    codec: webm ? 'vp8' : 'avc',
    bitrate: 1e6,
    keyFrameInterval: 1,
  })
  const sound = new AudioBufferSource({ codec: 'opus', bitrate: 64_000 })
  output.addVideoTrack(pictures, { rotation, frameRate: CLOCK.fps })
  output.addAudioTrack(sound)
  await output.start()
  await sound.add(sine(CLOCK.hertz, CLOCK.seconds, 48_000))
  for (let frame = 0; frame < CLOCK.seconds * CLOCK.fps; frame++) {
    const grey = greyOfSecond(Math.floor(frame / CLOCK.fps))
    context.fillStyle = `rgb(${grey} ${grey} ${grey})`
    context.fillRect(0, 0, 1, 1)
    for (let bit = 0; bit < CLOCK.bits; bit++) {
      context.fillStyle = (frame >> bit) % 2 ? '#fff' : '#000'
      context.fillRect(bit / CLOCK.bits, 0, 1 / CLOCK.bits, CLOCK.barHeight)
    }
    await pictures.add(frame / CLOCK.fps, 1 / CLOCK.fps)
  }
  await output.finalize()
  return holdMedia(new Blob([target.buffer!]), 'mp4')
}

/** A WAV file of one tone, at a rate that the mix doesn't have. Of many channels only the centre sounds, as in speech. */
export async function tone(hertz: number, seconds: number, channels = 1) {
  const target = new BufferTarget()
  const output = new Output({ format: new WavOutputFormat(), target })
  const sound = new AudioBufferSource({ codec: 'pcm-s16' })
  output.addAudioTrack(sound)
  await output.start()
  await sound.add(sine(hertz, seconds, 16_000, channels))
  await output.finalize()
  return holdMedia(new Blob([target.buffer!]), 'wav')
}

/** A tone whose packets between two times are missing, as a busy phone records it. */
export async function tornTone(hertz: number, seconds: number, fromS: number, toS: number) {
  const packets: EncodedPacket[] = []
  let meta: EncodedAudioChunkMetadata | undefined
  const whole = new Output({ format: new Mp4OutputFormat(), target: new NullTarget() })
  const sound = new AudioBufferSource({
    codec: 'opus',
    bitrate: 64_000,
    onEncodedPacket(packet, first) {
      if (packet.timestamp < fromS || packet.timestamp >= toS) packets.push(packet)
      meta ??= first
    },
  })
  whole.addAudioTrack(sound)
  await whole.start()
  await sound.add(sine(hertz, seconds, 48_000))
  await whole.finalize()

  const target = new BufferTarget()
  const output = new Output({ format: new Mp4OutputFormat(), target })
  const kept = new EncodedAudioPacketSource('opus')
  output.addAudioTrack(kept)
  await output.start()
  for (const packet of packets) await kept.add(packet, meta)
  await output.finalize()
  return holdMedia(new Blob([target.buffer!]), 'mp4')
}

/** Sound of a kind that the browser doesn't decode. */
export async function foreignSound() {
  const target = new BufferTarget()
  const output = new Output({ format: new MkvOutputFormat(), target })
  const sound = new EncodedAudioPacketSource('ac3')
  output.addAudioTrack(sound)
  await output.start()
  const decoderConfig = { codec: 'ac-3', numberOfChannels: 2, sampleRate: 48_000 }
  await sound.add(new EncodedPacket(new Uint8Array(9), 'key', 0, 1), { decoderConfig })
  await output.finalize()
  return holdMedia(new Blob([target.buffer!]), 'mkv')
}

/** At a quarter of full scale. */
function sine(hertz: number, seconds: number, sampleRate: number, channels = 1) {
  const buffer = new AudioBuffer({ length: seconds * sampleRate, sampleRate, numberOfChannels: channels })
  const wave = (_: number, at: number) => 0.25 * Math.sin((2 * Math.PI * hertz * at) / sampleRate)
  buffer.copyToChannel(buffer.getChannelData(0).map(wave), channels > 2 ? 2 : 0)
  return buffer
}
