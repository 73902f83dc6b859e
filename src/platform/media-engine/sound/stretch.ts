import type { Sound, SoundStream, Tape } from './Tape'

/** Half of a window. */
const HOP_S = 0.015
const SEARCH_S = 0.01
/** The first, rough search looks at the sound as if it had this rate. */
const ROUGH_RATE = 8000

/**
 * Changes the pace of a sound and keeps its pitch (WSOLA): it fades from piece to piece of the source, and takes each
 * piece, near the place where it is due, from where the waves match those of the last one best.
 */
export async function* stretch(source: Tape, rate: number, speed: number): SoundStream {
  const hop = Math.round(HOP_S * rate)
  const search = Math.round(SEARCH_S * rate)
  const stride = Math.max(1, Math.round(rate / ROUGH_RATE))
  const rise = Float32Array.from({ length: hop }, (_, at) => 0.5 - 0.5 * Math.cos((Math.PI * at) / hop))
  try {
    // How the source goes on after the last piece.
    let sequel = await source.read(0, hop)
    for (let step = 1; ; step++) {
      const due = Math.max(0, Math.round(step * hop * speed) - hop)
      const from = Math.max(0, due - search)
      const near = await source.read(from, due + search - from + 2 * hop)
      const rough = bestMatch(sequel, near, { from: 0, to: due + search - from, stride, due: due - from })
      const to = Math.min(due + search - from, rough + stride)
      const best = bestMatch(sequel, near, { from: Math.max(0, rough - stride), to, stride: 1, due: rough })
      yield sequel.map((fading, channel) => {
        const rising = near[channel]!
        return fading.map((value, at) => value + (rising[best + at]! - value) * rise[at]!)
      })
      sequel = near.map((samples) => samples.subarray(best + hop, best + 2 * hop))
    }
  } finally {
    await source.close()
  }
}

interface Search {
  from: number
  to: number
  stride: number
  /** The answer where nothing matches, as in silence. */
  due: number
}

function bestMatch(wanted: Sound, near: Sound, { from, to, stride, due }: Search) {
  let best = due
  let bestScore = 0
  for (let offset = from; offset <= to; offset += stride) {
    let product = 0
    let energy = 1e-9
    for (let channel = 0; channel < wanted.length; channel++) {
      const own = wanted[channel]!
      const other = near[channel]!
      for (let at = 0; at < own.length; at += stride) {
        const value = other[offset + at]!
        product += own[at]! * value
        energy += value * value
      }
    }
    const score = product / Math.sqrt(energy)
    if (score > bestScore) [best, bestScore] = [offset, score]
  }
  return best
}
