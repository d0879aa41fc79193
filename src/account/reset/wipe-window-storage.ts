import { DATABASE_NAME } from '@/storage/schema'

/**
 * Deletes everything that the app has stored in this browser. The small storages go first, because
 * they name the holder of the keys, and the main database goes last: if the page is closed half-way,
 * the next start still finds the account, and not a newcomer's screen over leftovers.
 */
export async function wipeWindowStorage(): Promise<void> {
  clearSmallStorages()
  const names = await listDatabases()
  for (const name of names.filter((each) => each !== DATABASE_NAME)) await deleteDatabase(name)
  await deleteCaches()
  await unregisterServiceWorkers()
  await deleteDatabase(DATABASE_NAME)
  // Another tab may have been in the middle of a write when it heard of the reset.
  for (const name of await listDatabases()) await deleteDatabase(name)
  clearSmallStorages()
}

function clearSmallStorages(): void {
  localStorage.clear()
  sessionStorage.clear()
}

async function listDatabases(): Promise<string[]> {
  // Firefox lacked this method for a long time.
  const databases = (await indexedDB.databases?.()) ?? []
  return databases.flatMap(({ name }) => name ?? [])
}

const deleteDatabase = (name: string): Promise<void> =>
  new Promise((resolve, reject) => {
    const request = indexedDB.deleteDatabase(name)
    request.onsuccess = () => resolve()
    request.onerror = () => reject(request.error ?? new Error(`база ${name} не удалилась`))
    request.onblocked = () =>
      console.warn(`[сброс] база ${name} ещё открыта — удаление ждёт её закрытия`)
  })

async function deleteCaches(): Promise<void> {
  // Absent in an insecure context.
  if (!('caches' in globalThis)) return
  for (const name of await caches.keys()) await caches.delete(name)
}

async function unregisterServiceWorkers(): Promise<void> {
  const workers = (await navigator.serviceWorker?.getRegistrations()) ?? []
  await Promise.all(workers.map((worker) => worker.unregister()))
}
