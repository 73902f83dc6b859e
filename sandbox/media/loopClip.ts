/*
 * Builds an MP4 in memory from the clip's own encoded video packets, repeated with shifted
 * timestamps and cut at a point where no frame is missing. Sound takes one of two paths by its
 * codec: PCM is decoded and encoded as AAC, anything else is copied packet by packet. Either path
 * adds its track at once and hands back a function that writes the sound later, because tracks
 * must be added before the output starts and packets can only follow after.
 */
import { registerAacEncoder } from '@mediabunny/aac-encoder'
import {
  AudioSampleSink,
  AudioSampleSource,
  BufferSource,
  BufferTarget,
  EncodedAudioPacketSource,
  EncodedPacketSink,
  EncodedVideoPacketSource,
  Input,
  Mp4OutputFormat,
  Output,
  type EncodedPacket,
  type InputAudioTrack,
  type InputTrack,
} from 'mediabunny'
import { MEDIA_FORMATS } from '../../src/platform/media-engine/openInput.ts'

const SOUND_BITRATE = 48_000
const SOUND_RATE = 24_000
/** Times that differ by less are the same. */
const HAIR = 1e-4

const open = (bytes: Buffer) => new Input({ source: new BufferSource(bytes), formats: MEDIA_FORMATS })

/** An MP4 of any length: the clip over and over, with the given sound or its own. No picture is encoded anew. */
export async function loopClip(clip: Buffer, seconds: number, sound?: Buffer) {
  const input = open(clip)
  const video = (await input.getPrimaryVideoTrack())!
  // A sound that can't be read, or whose codec is unknown, counts as not given, so the clip's own
  // track takes its place.
  const given = sound && (await readableSound(sound))
  const audio = given || (await input.getPrimaryAudioTrack())!

  const target = new BufferTarget()
  const output = new Output({ format: new Mp4OutputFormat({ fastStart: 'in-memory' }), target })
  const pictures = new EncodedVideoPacketSource((await video.getCodec())!)
  output.addVideoTrack(pictures)
  const isRaw = (await audio.getCodec())?.startsWith('pcm')
  // The smaller length keeps a given sound from starting over: 3 s of speech in a 10 s video is
  // copied once, while the clip's own sound goes round for all 10.
  const addSound = isRaw
    ? encodedSound(output, audio, seconds)
    : await copiedSound(output, audio, given ? Math.min(seconds, await audio.computeDuration()) : seconds)
  await output.start()

  const meta = { decoderConfig: (await video.getDecoderConfig())! }
  for (const packet of playable(await looped(video, seconds + 1), seconds)) await pictures.add(packet, meta)
  await addSound()
  await output.finalize()
  // The target has its buffer only once the output is finalized.
  return Buffer.from(target.buffer!)
}

async function readableSound(bytes: Buffer) {
  const input = open(bytes)
  const track = (await input.canRead()) ? await input.getPrimaryAudioTrack() : null
  return track && (await track.getCodec()) ? track : null
}

async function looped(track: InputTrack, seconds: number) {
  const packets: EncodedPacket[] = []
  for await (const packet of new EncodedPacketSink(track).packets()) {
    // Shifted into a later round, a packet from before zero would overlap the end of the round
    // before it.
    if (packet.timestamp >= 0) packets.push(packet)
  }
  // The latest end counts, not the last packet's, since packets come in decoding order. HAIR keeps
  // the division below from dividing by zero when there are no packets.
  const round = packets.reduce((end, { timestamp, duration }) => Math.max(end, timestamp + duration), HAIR)
  // With a round of 5 s and 15.5 s wanted, four turns are made, shifted by 0, 5, 10 and 15 s.
  return Array.from({ length: Math.ceil(seconds / round) }, (_, turn) =>
    packets.map((packet) => packet.clone({ timestamp: packet.timestamp + turn * round })),
  ).flat()
}

/** Frames are stored out of order: the video can end only where none before its last one is missing. */
function playable(packets: EncodedPacket[], seconds: number) {
  let count = 1
  let end = 0
  let shown = 0
  for (const [index, { timestamp, duration }] of packets.entries()) {
    end = Math.max(end, timestamp + duration)
    shown += duration
    if (end > seconds + HAIR) break
    // While a frame is missing, the durations add up to less than the latest end. Frames of 0.04 s
    // stored as 0, 0.12, 0.04, 0.08 reach 0.16 at the second one, but only the fourth brings the
    // sum there, so the cut may fall after the first or the fourth.
    if (end - shown < HAIR) count = index + 1
  }
  return packets.slice(0, count)
}

async function copiedSound(output: Output, track: InputAudioTrack, seconds: number) {
  const source = new EncodedAudioPacketSource((await track.getCodec())!)
  output.addAudioTrack(source)
  return async () => {
    const meta = { decoderConfig: (await track.getDecoderConfig())! }
    for (const packet of await looped(track, seconds)) {
      // A packet stays if its middle lies before the end, so the cut misses the wanted length by
      // half a packet at most.
      if (packet.timestamp + packet.duration / 2 < seconds) await source.add(packet, meta)
    }
  }
}

/** Players refuse raw samples in an MP4. */
function encodedSound(output: Output, track: InputAudioTrack, seconds: number) {
  registerAacEncoder()
  const transform = { sampleRate: SOUND_RATE, numberOfChannels: 1 }
  const source = new AudioSampleSource({ codec: 'aac', bitrate: SOUND_BITRATE, transform })
  output.addAudioTrack(source)
  return async () => {
    for await (const sample of new AudioSampleSink(track).samples(0, seconds)) {
      await source.add(sample)
      // Decoded samples hold their memory until they are closed.
      sample.close()
    }
  }
}
