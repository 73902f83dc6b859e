import { VideoSample, type Rotation } from 'mediabunny'
import { expect, test } from 'vitest'
import { copyFrame } from './copyFrame'
import { Planes } from './Planes'

// Phones decode to NV12, which the browser of the tests never does.
test.each<[Rotation, number[]]>([
  [0, [1, 2, 3, 4, 5, 6, 7, 8, 10, 11, 20, 21]],
  [90, [5, 1, 6, 2, 7, 3, 8, 4, 10, 11, 20, 21]],
  [180, [8, 7, 6, 5, 4, 3, 2, 1, 11, 10, 21, 20]],
  [270, [4, 8, 3, 7, 2, 6, 1, 5, 11, 10, 21, 20]],
])('an NV12 frame that is turned by %i degrees is copied upright', async (rotation, wanted) => {
  const bytes = Uint8Array.of(1, 2, 3, 4, 5, 6, 7, 8, 10, 20, 11, 21)
  const frame = new VideoSample(bytes, {
    format: 'NV12',
    codedWidth: 4,
    codedHeight: 2,
    timestamp: 0,
    rotation,
  })
  const planes = new Planes({ width: frame.displayWidth, height: frame.displayHeight })
  await copyFrame(frame, planes.all)
  frame.close()
  expect([...planes.bytes]).toEqual(wanted)
})
