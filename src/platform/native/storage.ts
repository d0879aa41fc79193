import { shellGlobal } from './plugins'

/** The desktop shell's own account of the chunks and copies that it stores. Sizes are in bytes. */
export interface StorageBridge {
  usage(): Promise<ShellStorageUsage>
  /** Returns, by chat, the size of the chunks that may have no copy elsewhere. */
  onlyHere(): Promise<{ chat: string; bytes: number }[]>
  /** Frees space by evicting chunks one `ChatClass` at a time, stopping after the class `upTo`. */
  reclaim(bytes: number, upTo: number): Promise<{ freed: number; short: number }>
  budget(bytes: number | null): unknown
  chatClass(chat: string, chatClass: number): unknown
  retention(chat: string, rule: { forever?: true; days?: number }): unknown
}

export interface ShellStorageUsage {
  total: number
  /** The size of the chunks, by chat class. */
  byClass: Record<number, { bytes: number }>
  free?: number | null
  budget?: number | null
  copies: { bytes: number; count: number }
  chunks: { bytes: number; count: number }
  heldForever?: { chat: string; bytes: number }[]
}

/** Storage usage and quota, in bytes. */
export interface StorageEstimateBytes {
  usage: number
  quota: number
}

export const getStorageBridge = () => shellGlobal<StorageBridge>('storage', 'chatClass')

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
