import { appLocale, lookupText } from '@/i18n/texts'
import { keepAwake } from './keepAwake'
import { keepMedia } from './mediaFiles'
import { PHONE_DENIED, platformError } from './request'
import type { PickedMedia, RecordingHandle } from './types'
import { encodeWav } from './wav'

/** A file that keeps its name, so that a page from before a release still finds it. */
const WORKLET = '/static/recorderWorklet.js'
const SAMPLE_RATE = 16_000
const LONGEST_SECONDS = 60

const KEEP = Symbol('keep the recording')

/** Records the microphone as a mono WAV file; a recording ends by itself after a minute. */
export function recordAudio(onStart: () => void): RecordingHandle {
  if (!navigator.mediaDevices || !globalThis.AudioWorkletNode) throw new Error('RECORDING_UNAVAILABLE')
  const end = new AbortController()
  const { signal } = end
  const ended = new Promise<void>((resolve, reject) => {
    signal.addEventListener('abort', () =>
      signal.reason === KEEP ? resolve() : reject(signal.reason as Error),
    )
  })
  // The user may give up while the browser still asks for the microphone.
  const abandoned = ended.then(() => new Promise<never>(() => {}))
  // An iPhone grants it only right after the tap, and the question for the microphone takes longer.
  const letSleep = keepAwake()
  return {
    done: Promise.race([record(end, ended, onStart), abandoned]).finally(letSleep),
    stop: () => end.abort(KEEP),
    cancel: () => end.abort(new Error('RECORDING_CANCELLED')),
  }
}

async function record(end: AbortController, ended: Promise<void>, onStart: () => void): Promise<PickedMedia> {
  const microphone = await openMicrophone()
  let context: AudioContext | undefined
  const blocks: Float32Array[] = []
  let length = 0
  let sampleRate = 0
  try {
    context = openContext()
    sampleRate = context.sampleRate
    await context.audioWorklet.addModule(WORKLET).catch(lineLost)
    const reader = new AudioWorkletNode(context, 'sample-reader')
    reader.port.addEventListener('message', ({ data }: MessageEvent<Float32Array>) => {
      blocks.push(data)
      length += data.length
      if (length >= LONGEST_SECONDS * sampleRate) end.abort(KEEP)
    })
    reader.port.start()
    for (const track of microphone.getTracks()) {
      track.addEventListener('ended', () => end.abort(new Error('RECORDING_INTERRUPTED')))
    }
    context.createMediaStreamSource(microphone).connect(reader).connect(context.destination)
    // A context that the browser keeps from running never answers, and must not keep the microphone.
    await Promise.race([context.resume(), ended])
    if (!end.signal.aborted) onStart()
    await ended
  } finally {
    for (const track of microphone.getTracks()) track.stop()
    await context?.close()
  }
  if (!length) throw new Error('RECORDING_CANCELLED')
  const samples = await resampled(joined(blocks, length), sampleRate)
  const file = encodeWav(samples, SAMPLE_RATE)
  return {
    path: await keepMedia(file, 'wav'),
    name: 'recording.wav',
    format: 'wav',
    size: file.size,
    duration: samples.length / SAMPLE_RATE,
  }
}

async function openMicrophone() {
  try {
    return await navigator.mediaDevices.getUserMedia({ audio: { channelCount: 1, echoCancellation: false } })
  } catch (error) {
    const denied = error instanceof DOMException && error.name === 'NotAllowedError'
    if (denied) throw platformError(PHONE_DENIED, '', true)
    return unavailable(error)
  }
}

function openContext() {
  try {
    // At the device's own rate: an older Firefox, such as 150, takes a microphone at no other.
    return new AudioContext()
  } catch (error) {
    return unavailable(error)
  }
}

/** The recorder itself is fetched with the first recording. */
function lineLost(cause: unknown): never {
  throw new Error(lookupText('authConnectionFailed', appLocale.value), { cause })
}

function unavailable(cause: unknown): never {
  throw new Error('RECORDING_UNAVAILABLE', { cause })
}

/** What is decoded comes out at the rate of the context. */
async function resampled(samples: Float32Array, sampleRate: number) {
  const file = await encodeWav(samples, sampleRate).arrayBuffer()
  const sound = await new OfflineAudioContext(1, 1, SAMPLE_RATE).decodeAudioData(file)
  return sound.getChannelData(0).subarray(0, LONGEST_SECONDS * SAMPLE_RATE)
}

function joined(blocks: Float32Array[], length: number) {
  const samples = new Float32Array(length)
  let offset = 0
  for (const block of blocks) {
    samples.set(block, offset)
    offset += block.length
  }
  return samples
}
