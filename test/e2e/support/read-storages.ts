/** Returns everything that the tab's origin stores, as text. Runs in the page. */
export async function readStorages(): Promise<string> {
  const finished = <Result>(request: IDBRequest<Result>) =>
    new Promise<Result>((resolve, reject) => {
      request.onsuccess = () => resolve(request.result)
      request.onerror = () => reject(request.error ?? new Error('not read'))
    })
  const found: unknown[] = [localStorage, sessionStorage].map(Object.entries)
  found.push(await caches.keys())
  for (const { name = '' } of await indexedDB.databases()) {
    const database = await finished(indexedDB.open(name))
    for (const table of database.objectStoreNames)
      found.push(table, await finished(database.transaction(table).objectStore(table).getAll()))
    database.close()
  }
  // The log names the browser, and a test's browser has the name of its user.
  return JSON.stringify(found).replaceAll(`, ${navigator.userAgent}, `, '')
}
