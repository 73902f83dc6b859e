const RATE = 16_000
export const WAV_HEADER_BYTES = 44
export const SAMPLES_PER_MS = RATE / 1000
export const BYTES_PER_MS = 2 * SAMPLES_PER_MS
const SYLLABLES = 12

/** The first two resonances of five vowels, in hertz. */
const VOWELS = [
  [730, 1090],
  [530, 1840],
  [270, 2290],
  [570, 840],
  [300, 870],
] as const

const FULL_PAUSE = /[.!?。！？；;\n]/
const HALF_PAUSE = /[,，、:：]/

/** A text, and how high (in hertz) and how fast it is said. */
interface Stretch {
  text: string
  pitch?: number
  speed?: number
}

/** Babble that lasts as long as the text takes to say: a WAV file and its seconds. */
export function speak(text: string, manner: Omit<Stretch, 'text'> = {}) {
  return speakStretches([{ text, ...manner }])
}

/** The same for a text whose manner changes on the way; a loudness of 1 is the normal one. */
export function speakStretches(stretches: Stretch[], loudness = 1) {
  const edge = Buffer.alloc(2 * syllableLength(stretches[0]?.speed ?? 1))
  const samples = Buffer.concat([edge, ...stretches.flatMap((stretch) => sounds(stretch, loudness)), edge])
  return { bytes: Buffer.concat([wavHeader(samples.length), samples]), seconds: samples.length / 2 / RATE }
}

const syllableLength = (speed: number) => Math.round((RATE * 0.21) / speed)

function sounds({ text, pitch = 160, speed = 1 }: Stretch, loudness: number) {
  const length = syllableLength(speed)
  const voice = Array.from({ length: SYLLABLES }, (_, index) => syllable(index, pitch, length, loudness))
  const silence = Buffer.alloc(length * 2)
  const parts: Buffer[] = []
  let letters = 0
  for (const letter of text) {
    const code = letter.codePointAt(0) ?? 0
    if (FULL_PAUSE.test(letter)) parts.push(silence, silence)
    else if (HALF_PAUSE.test(letter)) parts.push(silence)
    // A Han character is a syllable; of other scripts about every third letter starts one.
    else if (code > 0x2e80 || (/\p{L}|\p{N}/u.test(letter) && letters++ % 3 === 0)) {
      parts.push(voice[(code * 7 + parts.length) % SYLLABLES]!)
    }
  }
  return parts
}

function syllable(index: number, pitch: number, length: number, loudness: number) {
  const [first, second] = VOWELS[index % VOWELS.length]!
  const tone = pitch * (0.88 + 0.05 * (index % 6))
  const samples = Buffer.alloc(length * 2)
  const resonators = [resonator(first, 80), resonator(second, 120)]
  for (let at = 0; at < length; at++) {
    const place = at / length
    const phase = ((at * tone * (1.05 - 0.1 * place)) / RATE) % 1
    const source = phase < 0.4 ? Math.sin((phase / 0.4) * Math.PI) - 0.25 : -0.25
    const envelope = Math.min(1, place / 0.15, (1 - place) / 0.3)
    const sound = resonators.reduce((sum, resonate, order) => sum + resonate(source) * (order ? 0.5 : 1), 0)
    samples.writeInt16LE(
      Math.round(Math.max(-1, Math.min(1, sound * envelope * 0.35 * loudness)) * 26_000),
      at * 2,
    )
  }
  return samples
}

function resonator(frequency: number, width: number) {
  const decay = Math.exp((-Math.PI * width) / RATE)
  const turn = 2 * decay * Math.cos((2 * Math.PI * frequency) / RATE)
  const gain = (1 - decay * decay) * 1.2
  let [last, before] = [0, 0]
  return (input: number) => {
    const output = gain * input + turn * last - decay * decay * before
    before = last
    last = output
    return output
  }
}

/** For so many bytes of 16-bit mono sound at 16 kHz. */
export function wavHeader(size: number) {
  const header = Buffer.alloc(WAV_HEADER_BYTES)
  header.write('RIFF', 0, 'latin1')
  header.writeUInt32LE(36 + size, 4)
  header.write('WAVEfmt ', 8, 'latin1')
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(1, 22)
  header.writeUInt32LE(RATE, 24)
  header.writeUInt32LE(RATE * 2, 28)
  header.writeUInt16LE(2, 32)
  header.writeUInt16LE(16, 34)
  header.write('data', 36, 'latin1')
  header.writeUInt32LE(size, 40)
  return header
}
