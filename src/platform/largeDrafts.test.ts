import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { largeDrafts, type RoomyStore } from './largeDrafts'

const PREFIX = 'editor:7:'
const KEY = `${PREFIX}first`

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function phone() {
  const texts = new Map<string, string>()
  const plain = { storeDraft: vi.fn(), removeDraft: vi.fn(), forgetOwner: vi.fn() }
  const store = {
    read: async (prefix: string) => [...texts].filter(([name]) => name.startsWith(prefix)),
    write: vi.fn<RoomyStore['write']>(async (entries) => {
      for (const [name, text] of entries) {
        if (text === undefined) texts.delete(name)
        else texts.set(name, text)
      }
    }),
    whenHidden: vi.fn<RoomyStore['whenHidden']>(),
  }
  const hide = () => store.whenHidden.mock.calls[0]![0]()
  const afterReload = (owner = 1) => largeDrafts(plain, store).readLargeDrafts(owner, PREFIX, () => {})
  return { plain, store, hide, afterReload, drafts: largeDrafts(plain, store) }
}

test('keystrokes are one write, made at once when the page is hidden; paid records are never written behind', async () => {
  const { drafts, plain, store, hide, afterReload } = phone()
  for (const text of ['a', 'ab', 'abc']) drafts.storeDraft(1, KEY, text)
  drafts.storeDraft(1, 'editor-synthesis:7', 'paid')
  expect(plain.storeDraft.mock.calls).toEqual([[1, 'editor-synthesis:7', 'paid']])
  hide()
  expect(store.write).toHaveBeenCalledOnce()
  expect([await afterReload(), await afterReload(2)]).toEqual([[[KEY, 'abc']], []])
  drafts.removeDraft(1, KEY)
  hide()
  expect(await afterReload()).toEqual([])
})

test('steady typing is not held up by writes, but is kept every few seconds', async () => {
  const { drafts, store } = phone()
  for (let key = 0; key < 60; key++) {
    drafts.storeDraft(1, KEY, key)
    await vi.advanceTimersByTimeAsync(200)
  }
  expect(store.write).toHaveBeenCalledTimes(2)
})

test('a write that fails slowly does not bring back a draft that was removed meanwhile', async () => {
  const { drafts, store, hide, afterReload } = phone()
  store.write.mockImplementationOnce(() => new Promise((_, reject) => setTimeout(reject, 1000)))
  drafts.storeDraft(1, KEY, 'saved since')
  hide()
  drafts.removeDraft(1, KEY)
  await vi.runAllTimersAsync()
  hide()
  expect(await afterReload()).toEqual([])
})

test('a draft that could not be written is told of, kept in memory and written later; until then the one before it stays', async () => {
  const { drafts, store, hide, afterReload } = phone()
  const told = vi.fn()
  const next = `${PREFIX}next`
  drafts.storeDraft(1, KEY, 'old')
  await drafts.readLargeDrafts(1, PREFIX, told)
  store.write.mockRejectedValueOnce(new Error('full')).mockRejectedValueOnce(new Error('full'))
  drafts.storeDraft(1, next, 'new')
  drafts.removeDraft(1, KEY)
  await vi.runAllTimersAsync()
  expect(told).toHaveBeenCalledOnce()
  expect(await drafts.readLargeDrafts(1, PREFIX, told)).toEqual([[next, 'new']])
  expect(await afterReload()).toEqual([[KEY, 'old']])
  hide()
  expect(await afterReload()).toEqual([[next, 'new']])
})

test('of a deleted account no draft stays, written or not, and every one of another user', async () => {
  const { drafts, hide, afterReload } = phone()
  const write = (key: string) => {
    for (const owner of [1, 12]) drafts.storeDraft(owner, key, key)
  }
  write(KEY)
  hide()
  write(`${PREFIX}next`)
  await drafts.forgetOwner(1)
  hide()
  expect([await afterReload(1), await afterReload(12)]).toMatchObject([[], { length: 2 }])
})
