import { errorMessageOf } from '@/base/errors'
import { Listeners } from '@/base/listeners'
import type { FileMetadataRow } from '@/storage/schema'
import type { FileService } from '../service/file-service'
import { COVER_ROLE } from '../service/file-rows'
import {
  type AutoDownloadContext,
  type AutoDownloadDecision,
  autoDownloadDecision,
  autoDownloadFileOf,
  type AutoDownloadRefusal,
} from './auto-download-decision'
import type { BandwidthTracker } from './bandwidth-tracker'
import { PreloadQueue, type PreloadQueueItem } from './preload-queue'

export const MAX_PRELOAD_REFUSALS = 50
/** This many downloads may run without regard to the bandwidth. */
export const MIN_AUTO_BEFORE_CHECK = 2

export interface MediaPreloaderDeps extends Pick<FileService, 'ensureFile' | 'giveUpAutoDownload'> {
  getFileMetadata(fileId: string): Promise<FileMetadataRow | undefined>
  getContext(): AutoDownloadContext
  getActiveChatId(): string | undefined
  /** A limit of 0 means no limit. */
  getStorageUsage(): Promise<{ usedBytes: number; limitBytes: number }>
  runAutoCleanup?(): Promise<unknown>
}

export interface PreloadRefusal {
  fileId: string
  chatId: string
  reason: AutoDownloadRefusal
  size: number
}

export interface PreloaderState {
  queueLength: number
  activeAutoDownloads: number
  activeManualDownloads: number
  bytesPerSecond: number
  saturated: boolean
  paused: boolean
  /** Whether a file was dropped or its download has failed since there was last nothing to do. */
  hasMissed: boolean
  refusals: PreloadRefusal[]
}

interface RunningDownload {
  chatId: string
  /** Until chunks arrive, the measured rate says nothing about this download. */
  hasProgressed: boolean
}

/** Downloads announced files without being asked, as far as the settings and the line allow. */
export class MediaPreloader {
  readonly #queue = new PreloadQueue()
  readonly #running = new Map<string, RunningDownload>()
  readonly #refusals = new Map<string, PreloadRefusal>()
  readonly #changed = new Listeners('[MediaPreloader] A listener failed:')
  #isPaused = false
  #hasMissed = false
  #isDisposed = false

  constructor(
    private readonly deps: MediaPreloaderDeps,
    private readonly tracker: BandwidthTracker,
    private readonly options = { minAutoBeforeCheck: MIN_AUTO_BEFORE_CHECK },
  ) {}

