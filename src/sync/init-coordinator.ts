import { genesisBuilder } from '@/protocol/events/genesis'
import type { ChatDatabase } from '@/storage/database'
import { watchTable } from '@/storage/db/watch-table'
import { ChunkHashCache } from './chunks/chunks'
import type { SyncCoordinatorDeps } from './sync-context'
import { SyncCoordinator } from './coordinator'
import { createSyncStorageAdapter } from './storage/storage-adapter'

export interface SyncCoordinatorOptions extends Omit<
  SyncCoordinatorDeps,
  'storage' | 'genesisVerifier' | 'chunkHashCache'
> {
  db: ChatDatabase
}

let current: SyncCoordinator | null = null
let stopFollowing: (() => void) | undefined

/** Creates the page's sync coordinator on the given database, replacing any earlier one. */
export function initSyncCoordinator({ db, ...options }: SyncCoordinatorOptions): SyncCoordinator {
  const chunkHashCache = new ChunkHashCache()
  const coordinator = new SyncCoordinator({
    ...options,
    storage: createSyncStorageAdapter(db),
    genesisVerifier: (genesis, chatId) => genesisBuilder.verify(genesis, chatId),
    chunkHashCache,
  })
  stopFollowing?.()
  // The cache fills lazily as days are read. Preloading it at start-up would cost more than it
  // saves.
  stopFollowing = watchTable(
    'chunkCache',
    (days) => {
      if (!days) return chunkHashCache.clear()
      days.forEach(chunkHashCache.invalidate)
      coordinator.noteChangedDays(days)
    },
    db.name,
  )
  return (current = coordinator)
}

export const getSyncCoordinator = (): SyncCoordinator | null => current
