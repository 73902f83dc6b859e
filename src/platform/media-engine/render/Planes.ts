import type { Size } from '../timeline'

/** One of the three planes of a picture, or a part of one: rows of `width` bytes that begin `stride` apart. */
export interface Plane extends Size {
  bytes: Uint8Array
  stride: number
}

/** An 8-bit 4:2:0 picture with even sides, as encoders take it: brightness, then blue and red at half the size. */
export class Planes implements Size {
  readonly bytes: Uint8Array
  readonly all: [Plane, Plane, Plane]
  readonly width: number
  readonly height: number

  constructor({ width, height }: Size) {
    const area = width * height
    this.width = width
    this.height = height
    this.bytes = new Uint8Array(area * 1.5)
    const plane = (start: number, step: number): Plane => ({
      bytes: this.bytes.subarray(start, start + area / step ** 2),
      width: width / step,
      height: height / step,
      stride: width / step,
    })
    this.all = [plane(0, 1), plane(area, 2), plane(area * 1.25, 2)]
  }

  /** The planes of a part of the picture; its place and sides are even. */
  part(x: number, y: number, { width, height }: Size) {
    return this.all.map(({ bytes, stride }, index): Plane => {
      const step = index ? 2 : 1
      return {
        bytes: bytes.subarray((y * stride + x) / step),
        width: width / step,
        height: height / step,
        stride,
      }
    })
  }

  fill(brightness: number) {
    this.bytes.fill(brightness, 0, this.width * this.height).fill(128, this.width * this.height)
  }

  /** Lays a picture of the same size over this one. */
  fadeTo(upper: Planes, opacity: number) {
    const { bytes } = this
    const over = upper.bytes
    const weight = Math.round(opacity * 256)
    for (let at = 0; at < bytes.length; at++)
      bytes[at] = (bytes[at]! * (256 - weight) + over[at]! * weight + 128) >> 8
  }
}
