import type { VideoSample } from 'mediabunny'
import type { Plane } from './Planes'

/** Columns that are turned together: their rows stay in the processor's cache. */
const STRIP = 64

let scratch = new Uint8Array(0)

/** Copies a decoded 4:2:0 frame, turned upright, into three planes of one picture. An odd last row or column is dropped. */
export async function copyFrame(sample: VideoSample, target: Plane[]) {
  const { rotation, format, visibleRect } = sample
  const upright = target[0]!
  const [width, height] = rotation % 180 ? [upright.height, upright.width] : [upright.width, upright.height]
  const rect = { x: visibleRect.left, y: visibleRect.top, width, height }
  if (format === 'I420' && !rotation) {
    const layout = target.map(({ bytes, stride }) => ({ offset: bytes.byteOffset, stride }))
    await sample.copyTo(upright.bytes.buffer, { rect, layout })
    return
  }

  const area = width * height
  if (scratch.length < area * 1.5) scratch = new Uint8Array(area * 1.5)
  await sample.copyTo(scratch, { rect })
  // Where each plane begins, and the distance of its pixels and rows; NV12 keeps blue and red in turns.
  const sources =
    format === 'NV12'
      ? ([
          [0, 1, width],
          [area, 2, width],
          [area + 1, 2, width],
        ] as const)
      : ([
          [0, 1, width],
          [area, 1, width / 2],
          [area * 1.25, 1, width / 2],
        ] as const)
  for (const [index, [start, pixel, row]] of sources.entries()) {
    const plane = target[index]!
    const [right, down] = (
      { 0: [pixel, row], 90: [-row, pixel], 180: [-pixel, -row], 270: [row, -pixel] } as const
    )[rotation]
    const corner = start - Math.min(0, right) * (plane.width - 1) - Math.min(0, down) * (plane.height - 1)
    gather(scratch, corner, right, down, plane)
  }
}

/** Fills a plane from a source in which a step to the right and a step down are given distances. */
function gather(source: Uint8Array, corner: number, right: number, down: number, plane: Plane) {
  const { bytes, width, height, stride } = plane
  if (right === 1) {
    for (let y = 0; y < height; y++)
      bytes.set(source.subarray(corner + y * down, corner + y * down + width), y * stride)
    return
  }
  for (let left = 0; left < width; left += STRIP) {
    const length = Math.min(STRIP, width - left)
    for (let y = 0; y < height; y++) {
      let from = corner + y * down + left * right
      for (let to = y * stride + left, end = to + length; to < end; to++, from += right)
        bytes[to] = source[from]!
    }
  }
}
