import { expect, test } from 'vitest'
import { swapPrice } from './swapPrice'

test.each([
  [0.5, undefined],
  [1, 1],
  [7.3, 8],
  [15, 15],
  // Every segment is rounded up on its own: 16 + 16 half seconds.
  [15.5, 16],
  [40, 40],
  // 26, 24, 24, 24 and 25 half seconds.
  [61.2, 62],
  [600.5, undefined],
  [NaN, undefined],
])('swapping a person in %s seconds costs %s', (seconds, price) => {
  expect(swapPrice(seconds, 30)).toBe(price)
})
