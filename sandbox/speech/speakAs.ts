import { speakStretches } from '../media/speech.ts'
import type { Voice } from '../voices/records.ts'

const NORMAL = 50
/** What an emotion does to pitch and speed. */
const EMOTIONS: Record<string, [pitch: number, speed: number]> = {
  happy: [1.18, 1.08],
  angry: [0.92, 1.2],
  sad: [0.85, 0.8],
  surprised: [1.35, 1],
  fearful: [1.12, 1.25],
  calm: [0.95, 0.9],
}

export interface SpeechSettings {
  /** From 25 to 100, like the volume; 50 is normal. */
  rate?: number
  volume?: number
  emotion?: string
  /** The whole text, stretch by stretch. */
  emotionSpans?: { text: string; emotion?: string }[]
}

/** A text in a voice: a WAV file and its seconds. */
export function speakAs(voice: Voice | undefined, text: string, settings: SpeechSettings = {}) {
  const { rate = NORMAL, volume = NORMAL, emotion, emotionSpans = [{ text, emotion }] } = settings
  const stretches = emotionSpans.map((span) => {
    const [pitch = 1, speed = 1] = Object.hasOwn(EMOTIONS, span.emotion ?? '') ? EMOTIONS[span.emotion!]! : []
    return { text: span.text, pitch: voice && voice.pitch * pitch, speed: (speed * rate) / NORMAL }
  })
  return speakStretches(stretches, volume / NORMAL)
}
