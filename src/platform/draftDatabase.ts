import { openDatabase, transact } from './indexedDatabase'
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
  return await transact<T>(database, DRAFTS, mode, step)
}

async function open() {
  connection = await openDatabase(DATABASE, [DRAFTS])
  connection.addEventListener('close', () => (connection = undefined))
  return connection
}
