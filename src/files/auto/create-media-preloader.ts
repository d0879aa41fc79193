/*
 * Connects the preloader to the file service, the storage accounting and the user's settings.
 * Incoming chunks feed a bandwidth tracker that the preloader shares. Settings and limits are read
 * anew at each use, so a change applies without building another preloader.
 */
import { isRecord } from '@/protocol/encoding'
import { DEFAULT_STORAGE_LIMITS } from '@/storage/settings/registry'
import type { FileService } from '../service/file-service'
import type { MediaStorageUsage, StorageLimits } from '../space/media-storage-usage'
import { autoDownloadContextOf } from './auto-download-decision'
import { BandwidthTracker } from './bandwidth-tracker'
import { MediaPreloader } from './media-preloader'

interface Deps {
  files: Pick<
    FileService,
    'ensureFile' | 'getFileMetadata' | 'giveUpAutoDownload' | 'heldElsewhere' | 'onChunkReceived'
  >
  storage: Pick<MediaStorageUsage, 'calculateUsage' | 'autoCleanup'>
  settings: () => Readonly<Record<string, unknown>> | null
  getActiveChatId: () => string
}

/** Creates a preloader that follows the user's settings and lives as long as the file service. */
export function createMediaPreloader(deps: Deps): MediaPreloader {
  const { files, storage, settings, getActiveChatId } = deps
  const tracker = new BandwidthTracker()
  files.onChunkReceived((bytes) => tracker.recordChunk(bytes))

  function limits(): StorageLimits {
    const stored = settings()?.storageLimits
    // Stored limits replace the defaults field by field. A stored value that is not a record adds
    // nothing, because spreading false is empty.
    return { ...DEFAULT_STORAGE_LIMITS, ...(isRecord(stored) && stored) }
  }

  async function getStorageUsage() {
    const limitBytes = limits().maxStorageBytes
    try {
      // With a limit of 0, `&&` stops early: the usage is reported as 0 and is never calculated.
      return { usedBytes: limitBytes && (await storage.calculateUsage()).totalBytes, limitBytes }
    } catch (error) {
      console.error('[MediaPreloader] Занятое место не посчитано — автозагрузка ждёт:', error)
      // Reports the storage as full, so that an unknown usage holds downloads back and cannot lead
      // past the limit.
      return { usedBytes: limitBytes, limitBytes }
    }
  }

  async function runAutoCleanup(): Promise<void> {
    const freed = await storage.autoCleanup(limits(), files.heldElsewhere)
    if (freed) console.log(`[MediaPreloader] Auto-cleanup freed ${freed} bytes`)
  }

  return new MediaPreloader(
    {
      // Called through `files` each time, which keeps `this` intact. The two functions below are
      // handed over detached and must work without it.
      ensureFile: (...args) => files.ensureFile(...args),
      getFileMetadata: files.getFileMetadata,
      giveUpAutoDownload: files.giveUpAutoDownload,
      getContext: () => autoDownloadContextOf(settings()),
      getActiveChatId,
      getStorageUsage,
      runAutoCleanup,
    },
    tracker,
  )
}
