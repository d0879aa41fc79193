/** Passes a chat's class and retention rule to a shell that stores file chunks itself. */
export interface StorageBridge {
  chatClass(chat: string, chatClass: number): unknown
  retention(chat: string, rule: { forever?: true; days?: number }): unknown
}

/** Storage usage and quota, in bytes. */
export interface StorageEstimateBytes {
  usage: number
  quota: number
}

export function getStorageBridge(): StorageBridge | undefined {
  const { storage } = globalThis as { storage?: StorageBridge }
  // In a browser, `storage` could also be a DOM element with that id.
  return typeof storage?.chatClass === 'function' ? storage : undefined
}

export async function storageEstimate(): Promise<StorageEstimateBytes | undefined> {
  try {
    const { usage = 0, quota = 0 } = await navigator.storage.estimate()
    return { usage, quota }
  } catch {
    return undefined
  }
}

/** Whether the browser has granted persistent storage. */
export async function storagePersisted(): Promise<boolean> {
  try {
    return await navigator.storage.persisted()
  } catch {
    return false
  }
}

export async function requestPersistentStorage(): Promise<boolean> {
  try {
    return await navigator.storage.persist()
  } catch {
    return false
  }
}