  /** Queues a file that has just been announced, or records why it is not downloaded. */
  evaluateFile(row: FileMetadataRow): void {
    const decision = this.#isDisposed ? undefined : this.#decide(row)
    if (!decision) return
    if (!decision.download) return this.#noteRefusal(row, decision.reason)
    if (this.tracker.isDownloading(row.id)) return
    if (!this.#running.size && !this.queueLength) this.#hasMissed = false
    this.#queue.add(row, this.deps.getActiveChatId())
    this.#advance()
  }

  /** Whether `evaluateFile` would queue the file now. */
  accepts(row: FileMetadataRow): boolean {
    return Boolean(this.#decide(row)?.download)
  }

  /** Queues the files again that were waiting when the page was closed, unless the settings refuse them now. */
  resumeFiles(rows: readonly FileMetadataRow[]): void {
    for (const row of rows) if (this.accepts(row)) this.evaluateFile(row)
  }

  onActiveChatChanged(chatId: string): void {
    this.#queue.reorder(chatId)
    this.#advance()
  }

  /** Drops the queued files that the settings no longer allow on any connection. */
  onSettingsChanged(): void {
    const context = { ...this.deps.getContext(), connection: 'unknown' } as const
    const queued = this.queueLength
    this.#queue.removeWhere(
      ({ mime, size }) =>
        !autoDownloadDecision({ mime, size, state: 'announced', hasBody: true }, context).download,
    )
    if (this.queueLength < queued) this.#hasMissed = true
    this.#advance()
  }

  notifyManualDownloadStarted(fileId: string): void {
    this.tracker.registerDownload(fileId, true)
    this.#queue.removeWhere((item) => item.fileId === fileId)
    this.#emit()
  }

  notifyManualDownloadCompleted(fileId: string): void {
    this.tracker.unregisterDownload(fileId)
    this.#advance()
  }

  /** Running downloads go on. */
  pause(): void {
    this.#isPaused = true
    this.#emit()
  }

  resume(): void {
    this.#isPaused = false
    this.#advance()
  }

  forgetRefusal(fileId: string): void {
    if (this.#refusals.delete(fileId)) this.#emit()
  }

  /** Running downloads go on. */
  dispose(): void {
    this.#isDisposed = this.#isPaused = true
    this.#queue.removeWhere(() => true)
    this.#running.clear()
  }

  // ── State ──

  readonly onStateChange = (listener: () => void) => this.#changed.add(listener)
  readonly getQueueItems = (): PreloadQueueItem[] => [...this.#queue.items]
  readonly getActiveFileIds = (): string[] => this.tracker.getActiveFileIds()

  get queueLength(): number {
    return this.#queue.items.length
  }

  getState(): PreloaderState {
    const { bytesPerSecond, saturated } = this.tracker.getSnapshot()
    return {
      queueLength: this.queueLength,
      activeAutoDownloads: this.tracker.autoDownloadCount,
      activeManualDownloads: this.tracker.manualDownloadCount,
      bytesPerSecond,
      saturated,
      paused: this.#isPaused,
      hasMissed: this.#hasMissed,
      refusals: [...this.#refusals.values()],
    }
  }

  getActivityByChat(): Map<string, { active: number; queued: number }> {
    const activity = new Map<string, { active: number; queued: number }>()
    const countsOf = (chatId: string) =>
      activity.get(chatId) ?? activity.set(chatId, { active: 0, queued: 0 }).get(chatId)!
    for (const { chatId } of this.#running.values()) countsOf(chatId).active++
    for (const { chatId } of this.#queue.items) countsOf(chatId).queued++
    return activity
  }

  /** Returns undefined for the parts of other files and the like, which are never downloaded automatically. */
  #decide(row: FileMetadataRow): AutoDownloadDecision | undefined {
    if (row.role && row.role !== COVER_ROLE) return undefined
    return autoDownloadDecision(autoDownloadFileOf(row), this.deps.getContext())
  }

  #noteRefusal({ id, chatId, mime, size }: FileMetadataRow, reason: AutoDownloadRefusal): void {
    const refusals = this.#refusals
    if (reason === 'already-here' || refusals.has(id)) return
    if (refusals.size >= MAX_PRELOAD_REFUSALS) refusals.delete(refusals.keys().next().value!)
    refusals.set(id, { fileId: id, chatId, reason, size })
    console.log(
      `[Предзагрузка] файл ${id.slice(-8)} не качаем сами: ${reason} (${mime}, ${size} байт, чат ${chatId})`,
    )
    this.#emit()
  }

  #emit(): void {
    if (!this.#isDisposed) this.#changed.emit()
  }

  // ── Downloading ──

  #advance(): void {
    this.#startDownloads()
    this.#emit()
  }

  /** Returns whether any download was started. */
  #startDownloads(): boolean {
    const queued = this.queueLength
    while (!this.#isPaused && this.queueLength && this.#hasRoom())
      void this.#run(this.#queue.take()!)
    return this.queueLength < queued
  }

  #hasRoom(): boolean {
    if (this.#running.size < this.options.minAutoBeforeCheck) return true
    if (![...this.#running.values()].every(({ hasProgressed }) => hasProgressed)) return false
    const { bytesPerSecond, saturated } = this.tracker.getSnapshot()
    return bytesPerSecond > 0 && !saturated
  }

  async #run(item: PreloadQueueItem): Promise<void> {
    const { fileId, chatId } = item
    const download = { chatId, hasProgressed: false }
    this.tracker.registerDownload(fileId, false)
    this.#running.set(fileId, download)
    let heldAtStart: number | undefined
    try {
      await this.#download(item, (held) => {
        if (held <= (heldAtStart ??= held)) return
        download.hasProgressed = true
        if (this.#startDownloads()) this.#emit()
      })
    } catch (error) {
      this.#hasMissed = true
      console.warn(`[MediaPreloader] Auto-download failed for ${fileId}:`, errorMessageOf(error))
    }
    this.tracker.unregisterDownload(fileId)
    this.#running.delete(fileId)
    this.#advance()
  }

  async #download(item: PreloadQueueItem, onProgress: (held: number) => void): Promise<void> {
    const { fileId, chatId, size } = item
    const { usedBytes, limitBytes } = await this.deps.getStorageUsage()
    if (limitBytes > 0 && usedBytes + size > limitBytes) {
      this.#hasMissed = true
      console.log(`[MediaPreloader] Skipping ${fileId}: storage limit would be exceeded`)
      // Otherwise each reconnection would measure the storage again for each of these files.
      await this.deps.giveUpAutoDownload(fileId)
      return
    }
    const row = await this.deps.getFileMetadata(fileId)
    if (!row || row.isDeleted || row.downloadStatus === 'complete') return
    // The user may have fetched and cancelled it in another tab, where it was queued too.
    if (row.downloadCancelledAt) return
    // The device may have left the Wi-Fi on which the file was queued.
    const decision = autoDownloadDecision(autoDownloadFileOf(row), this.deps.getContext())
    if (!decision.download) {
      this.#hasMissed = true
      return this.#noteRefusal(row, decision.reason)
    }
    await this.deps.ensureFile(fileId, chatId, onProgress, { background: true })
    this.deps.runAutoCleanup?.().catch((error: unknown) => {
      console.warn('[MediaPreloader] Auto-cleanup failed:', errorMessageOf(error))
    })
  }
}
