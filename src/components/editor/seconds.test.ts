import { expect, test } from 'vitest'
import { typedMs } from './seconds'

test('typed seconds are exact, so the very end of a video can be named', () => {
  expect(typedMs('8.05')).toBe(8050)
})
