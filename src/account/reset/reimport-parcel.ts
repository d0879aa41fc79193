// When an account is replaced, the page reloads between erasing the old one and importing the new
// one. Meanwhile the account file waits in a small database of its own. Its password is not stored.

import { isRecord } from '@/protocol/encoding'

export const REIMPORT_DB = 'kiv-reimport'
/** The sessionStorage key that marks the tab which left the file. */
export const OWN_PARCEL_FLAG = 'kiv.reimport.mine'

const STORE = 'parcel'
const ID = 'parcel'

/** Stores the account file for the page's next start. */
export async function leaveReimportParcel(file: string): Promise<void> {
  const database = await openParcelDatabase()
  try {
    const transaction = database.transaction(STORE, 'readwrite')
    transaction.objectStore(STORE).put({ id: ID, file, at: Date.now() })
    await new Promise<void>((resolve, reject) => {
      transaction.oncomplete = () => resolve()
      transaction.onabort = () => reject(transaction.error ?? new Error('Account file not stored'))
    })
  } finally {
    database.close()
  }
  try {
    sessionStorage.setItem(OWN_PARCEL_FLAG, '1')
  } catch {
    // The next start then asks whether to continue, as it does in any other tab.
  }
}

/** Returns undefined if no file is waiting. `mine` tells whether this tab left it. */
export async function peekReimportParcel(): Promise<{ mine: boolean } | undefined> {
  if ((await readReimportParcel()) !== undefined) return { mine: isOwnParcel() }
  clearFlag()
  return undefined
}

export function isOwnParcel(): boolean {
  try {
    return sessionStorage.getItem(OWN_PARCEL_FLAG) !== null
  } catch {
    return false
  }
}

/**
 * Returns the waiting file, or undefined if there is none. It stays until it is discarded, so that
 * a tab that closes during the import does not lose it.
 */
export async function readReimportParcel(): Promise<string | undefined> {
  if (!(await hasParcelDatabase())) return undefined
  const database = await openParcelDatabase()
  try {
    const row: unknown = await settle(database.transaction(STORE).objectStore(STORE).get(ID))
    return isRecord(row) && typeof row.file === 'string' ? row.file : undefined
  } finally {
    database.close()
  }
}

export async function discardReimportParcel(): Promise<void> {
  clearFlag()
  if (!(await hasParcelDatabase())) return
  await settle(indexedDB.deleteDatabase(REIMPORT_DB))
}

function clearFlag(): void {
  try {
    sessionStorage.removeItem(OWN_PARCEL_FLAG)
  } catch {}
}

/**
 * Every start of the page looks for a file, which should not create the database. Returns true if the
 * browser cannot tell.
 */
async function hasParcelDatabase(): Promise<boolean> {
  // Firefox lacked this method for a long time.
  if (!('databases' in indexedDB)) return true
  const databases = await indexedDB.databases()
  return databases.some(({ name }) => name === REIMPORT_DB)
}

function openParcelDatabase(): Promise<IDBDatabase> {
  const request = indexedDB.open(REIMPORT_DB, 1)
  request.onupgradeneeded = () => request.result.createObjectStore(STORE, { keyPath: 'id' })
  return settle(request)
}

const settle = <Result>(request: IDBRequest<Result>): Promise<Result> =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error ?? new Error('The waiting account file is lost'))
  })
