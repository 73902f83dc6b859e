import { silence, type SoundStream, type Tape } from './Tape'

/** Source frames that make one new frame, and the positions between two frames that the filter is worked out for. */
const TAPS = 16
const PHASES = 512
const BLOCK = 4096

const filters = new Map<number, Float32Array>()

/** The same sound at another rate. Straight lines between the samples would make a 16 kHz voice hiss. */
export async function* resample(source: Tape, fromRate: number, toRate: number): SoundStream {
  const step = fromRate / toRate
  const filter = filterFor(Math.min(1, 1 / step))
  try {
    for (let done = 0; ; done += BLOCK) {
      const first = Math.floor(done * step)
      const near = await source.read(first - TAPS / 2 + 1, Math.ceil(BLOCK * step) + TAPS + 1)
      const block = silence(source.channels, BLOCK)
      for (const [channel, target] of block.entries())
        interpolate(near[channel]!, target, done * step - first, step, filter)
      yield block
    }
  } finally {
    await source.close()
  }
}

function interpolate(
  source: Float32Array,
  target: Float32Array,
  start: number,
  step: number,
  filter: Float32Array,
) {
  for (let at = 0; at < target.length; at++) {
    const position = start + at * step
    const whole = Math.floor(position)
    const row = Math.floor((position - whole) * PHASES) * TAPS
    let sum = 0
    for (let tap = 0; tap < TAPS; tap++) sum += source[whole + tap]! * filter[row + tap]!
    target[at] = sum
  }
}

/** A sinc in a Hann window that lets a share of the source's band pass: a row of taps for each phase. */
function filterFor(band: number) {
  const filter =
    filters.get(band) ??
    Float32Array.from({ length: PHASES * TAPS }, (_, index) => {
      const distance = (index % TAPS) - (TAPS / 2 - 1) - Math.floor(index / TAPS) / PHASES
      const angle = Math.PI * distance * band
      return (
        band * (angle ? Math.sin(angle) / angle : 1) * (0.5 + 0.5 * Math.cos((2 * Math.PI * distance) / TAPS))
      )
    })
  filters.set(band, filter)
  return filter
}
