import { ValueLatch } from '@/base/latch'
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
