import { expect, test } from 'vitest'
import { draggedRegion, pictureBox, steppedRegion } from './regionGeometry'

// A portrait video in a wide box: the picture is 90 wide, with bars of 105 at its sides.
const picture = pictureBox({ left: 20, top: 100, width: 300, height: 160 }, { width: 1080, height: 1920 })!

test('a region is measured on the picture, not on the bars beside it', () => {
  expect(picture).toEqual({ left: 125, top: 100, width: 90, height: 160 })
  expect(pictureBox({ left: 0, top: 0, width: 300, height: 300 }, { width: 1920, height: 1080 })).toEqual({
    left: 0,
    top: 65.625,
    width: 300,
    height: 168.75,
  })
  expect(pictureBox({ left: 0, top: 0, width: 300, height: 160 }, { width: 0, height: 0 })).toBeUndefined()
  expect(pictureBox({ left: 0, top: 0, width: 0, height: 0 }, { width: 16, height: 9 })).toBeUndefined()
})

const lowerHalf = { x: 0.5, y: 0.5, width: 0.5, height: 0.25 }

test.each([
  ['forwards', { x: 170, y: 180 }, { x: 215, y: 220 }, lowerHalf],
  ['backwards', { x: 215, y: 220 }, { x: 170, y: 180 }, lowerHalf],
  ['out of the picture', { x: 170, y: 180 }, { x: 310, y: 220 }, lowerHalf],
  ['within a bar', { x: 30, y: 110 }, { x: 120, y: 250 }, undefined],
  ['hardly at all', { x: 170, y: 180 }, { x: 170.5, y: 250 }, undefined],
])('a drag %s', (_, from, to, region) => expect(draggedRegion(from, to, picture)).toEqual(region))

test('the arrow keys keep a region inside the picture', () => {
  const first = steppedRegion(undefined, { x: 0.1, y: 0 }, false)
  const atEdge = steppedRegion(first, { x: 0.5, y: 0.5 }, false)
  expect(atEdge.x + atEdge.width).toBeCloseTo(1)
  expect(atEdge.y + atEdge.height).toBeCloseTo(1)
  expect(steppedRegion(atEdge, { x: 0.1, y: 0.1 }, true).width).toBeCloseTo(atEdge.width)
  expect(steppedRegion(atEdge, { x: -2, y: -2 }, true)).toMatchObject({ width: 0.01, height: 0.01 })
})
