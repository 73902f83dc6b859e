/** Opens a database of the browser; its stores are made the first time. */
export function openDatabase(name: string, stores: string[]) {
  return new Promise<IDBDatabase>((resolve, reject) => {
    const request = indexedDB.open(name, 1)
    request.addEventListener('upgradeneeded', () => {
      for (const store of stores) request.result.createObjectStore(store)
    })
    request.addEventListener('success', () => resolve(request.result))
    request.addEventListener('error', () => reject(request.error ?? new Error('No database')))
  })
}

/** Runs a step in a transaction of its own, and gives the result of its request once that is complete. */
export function transact<T>(
  database: IDBDatabase,
  store: string,
  mode: IDBTransactionMode,
  step: (store: IDBObjectStore) => IDBRequest,
) {
  return new Promise<T>((resolve, reject) => {
    const transaction = database.transaction(store, mode)
    const request = step(transaction.objectStore(store))
    transaction.addEventListener('complete', () => resolve(request.result as T))
    transaction.addEventListener('abort', () => reject(transaction.error ?? new Error('Not stored')))
    // A write outlasts the page so. In an older Chrome, such as 123, a reading would end before its results are there.
    if (mode === 'readwrite') transaction.commit()
  })
}
