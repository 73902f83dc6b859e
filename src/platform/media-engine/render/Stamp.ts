import type { PaintedText } from '../text/paintText'
import { Planes, type Plane } from './Planes'
import { toPlanes, type Colours } from './toPlanes'

/** A painted text as planes with their opacity, so that it can be laid on frames without a canvas. */
export class Stamp {
  readonly #x: number
  readonly #y: number
  readonly #ink: Planes
  readonly #opacity: Planes

  constructor({ context, x, y, width, height }: PaintedText, colours: Colours) {
    const pixels = context.getImageData(0, 0, width, height)
    this.#x = x
    this.#y = y
    this.#ink = new Planes(pixels)
    this.#opacity = opacityOf(pixels)
    toPlanes(pixels, colours, this.#ink)
  }

  pressOn(picture: Planes) {
    for (const [index, plane] of picture.part(this.#x, this.#y, this.#ink).entries())
      blend(plane, this.#ink.all[index]!.bytes, this.#opacity.all[index]!.bytes)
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

function blend({ bytes, width, height, stride }: Plane, ink: Uint8Array, opacity: Uint8Array) {
  for (let y = 0, from = 0; y < height; y++) {
    for (let to = y * stride, end = to + width; to < end; to++, from++) {
      const cover = opacity[from]!
      // Multiplying by 257 and dropping 16 bits divides by 255.
      if (cover) bytes[to] = ((bytes[to]! * (255 - cover) + ink[from]! * cover + 128) * 257) >> 16
    }
  }
}
