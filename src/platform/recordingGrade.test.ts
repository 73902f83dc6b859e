import { expect, test } from 'vitest'
import { analyzeWavRecording } from './recordingGrade'
import { encodeWav } from './wav'

const RATE = 16_000

/** A steady tone at -20 dBFS. */
async function tone(seconds: number) {
  const samples = Float32Array.from(
    { length: seconds * RATE },
    (_, index) => 0.1 * Math.SQRT2 * Math.sin((index * 2 * Math.PI * 440) / RATE),
  )
  return await encodeWav(samples, RATE).arrayBuffer()
}

test.each([
  [5, 'block', ['tooShort']],
  [20, 'warn', ['shortish']],
  [30, 'ok', []],
])('a tone of %i s grades "%s"', async (seconds, level, issues) => {
  const grade = analyzeWavRecording(await tone(seconds))!
  expect(grade).toMatchObject({ durationSec: seconds, speechRatio: 1, level, issues })
  expect(grade.rmsDbfs).toBeCloseTo(-20, 1)
})

test('silence is quiet and silent, and a cut or foreign file has no grade', async () => {
  const silence = await encodeWav(new Float32Array(30 * RATE), RATE).arrayBuffer()
  expect(analyzeWavRecording(silence)).toMatchObject({ level: 'warn', issues: ['tooQuiet', 'mostlySilent'] })
  expect(analyzeWavRecording((await tone(1)).slice(0, 1000))).toBeUndefined()
  expect(analyzeWavRecording(new ArrayBuffer(100))).toBeUndefined()
})

test.each([
  [8, 1, [192]],
  [16, 1, [0, 64]],
  [24, 1, [0, 0, 64]],
  [32, 1, [0, 0, 0, 64]],
  [32, 3, [0, 0, 0, 63]],
])('%i-bit samples of encoding %i are read from the first channel', (bits, encoding, half) => {
  const frames = 100
  const frame = (bits / 8) * 2
  const view = new DataView(new ArrayBuffer(44 + frames * frame))
  new Uint8Array(view.buffer).set(new TextEncoder().encode('RIFF    WAVEfmt '))
  view.setUint32(16, 16, true)
  view.setUint16(20, encoding, true)
  view.setUint16(22, 2, true)
  view.setUint32(24, 100, true)
  view.setUint16(34, bits, true)
  new Uint8Array(view.buffer).set(new TextEncoder().encode('data'), 36)
  view.setUint32(40, frames * frame, true)
  for (let index = 0; index < frames; index++) new Uint8Array(view.buffer).set(half, 44 + index * frame)
  const grade = analyzeWavRecording(view.buffer)!
  expect(grade.durationSec).toBe(1)
  expect(grade.rmsDbfs).toBeCloseTo(20 * Math.log10(0.5), 3)
})
