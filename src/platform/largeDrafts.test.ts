import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { largeDrafts } from './largeDrafts'

const KEY = 'editor:7'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function phone() {
  const texts = new Map<string, string | undefined>()
  const plain = { loadDraft: vi.fn(), storeDraft: vi.fn(), removeDraft: vi.fn() }
  const store = {
    read: async (name: string) => texts.get(name),
    write: vi.fn(async (name: string, text?: string) => void texts.set(name, text)),
    whenHidden: vi.fn<(listener: () => void) => void>(),
  }
  const afterReload = async (owner = 1) => {
    const drafts = largeDrafts(plain, store)
    await drafts.openLargeDraft(owner, KEY, () => {})
    return drafts.loadDraft(owner, KEY)
  }
  return { plain, store, afterReload, drafts: largeDrafts(plain, store) }
}

test('keystrokes are one write, made at once when the page is hidden; paid records are never written behind', async () => {
  const { drafts, plain, store, afterReload } = phone()
  for (const text of ['a', 'ab', 'abc']) drafts.storeDraft(1, KEY, text)
  drafts.storeDraft(1, 'editor-synthesis:7', 'paid')
  expect([drafts.loadDraft(1, KEY), plain.storeDraft.mock.calls]).toEqual([
    'abc',
    [[1, 'editor-synthesis:7', 'paid']],
  ])
  store.whenHidden.mock.calls[0]![0]()
  expect(store.write).toHaveBeenCalledOnce()
  expect([await afterReload(), await afterReload(2)]).toEqual(['abc', undefined])
  drafts.removeDraft(1, KEY)
  expect(await afterReload()).toBeUndefined()
})

test('steady typing is not held up by writes, but is kept every few seconds', async () => {
  const { drafts, store } = phone()
  for (let key = 0; key < 60; key++) {
    drafts.storeDraft(1, KEY, key)
    await vi.advanceTimersByTimeAsync(200)
  }
  expect(store.write).toHaveBeenCalledTimes(2)
})

test('a draft that could not be written is told of, kept in memory and written later', async () => {
  const { drafts, store, afterReload } = phone()
  const told = vi.fn()
  await drafts.openLargeDraft(1, KEY, told)
  store.write.mockRejectedValueOnce(new Error('full')).mockRejectedValueOnce(new Error('full'))
  drafts.storeDraft(1, KEY, 'edit')
  await vi.runAllTimersAsync()
  expect(told).toHaveBeenCalledOnce()
  await drafts.openLargeDraft(1, KEY, told)
  expect(drafts.loadDraft(1, KEY)).toBe('edit')
  store.whenHidden.mock.calls[0]![0]()
  expect(await afterReload()).toBe('edit')
})
