import { readMedia } from './mediaFiles'
import type { PickedMedia, RecordingGrade, RecordingIssue } from './types'
import { readWav, type WavSamples } from './wav'

const WINDOW_SEC = 0.02
const SPEECH_DBFS = -50

/** Grades a voice sample before it is used; only a WAV can be graded. */
export async function inspectAudio(media: PickedMedia) {
  if (media.format !== 'wav') return undefined
  try {
    return analyzeWavRecording(await (await readMedia(media.path)).arrayBuffer())
  } catch {
    return undefined
  }
}

export function analyzeWavRecording(bytes: ArrayBuffer): RecordingGrade | undefined {
  const samples = readWav(bytes)
  if (!samples) return undefined
  const levels = measure(samples)
  const issues = issuesOf(levels)
  const level = issues.includes('tooShort') ? 'block' : issues.length ? 'warn' : 'ok'
  return { ...levels, level, issues }
}

type Levels = Pick<RecordingGrade, 'durationSec' | 'rmsDbfs' | 'speechRatio'>

function measure({ sampleRate, length, at }: WavSamples): Levels {
  if (!length) return { durationSec: 0, rmsDbfs: -Infinity, speechRatio: 0 }
  const window = Math.max(1, Math.floor(WINDOW_SEC * sampleRate))
  let total = 0
  let voiced = 0
  for (let start = 0; start < length; start += window) {
    const end = Math.min(start + window, length)
    let sum = 0
    for (let index = start; index < end; index++) sum += at(index) ** 2
    total += sum
    if (decibels(sum, end - start) > SPEECH_DBFS) voiced++
  }
  return {
    durationSec: length / sampleRate,
    rmsDbfs: decibels(total, length),
    speechRatio: voiced / Math.ceil(length / window),
  }
}

const decibels = (squares: number, count: number) => 20 * Math.log10(Math.sqrt(squares / count))

function issuesOf({ durationSec, rmsDbfs, speechRatio }: Levels) {
  const issues: RecordingIssue[] = []
  if (durationSec > 0 && durationSec < 10) issues.push('tooShort')
  else if (durationSec < 30) issues.push('shortish')
  if (rmsDbfs < -42) issues.push('tooQuiet')
  if (speechRatio < 0.35) issues.push('mostlySilent')
  return issues
}
