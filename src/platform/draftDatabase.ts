import { openDatabase, transact } from './indexedDatabase'
import type { RoomyStore } from './largeDrafts'

const DATABASE = 'wembix-drafts'
const DRAFTS = 'drafts'

/** Kept open: a page that is going away has time to begin a write, but not to open a database. */
let connection: IDBDatabase | undefined
let opening: Promise<IDBDatabase> | undefined

/** Large drafts in the browser's database. */
export const draftDatabase: RoomyStore = {
  async read(prefix) {
    const range = IDBKeyRange.bound(prefix, `${prefix}\uffff`)
    let names: IDBRequest
    const texts = await run<string[]>('readonly', (drafts) => {
      names = drafts.getAllKeys(range)
      return drafts.getAll(range)
    })
    return texts.map((text, index) => [names.result[index], text])
  },
  write: (entries) =>
    run('readwrite', (drafts) =>
      entries
        .map(([name, text]) => (text === undefined ? drafts.delete(name) : drafts.put(text, name)))
        .at(-1)!,
    ),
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
