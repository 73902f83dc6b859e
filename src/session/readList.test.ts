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

test('a list that told only half of the last writes at its last look is read on', async () => {
  vi.useFakeTimers()
  const { library } = testUser()
  const told = ['all', 'half', 'nothing']
  const show = vi.fn()
  noteWrite(library)
  await readList(
    library,
    () => true,
    async () => told.at(-1),
    show,
  )
  await vi.advanceTimersByTimeAsync(38_000)
  noteWrite(library)
  told.pop()
  await vi.advanceTimersByTimeAsync(2000)
  told.pop()
  await vi.advanceTimersByTimeAsync(4000)
  expect(show).toHaveBeenLastCalledWith('all')
})

test('lists settle though the clock is set back after a write', () => {
  vi.useFakeTimers()
  const { library } = testUser()
  noteWrite(library)
  expect(isSettled(library)).toBe(false)
  vi.setSystemTime(Date.now() - 3600_000)
  expect(isSettled(library)).toBe(true)
})
