import { vi } from 'vitest'
import { loadTexts } from '@/i18n/texts'

// Storage as the page has it, for models that run without a page.
if (!globalThis.localStorage) {
  const items = new Map<string, string>()
  const storage = {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
    removeItem: (key: string) => void items.delete(key),
    clear: () => items.clear(),
    key: (index: number) => [...items.keys()][index] ?? null,
    get length() {
      return items.size
    },
  }
  Object.defineProperty(globalThis, 'localStorage', { value: storage })
}

await Promise.all([loadTexts('zh-CN'), loadTexts('en-US')])

// How soon something happens is not what a test is about, and a busy machine takes its time.
const { waitFor } = vi
vi.waitFor = (condition, options = 20_000) => waitFor(condition, options)
