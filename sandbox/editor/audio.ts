import { createHash } from 'node:crypto'
import { BYTES_PER_MS, SAMPLES_PER_MS, WAV_HEADER_BYTES, wavHeader } from '../media/speech.ts'
import type { User } from '../records.ts'
import type { Sandbox } from '../Sandbox.ts'
import { speakAs } from '../speech/speakAs.ts'
import { Voices } from '../voices/Voices.ts'
import type { Take } from './records.ts'

const NORMAL_RATE = 50

/** Hertz of four chords that follow each other. */
const CHORDS = [
  [220, 262, 330],
  [175, 220, 262],
  [196, 262, 330],
  [196, 247, 294],
]
const CHORD_MS = 2000
const NOTE_LOUDNESS = 700

export const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')

/** A new file of the user that says the text. What was said before shares its bytes, which keeps long projects cheap. */
export function recordTake(sandbox: Sandbox, user: User, text: string, timbre: string, speed = 1): Take {
  const digest = sha256(JSON.stringify([text, timbre, speed]))
  const { data, size } = sandbox.files.common(
    `${digest}.wav`,
    () => speakAs(sandbox.part(Voices).find(user, timbre), text, { rate: NORMAL_RATE * speed }).bytes,
  )
  const file = sandbox.files.share(user, 'dubbing.wav', 'wav', data!)
  const durationMs = Math.max(1, Math.floor((size - WAV_HEADER_BYTES) / BYTES_PER_MS))
  return { fileId: file.id, sha256: digest, durationMs, text, timbre }
}

/** Soft chords, in place of what a real service would separate from the speech. Gives the file's id. */
export function softBackground({ bytes, files }: Sandbox, user: User, durationMs: number) {
  const size = durationMs * BYTES_PER_MS
  const make = async () => Buffer.concat([wavHeader(size), Buffer.alloc(size, chordLoop())])
  return files.share(user, 'background.wav', 'wav', bytes.later(make, WAV_HEADER_BYTES + size)).id
}

function chordLoop() {
  const length = CHORD_MS * SAMPLES_PER_MS
  const samples = Buffer.alloc(2 * length * CHORDS.length)
  for (const [index, chord] of CHORDS.entries()) {
    for (let at = 0; at < length; at++) {
      const turns = (2 * Math.PI * at) / (1000 * SAMPLES_PER_MS)
      const sound = chord.reduce((sum, hertz) => sum + Math.sin(hertz * turns), 0)
      const swell = Math.sin((Math.PI * at) / length)
      samples.writeInt16LE(Math.round(sound * swell * NOTE_LOUDNESS), 2 * (index * length + at))
    }
  }
  return samples
}
