import type { RoomyStore } from './largeDrafts'

const DATABASE = 'wembix-drafts'
const DRAFTS = 'drafts'

/** Kept open: a page that is going away has time to begin a write, but not to open a database. */
let connection: IDBDatabase | undefined
let opening: Promise<IDBDatabase> | undefined

/** Large drafts in the browser's database. */
export const draftDatabase: RoomyStore = {
  read: (name) => run('readonly', (drafts) => drafts.get(name)),
  write: (name, text) =>
    run('readwrite', (drafts) => (text === undefined ? drafts.delete(name) : drafts.put(text, name))),
  whenHidden(listener) {
    addEventListener('pagehide', listener)
    document.addEventListener('visibilitychange', () => document.hidden && listener())
  },
}

async function run<T>(mode: IDBTransactionMode, step: (drafts: IDBObjectStore) => IDBRequest) {
  const database = connection ?? (await (opening ??= open().finally(() => (opening = undefined))))
  return await new Promise<T>((resolve, reject) => {
    const transaction = database.transaction(DRAFTS, mode)
    const request = step(transaction.objectStore(DRAFTS))
    transaction.addEventListener('complete', () => resolve(request.result as T))
    transaction.addEventListener('abort', () => reject(transaction.error ?? new Error('Not stored')))
    transaction.commit()
  })
}

function open() {
  return new Promise<IDBDatabase>((resolve, reject) => {
    const request = indexedDB.open(DATABASE, 1)
    request.addEventListener('upgradeneeded', () => request.result.createObjectStore(DRAFTS))
    request.addEventListener('error', () => reject(request.error ?? new Error('No database')))
    request.addEventListener('success', () => {
      connection = request.result
      connection.addEventListener('close', () => (connection = undefined))
      resolve(connection)
    })
  })
}
