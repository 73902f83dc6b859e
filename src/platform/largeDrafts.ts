import { draftStorageKey } from './storage'
import type { PlatformAdapter } from './types'

/** A store with room, which takes its time. */
export interface RoomyStore {
  read: (name: string) => Promise<string | undefined>
  /** Without a text the entry is removed. Writes take effect in the order of the calls. */
  write: (name: string, text: string | undefined) => Promise<void>
  /** Calls back when the page may be about to end. */
  whenHidden: (listener: () => void) => void
}

type Drafts = Required<Pick<PlatformAdapter, 'loadDraft' | 'storeDraft' | 'removeDraft'>>

/** A whole project would crowd the paid records out of the plain store, and is written at every keystroke. */
const isLarge = (key: string) => key.startsWith('editor:')
/** Writing a long project holds the page up, so it waits for a pause in the typing, but not for ever. */
const PAUSE_MS = 250
const LONGEST_WAIT_MS = 5000

/** The drafts, with the large ones kept apart: in memory for their callers, and written behind. */
export function largeDrafts(
  plain: Drafts,
  store: RoomyStore,
): Drafts & Required<Pick<PlatformAdapter, 'openLargeDraft'>> {
  const held = new Map<string, unknown>()
  /** Also those whose write failed: they are tried again with the next one. */
  const unwritten = new Set<string>()
  let reportUnwritten: (() => void) | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let deadline: number | undefined

  function flush() {
    clearTimeout(timer)
    deadline = undefined
    const names = [...unwritten]
    unwritten.clear()
    return Promise.all(names.map(write))
  }

  async function write(name: string) {
    const value = held.get(name)
    try {
      await store.write(name, JSON.stringify(value))
    } catch {
      unwritten.add(name)
      if (value !== undefined) reportUnwritten?.()
    }
  }

  function keep(name: string, value: unknown) {
    held.set(name, value)
    unwritten.add(name)
    deadline ??= Date.now() + LONGEST_WAIT_MS
    clearTimeout(timer)
    timer = setTimeout(() => void flush(), Math.min(PAUSE_MS, deadline - Date.now()))
  }

  store.whenHidden(() => void flush())

  return {
    async openLargeDraft(owner, key, onUnwritten) {
      const name = draftStorageKey(owner, key)
      await flush()
      reportUnwritten = onUnwritten
      for (const other of held.keys()) if (!unwritten.has(other)) held.delete(other)
      // Read anew, since another tab may have written it.
      const stored: unknown = await store
        .read(name)
        .then((text) => text && JSON.parse(text))
        .catch(() => undefined)
      if (!held.has(name)) held.set(name, stored)
    },
    loadDraft: (owner, key) =>
      isLarge(key) ? held.get(draftStorageKey(owner, key)) : plain.loadDraft(owner, key),
    storeDraft: (owner, key, value) =>
      isLarge(key) ? keep(draftStorageKey(owner, key), value) : plain.storeDraft(owner, key, value),
    removeDraft(owner, key) {
      if (!isLarge(key)) return plain.removeDraft(owner, key)
      keep(draftStorageKey(owner, key), undefined)
      void flush()
    },
  }
}
