import { AudioSample, AudioSampleSource, BufferTarget, Output, WavOutputFormat } from 'mediabunny'
import { expect, test } from 'vitest'
import type { CompositionAudio } from '../../compositionJob'
import { MediaShelf } from '../MediaShelf'
import { Mixer } from './Mixer'
import { MIX_RATE } from './mixRate'

const HERTZ = 220

/** One tone at 0.8 of full scale. */
async function toneFile(sampleRate: number, seconds: number) {
  const data = Float32Array.from(
    { length: seconds * sampleRate },
    (_, at) => 0.8 * Math.sin((2 * Math.PI * HERTZ * at) / sampleRate),
  )
  const target = new BufferTarget()
  const output = new Output({ format: new WavOutputFormat(), target })
  const source = new AudioSampleSource({ codec: 'pcm-f32' })
  output.addAudioTrack(source)
  await output.start()
  const sample = new AudioSample({ data, format: 'f32', numberOfChannels: 1, sampleRate, timestamp: 0 })
  await source.add(sample)
  sample.close()
  await output.finalize()
  return new Blob([target.buffer!])
}

/** The second of the mix that follows a time, made in uneven blocks. */
async function mixedSecond(sampleRate: number, fromMs: number, change: Partial<CompositionAudio>) {
  const whole = { path: '', sourceStartMs: 0, sourceEndMs: 10_000, startMs: 0, speed: 1 }
  const item: CompositionAudio = { ...whole, kind: 'voice', volume: 1, fadeInMs: 0, fadeOutMs: 0, ...change }
  const mixer = new Mixer([item], new MediaShelf(() => toneFile(sampleRate, 1.5 * item.speed)), fromMs)
  const samples: number[] = []
  for (const frames of [7001, 999, 40_000]) samples.push(...(await mixer.next(frames))[1]!)
  await mixer.close()
  // The first moment is where the filters settle.
  return samples.slice(200)
}

const peakOf = (samples: number[]) => Math.max(...samples.map(Math.abs))

test.each([
  [16_000, 0.1],
  [22_050, 1],
  [44_100, 1.3],
  [8000, 5],
  [96_000, 0.9],
])('a tone of a %i Hz file at speed %f keeps its pitch and has no click', async (sampleRate, speed) => {
  const samples = await mixedSecond(sampleRate, 333, { speed })
  const waves = samples.filter((value, at) => value >= 0 && samples[at - 1]! < 0).length
  expect(Math.abs(waves - HERTZ)).toBeLessThanOrEqual(3)
  expect(peakOf(samples)).toBeCloseTo(0.8, 1)
  const steepest = peakOf(samples.slice(1).map((value, at) => value - samples[at]!))
  expect(steepest).toBeLessThan((1.2 * 0.8 * 2 * Math.PI * HERTZ) / MIX_RATE)
})

test('what is too loud is held at full scale', async () => {
  expect(peakOf(await mixedSecond(48_000, 0, { volume: 2 }))).toBeCloseTo(1, 5)
})

test('fades that are longer than their item shrink in proportion', async () => {
  const samples = await mixedSecond(48_000, 0, { sourceEndMs: 1000, fadeInMs: 1000, fadeOutMs: 3000 })
  const levelAt = (share: number) => peakOf(samples.slice(share * MIX_RATE - 320, share * MIX_RATE - 80))
  expect(levelAt(0.25)).toBeCloseTo(0.8, 1)
  expect(levelAt(0.625)).toBeCloseTo(0.4, 1)
})
