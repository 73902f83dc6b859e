import { draftStorageKey } from './storage'
import type { PlatformAdapter } from './types'

/** A store with room, which takes its time. */
export interface RoomyStore {
  /** Every entry whose name begins with `prefix`. */
  read: (prefix: string) => Promise<[name: string, text: string][]>
  /** All or nothing, in the order of the calls. An entry without a text is removed. */
  write: (entries: [name: string, text: string | undefined][]) => Promise<void>
  /** Calls back when the page may be about to end. */
  whenHidden: (listener: () => void) => void
}

type Drafts = Required<Pick<PlatformAdapter, 'storeDraft' | 'removeDraft' | 'forgetOwner'>>

/** A whole project would crowd the paid records out of the plain store, and is written at every keystroke. */
const isLarge = (key: string) => key.startsWith('editor:')
/** Writing a long project holds the page up, so it waits for a pause in the typing, but not for ever. */
const PAUSE_MS = 250
const LONGEST_WAIT_MS = 5000

/** The drafts, with the large ones kept apart and written behind their callers. */
export function largeDrafts(
  plain: Drafts,
  store: RoomyStore,
): Drafts & Required<Pick<PlatformAdapter, 'readLargeDrafts'>> {
  /** By name; one without a value is to be removed. Each stays, and goes out with every write, until one has kept it. */
  const unwritten = new Map<string, unknown>()
  let reportUnwritten: (() => void) | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let deadline: number | undefined

  /** In one write, so that no draft is removed unless the one that takes its place is kept. */
  async function flush() {
    clearTimeout(timer)
    deadline = undefined
    const batch = [...unwritten]
    if (batch.length === 0) return
    try {
      await store.write(batch.map(([name, value]) => [name, JSON.stringify(value)]))
      for (const [name, value] of batch) if (unwritten.get(name) === value) unwritten.delete(name)
    } catch {
      if (batch.some(([, value]) => value !== undefined)) reportUnwritten?.()
    }
  }

  function keep(name: string, value: unknown) {
    unwritten.set(name, value)
    deadline ??= Date.now() + LONGEST_WAIT_MS
    clearTimeout(timer)
    timer = setTimeout(() => void flush(), Math.min(PAUSE_MS, deadline - Date.now()))
  }

  store.whenHidden(() => void flush())

  return {
    async readLargeDrafts(owner, prefix, onUnwritten) {
      const start = draftStorageKey(owner, prefix)
      await flush()
      reportUnwritten = onUnwritten
      const stored = await store
        .read(start)
        .then((entries) => entries.map(([name, text]): [string, unknown] => [name, JSON.parse(text)]))
        .catch(() => [])
      return [...new Map([...stored, ...unwritten])]
        .filter(([name, value]) => name.startsWith(start) && value !== undefined)
        .map(([name, value]) => [prefix + name.slice(start.length), value])
    },
    storeDraft: (owner, key, value) =>
      isLarge(key) ? keep(draftStorageKey(owner, key), value) : plain.storeDraft(owner, key, value),
    removeDraft: (owner, key) =>
      isLarge(key) ? keep(draftStorageKey(owner, key), undefined) : plain.removeDraft(owner, key),
    async forgetOwner(owner) {
      const start = draftStorageKey(owner, '')
      const stored = await store.read(start).catch(() => [])
      const names = [...stored, ...unwritten].map(([name]) => name)
      for (const name of names) if (name.startsWith(start)) unwritten.set(name, undefined)
      await flush()
      await plain.forgetOwner(owner)
    },
  }
}
