/** What a shell that keeps file chunks itself is told of the chats they belong to. */
export interface StorageBridge {
  chatClass(chat: string, chatClass: number): unknown
  retention(chat: string, rule: { forever?: true; days?: number }): unknown
}

/** Bytes. */
export interface StorageEstimateBytes {
  usage: number
  quota: number
}

export function getStorageBridge(): StorageBridge | undefined {
  const { storage } = globalThis as { storage?: StorageBridge }
  // In a browser, an element of the page may have this name.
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

/** Whether the browser promised not to clear the page's storage. */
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
