import { genesisBuilder } from '@/protocol/events/genesis'
import type { ChatDatabase } from '@/storage/database'
import { watchTable } from '@/storage/db/watch-table'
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

let current: SyncCoordinator | null = null
let stopFollowing: (() => void) | undefined

/** Makes the page's own over its database, in place of an earlier one. */
export function initSyncCoordinator({ db, ...options }: SyncCoordinatorOptions): SyncCoordinator {
  const chunkHashCache = new ChunkHashCache()
  stopFollowing?.()
  // Digests are kept as days are read: to read them all at the start would take longer than it saves.
  stopFollowing = watchTable('chunkCache', (days) => {
    if (days) days.forEach(chunkHashCache.invalidate)
    else chunkHashCache.clear()
  })
  return (current = new SyncCoordinator({
    ...options,
    storage: createSyncStorageAdapter(db),
    genesisVerifier: (genesis, chatId) => genesisBuilder.verify(genesis, chatId),
    chunkHashCache,
  }))
}

export const getSyncCoordinator = (): SyncCoordinator | null => current
