import type { PaintedText } from '../text/paintText'
import { Planes, type Plane } from './Planes'
import { toPlanes, type Colours } from './toPlanes'

/** A painted text as planes with their opacity, so that it can be laid on frames without a canvas. */
export class Stamp {
  readonly #x: number
  readonly #y: number
  readonly #ink: Planes
  readonly #opacity: Planes
  readonly #runs: number[][]

  constructor({ context, x, y, width, height }: PaintedText, colours: Colours) {
    const pixels = context.getImageData(0, 0, width, height)
    this.#x = x
    this.#y = y
    this.#ink = new Planes(pixels)
    this.#opacity = opacityOf(pixels)
    this.#runs = this.#opacity.all.map(coveredRuns)
    toPlanes(pixels, colours, this.#ink)
  }

  pressOn(picture: Planes) {
    for (const [index, plane] of picture.part(this.#x, this.#y, this.#ink).entries())
      blend(plane, this.#ink.all[index]!.bytes, this.#opacity.all[index]!.bytes, this.#runs[index]!)
  }
}

function opacityOf(pixels: ImageData) {
  const { data, width, height } = pixels
  const opacity = new Planes(pixels)
  const [{ bytes: full }, { bytes: half }, { bytes: otherHalf }] = opacity.all
  for (let at = 0; at < full.length; at++) full[at] = data[4 * at + 3]!
  for (let y = 0, block = 0; y < height; y += 2) {
    for (let at = y * width; at < (y + 1) * width; at += 2)
      half[block++] = (full[at]! + full[at + 1]! + full[at + width]! + full[at + width + 1]! + 2) >> 2
  }
  otherHalf.set(half)
  return opacity
}

/** Where the stretches that a plane covers at all begin and end, in turns; none reaches over a row's end. */
function coveredRuns({ bytes, width, height }: Plane) {
  const runs: number[] = []
  for (let at = 0, rowEnd = width; rowEnd <= width * height; rowEnd += width) {
    while (at < rowEnd) {
      while (at < rowEnd && !bytes[at]) at++
      const start = at
      while (at < rowEnd && bytes[at]) at++
      if (at > start) runs.push(start, at)
    }
  }
  return runs
}

function blend({ bytes, width, stride }: Plane, ink: Uint8Array, opacity: Uint8Array, runs: number[]) {
  for (let run = 0; run < runs.length; run += 2) {
    const start = runs[run]!
    const end = runs[run + 1]!
    let to = start + Math.floor(start / width) * (stride - width)
    for (let from = start; from < end; from++, to++) {
      const cover = opacity[from]!
      // Multiplying by 257 and dropping 16 bits divides by 255.
      bytes[to] = ((bytes[to]! * (255 - cover) + ink[from]! * cover + 128) * 257) >> 16
    }
  }
}
