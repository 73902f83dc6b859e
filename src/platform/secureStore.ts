import { openDatabase, transact } from './indexedDatabase'
import type { SecureStore } from './storage'
import { uuid4 } from './uuid4'

const DATABASE = 'wembix-secure-session'
const KEYS = 'keys'
const VALUES = 'values'

/** Tells the other tabs when a value was written or removed. */
export const secureChanges = new BroadcastChannel(DATABASE)

interface SealedValue {
  iv: Uint8Array<ArrayBuffer>
  bytes: ArrayBuffer
}

/** Values sealed with a key that the browser keeps and never hands out. */
export const secureStore: SecureStore = {
  createGuestId: async () => `guest-${uuid4()}`,

  readSession: (key) =>
    reply(async () => {
      const sealed = await run<SealedValue | undefined>(VALUES, 'readonly', (values) => values.get(key))
      if (!sealed) return 'v1:none'
      const text = await crypto.subtle.decrypt(sealing(key, sealed.iv), await sealingKey(), sealed.bytes)
      return `v1:value:${new TextDecoder().decode(text)}`
    }),

  writeSession: (key, value) =>
    reply(async () => {
      const iv = crypto.getRandomValues(new Uint8Array(12))
      const text = new TextEncoder().encode(value)
      const bytes = await crypto.subtle.encrypt(sealing(key, iv), await sealingKey(), text)
      await change((values) => values.put({ iv, bytes } satisfies SealedValue, key))
      return 'v1:ok'
    }),

  removeSession: (key) =>
    reply(async () => {
      await change((values) => values.delete(key))
      return 'v1:ok'
    }),
}

async function reply(work: () => Promise<string>) {
  try {
    return await work()
  } catch (error) {
    return `v1:failed:${String(error)}`
  }
}

/** The slot's name is part of the seal: a value moved to another slot does not open. */
function sealing(key: string, iv: Uint8Array<ArrayBuffer>): AesGcmParams {
  return { name: 'AES-GCM', iv, additionalData: new TextEncoder().encode(key) }
}

async function sealingKey() {
  const stored = await run<CryptoKey | undefined>(KEYS, 'readonly', (keys) => keys.get('session'))
  if (stored) return stored
  const made = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, [
    'encrypt',
    'decrypt',
  ])
  try {
    await run(KEYS, 'readwrite', (keys) => keys.add(made, 'session'))
    return made
  } catch {
    // Another window was first; its key counts.
    return await run<CryptoKey>(KEYS, 'readonly', (keys) => keys.get('session'))
  }
}

async function change(step: (values: IDBObjectStore) => IDBRequest) {
  await run(VALUES, 'readwrite', step)
  // oxlint-disable-next-line unicorn/require-post-message-target-origin -- only a window's has one
  secureChanges.postMessage('changed')
}

async function run<T>(
  storeName: string,
  mode: IDBTransactionMode,
  step: (store: IDBObjectStore) => IDBRequest,
): Promise<T> {
  const database = await openDatabase(DATABASE, [KEYS, VALUES])
  return await transact<T>(database, storeName, mode, step).finally(() => database.close())
}
