import { AudioSampleSink, type AudioSample, type InputAudioTrack } from 'mediabunny'
import { silence, Tape, type Sound, type SoundStream } from './Tape'

/** A step in a file's times that is no rounding any more, but a hole or an overlap. */
const JUMP_S = 0.01
const SURROUND_GAIN = Math.SQRT1_2
/** The sides on which the third and all further channels are heard, for three to eight channels. The bass is left out. */
const SURROUND = [
  ['LR'],
  ['LR', 'LR'],
  ['LR', 'L', 'R'],
  ['LR', '', 'L', 'R'],
  ['LR', '', 'LR', 'L', 'R'],
  ['LR', '', 'L', 'R', 'L', 'R'],
]

/** A stretch of a track in mono or stereo at its own rate; nothing where the track has no sound there. */
export async function decodeSound(track: InputAudioTrack, fromS: number, toS: number) {
  const samples = new AudioSampleSink(track).samples(fromS, toS)
  // Only the decoder knows the true rate and channels.
  const first = (await samples.next()).value
  if (!first) return undefined
  const rate = first.sampleRate
  const channels = Math.min(2, first.numberOfChannels)

  async function* stream(): SoundStream {
    let position = 0
    try {
      for (let sample = first; sample; sample = (await samples.next()).value) {
        const early = position - Math.round((sample.timestamp - fromS) * rate)
        const shift = position === 0 || Math.abs(early) > JUMP_S * rate ? early : 0
        const sound = channelsOf(sample, channels).map((values) => values.subarray(Math.max(0, shift)))
        sample.close()
        if (shift < 0) yield silence(channels, -shift)
        yield sound
        position += Math.max(0, -shift) + sound[0]!.length
      }
    } finally {
      await samples.return()
    }
  }
  return { tape: new Tape(stream(), channels), rate }
}

function channelsOf(sample: AudioSample, channels: number): Sound {
  const planes = silence(sample.numberOfChannels, sample.numberOfFrames)
  for (const [planeIndex, plane] of planes.entries())
    sample.copyTo(plane, { planeIndex, format: 'f32-planar' })
  const sound = [planes[0]!, planes[1] ?? planes[0]!].slice(0, channels)
  const surround = SURROUND[Math.min(planes.length, 8) - 3] ?? []
  for (const [index, sides] of surround.entries()) {
    const plane = planes[2 + index]!
    for (const [side, target] of sound.entries())
      if (sides.includes('LR'[side]!))
        for (let at = 0; at < plane.length; at++) target[at]! += plane[at]! * SURROUND_GAIN
  }
  return sound
}
