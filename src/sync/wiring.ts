import { genesisBuilder } from '../protocol/genesis'
import type { ChatDatabase } from '../storage/database'
import { watchTable } from '../storage/watch-table'
import { ChunkHashCache } from './chunks'
import type { SyncOptions } from './context'
import { SyncCoordinator } from './coordinator'
import { createSyncStorageAdapter } from './storage-adapter'

export interface SyncCoordinatorOptions extends Omit<
  SyncOptions,
  'storage' | 'genesisVerifier' | 'chunkHashCache'
> {
  db: ChatDatabase
}

/** History sync over a database. */
export const createSyncCoordinator = (
  { db, ...options }: SyncCoordinatorOptions,
  chunkHashCache = new ChunkHashCache(),
): SyncCoordinator =>
  new SyncCoordinator({
    ...options,
    storage: createSyncStorageAdapter(db),
    genesisVerifier: (genesis, chatId) => genesisBuilder.verify(genesis, chatId),
    chunkHashCache,
  })

/** The page's own digests of days. */
export const chunkHashCache = new ChunkHashCache()

let current: SyncCoordinator | null = null
let stopFollowing: (() => void) | undefined

/** Makes the page's own, in place of an earlier one. */
export function initSyncCoordinator(options: SyncCoordinatorOptions): SyncCoordinator {
  stopFollowing?.()
  // Digests are kept as days are read: to read them all at the start would take longer than it saves.
  stopFollowing = watchTable('chunkCache', (days) => {
    if (days) days.forEach(chunkHashCache.invalidate)
    else chunkHashCache.clear()
  })
  return (current = createSyncCoordinator(options, chunkHashCache))
}

export const getSyncCoordinator = (): SyncCoordinator | null => current
