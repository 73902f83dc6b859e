import { expect, test, vi } from 'vitest'
import { keepAwake } from './keepAwake'

test('the screen stays on while something runs, and no longer, however often the page was hidden', async () => {
  const held = new Set<object>()
  const request = async () => {
    const lock = { release: async () => held.delete(lock) }
    held.add(lock)
    return lock
  }
  const document = new EventTarget()
  vi.stubGlobal('document', document)
  vi.stubGlobal('navigator', { wakeLock: { request } })

  const letSleep = keepAwake()
  for (const _ of ['hidden', 'shown']) document.dispatchEvent(new Event('visibilitychange'))
  await expect.poll(() => held.size).toBe(1)
  letSleep()
  await expect.poll(() => held.size).toBe(0)
})
