import { afterEach, expect, test, vi } from 'vitest'
import { testUser } from '@/testing/testUser'
import { isSettled, noteWrite, readList } from './readList'

afterEach(() => void vi.useRealTimers())

test('a list that nobody asks for again is not read for every later write', async () => {
  vi.useFakeTimers()
  const { library } = testUser()
  const read = vi.fn(async () => 'list')
  const writeOn = async () => {
    for (let second = 0; second < 60; second += 5) {
      noteWrite(library)
      await vi.advanceTimersByTimeAsync(5000)
    }
  }
  noteWrite(library)
  await readList(
    library,
    () => true,
    read,
    () => {},
  )
  await writeOn()
  const looks = read.mock.calls.length
  expect(looks).toBeGreaterThan(2)
  await writeOn()
  expect(read).toHaveBeenCalledTimes(looks)
})

test('lists settle though the clock is set back after a write', () => {
  vi.useFakeTimers()
  const { library } = testUser()
  noteWrite(library)
  expect(isSettled(library)).toBe(false)
  vi.setSystemTime(Date.now() - 3600_000)
  expect(isSettled(library)).toBe(true)
})
