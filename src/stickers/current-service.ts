import { combineStops } from '@/base/combine-stops'
import { ValueLatch } from '@/base/latch'
import { watchTable } from '@/storage/db/watch-table'
import type { InstalledPack, StickerPackService } from './service/sticker-pack-service'

const latch = new ValueLatch<StickerPackService>()

/** Makes a service the page's own, and wakes those who wait for it. */
export const initStickerPackService = (service: StickerPackService): void => latch.set(service)

export function getStickerPackService(): StickerPackService {
  if (latch.current) return latch.current
  throw new Error('StickerPackService not initialized. Call initStickerPackService() first.')
}

export const whenStickerPackService = (): Promise<StickerPackService> => latch.when()

/** Returns the installed packs, once the engine has started. */
export const installedStickerPacks = async (): Promise<InstalledPack[]> =>
  (await whenStickerPackService()).getInstalledPacks()

/** The tables from which the installed packs are read. */
const PACK_TABLES = ['stickerPacks', 'collectionValues', 'fileMetadata']

/** Calls the listener whenever the installed packs may have changed. Returns a stop function. */
export const onStickerPacksChanged = (listener: () => void): (() => void) =>
  combineStops(...PACK_TABLES.map((table) => watchTable(table, () => listener())))
