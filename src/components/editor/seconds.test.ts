import { expect, test } from 'vitest'
import { typedMs } from './seconds'

test.each([
  ['8.05', 8050, 8050],
  ['8.5', 8470, 8470],
  ['8.6', 8470, 8600],
])('%s s typed for a video of %i ms is %i ms', (seconds, duration, ms) => {
  expect(typedMs(seconds, duration)).toBe(ms)
})
