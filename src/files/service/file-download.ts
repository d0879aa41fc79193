import { errorMessageOf, logError } from '@/base/errors'
import { ValueLatch } from '@/base/latch'
import type { Listeners } from '@/base/listeners'
import { acquireTabLock, type ReleaseLock, tryTabLock } from '@/platform/tabs/tab-locks'
import type { BlobPeer } from '@/protocol/events/blob-frames'
import { DiskFullError } from '@/storage/chunk-store'
import { isQuotaError } from '@/storage/cleanup/quota'
import type { FileMetadataRow } from '@/storage/schema'
import type { BlobTransfer } from '../transfer/blob-transfer'
import { DownloadCancelledError, DownloadStalledError } from '../transfer/errors'
import type { ChatTransfers } from './chat-transfers'
import { chunkAdmission } from './chunk-admission'
import type { ChunkPins } from './chunk-pins'
import type { Denials } from './denials'
import type { FileServiceDeps } from './deps'
import type { DownloadLanes } from './download-lanes'
import {
  changeRow,
  completeState,
  findLiveRow,
  findRowInChat,
  isAnnouncedHere,
  isInterrupted,
  NO_DOWNLOAD,
  type RowChanges,
  runningState,
} from './file-rows'
import { type PassableDeps, recordPassable } from './passable-chunks'
import {
  assembleAndDecrypt,
  countHeldChunks,
  dropUnusedChunks,
  verifyStoredFile,
} from './stored-chunks'

export const PROGRESS_WRITE_MS = 500

/** "file" takes a lane and checks the root hash. "chunks" only stores the chunks, for streaming. */
export type DownloadKind = 'file' | 'chunks'
export type OnProgress = (received: number, total: number) => void

export interface FileDownloadDeps
  extends PassableDeps, Pick<FileServiceDeps, 'makeRoom' | 'hasLostAccess'> {
  pins: ChunkPins
  lanes: DownloadLanes
  transfers: ChatTransfers
  denials: Denials
  bytesReceived: Listeners<[bytes: number]>
}

export interface DownloadRequest {
  fileId: string
  chatId: string
  kind: DownloadKind
  background: boolean
  /** Continues an interrupted download. Does nothing if it has ended by the time it may run. */
  resumes?: boolean
  /** The peer whose claim has woken this download. */
  knownHolder?: BlobPeer | undefined
  onProgress?: OnProgress | undefined
}

/** Names the lock that a tab holds while it downloads a file. */
export const downloadLockName = (databaseName: string, fileId: string): string =>
  `kiv-download:${databaseName}:${fileId}`

/** One download of one file, from its wait for a lane to the last write of its row. */
export class FileDownload {
  /** Resolves to the decrypted file if `wantsBytes` was set before this tab began the root hash check. */
  readonly result: Promise<Blob | undefined>
  /** Set once this tab is fetching the chunks. */
  readonly transfer = new ValueLatch<BlobTransfer>()
  background: boolean
  knownHolder: BlobPeer | undefined
  hasReceived = false
  wantsBytes = false
  /** Whether the file has passed its root hash check, or another tab has completed it. */
  isChecked = false
  /** Set if a holder may have appeared meanwhile, so that a stall is worth another attempt. */
  retriesAfterStall = false
  /** How this download has failed, if the disk was too full to write that to the row. */
  unrecordedEnd: RowChanges | undefined

  readonly #startedAt = Date.now()
  /** The row's `downloadCancelledAt` when this download began. A greater one ends it. */
  #cancelledBefore = Infinity
  readonly #abort = new AbortController()
  #needsLane: boolean
  #releaseLock: ReleaseLock | undefined
  /** Set once the file has arrived in another chat. Its chunks then do not show that anybody in this one has it. */
  #isCompletedByCopy = false

  constructor(
    private readonly deps: FileDownloadDeps,
    readonly request: DownloadRequest,
  ) {
    this.background = request.background
    this.knownHolder = request.knownHolder
    this.#needsLane = request.kind === 'file'
    this.result = this.#runInOneTab()
  }

  /** A resumed download whose holder has answered need not wait behind those of files that nobody has. */
  get mayLackHolder(): boolean {
    return Boolean(this.request.resumes && !this.knownHolder)
  }

  cancel(): void {
    const { fileId } = this.request
    this.#abort.abort(new DownloadCancelledError(fileId))
    this.transfer.current?.cancelDownload(fileId)
  }

  /** Call when the row is complete, which it also is once the file has arrived in another chat. */
  takeCopy(): void {
    this.#isCompletedByCopy = true
    this.transfer.onReady((transfer) => {
      transfer
        .takeStored(this.request.fileId)
        .catch(logError('[FileService] Stored chunks were not taken over:'))
    })
  }

  /** Stops, and leaves the file to the other tabs at once, as a closing tab does. */
  abandon(): void {
    this.cancel()
    this.#releaseLock?.()
  }

  /** Starts without a lane, because somebody is waiting for some of the chunks. */
  skipQueue(): void {
    this.#needsLane = false
    this.deps.lanes.exempt(this)
  }

  /** Whether the row shows that the file was deleted or this download cancelled, in any tab. */
  isEndedBy({ isDeleted, downloadCancelledAt = 0 }: FileMetadataRow): boolean {
    return isDeleted || downloadCancelledAt > this.#cancelledBefore
  }

  async #runInOneTab(): Promise<Blob | undefined> {
    const begun = await this.deps.db.fileMetadata.get(this.request.fileId)
    this.#cancelledBefore = begun?.downloadCancelledAt ?? 0
    const { signal } = this.#abort
    const lockName = downloadLockName(this.deps.db.name, this.request.fileId)
    for (;;) {
      const releaseLane = this.#needsLane ? await this.deps.lanes.take(this, signal) : undefined
      this.#releaseLock = await tryTabLock(lockName)
      try {
        if (this.#releaseLock) return await this.#attempt()
      } finally {
        this.#releaseLock?.()
        releaseLane?.()
      }
      // Another attempt would show the complete file as arriving again while it is checked.
      this.isChecked = await this.#isCompletedByOtherTab(lockName)
      if (this.isChecked) return undefined
    }
  }

  /**
   * Waits until the other tab's download has ended. Shares its stall or failure: two tabs that retried in
   * turn would never stop.
   */
  async #isCompletedByOtherTab(lockName: string): Promise<boolean> {
    const release = await acquireTabLock(lockName, this.#abort.signal)
    release()
    const { id, downloadStatus, downloadStalled, downloadError } = await this.#requireRow()
    if (downloadStalled) throw new DownloadStalledError(id, downloadStalled)
    if (downloadError) throw new Error(downloadError)
    return downloadStatus === 'complete'
  }

  async #requireRow(): Promise<FileMetadataRow> {
    const { fileId, chatId } = this.request
    const row = await findRowInChat(this.deps.db, fileId, chatId)
    this.#abort.signal.throwIfAborted()
    if (!row) throw new Error(`File metadata not found: ${fileId}`)
    if (row.isDeleted) throw new Error(`File has been deleted: ${fileId}`)
    if (!row.ek) throw new Error(`Описание файла ${fileId} без тела: есть только миниатюра`)
    if (this.isEndedBy(row)) throw new DownloadCancelledError(fileId)
    return row
  }

  async #attempt(): Promise<Blob | undefined> {
    const { db, pins } = this.deps
    const row = await this.#requireRow()
    if (this.request.resumes && !isInterrupted(row)) return undefined
    const unpin = pins.pin(new Set(row.chunks))
    try {
      const hasFetched = await this.#fetch(row)
      const bytes = await this.#check(row)
      const isRecorded = await this.#write({
        ...NO_DOWNLOAD,
        ...completeState(row),
        ...(hasFetched &&
          !this.#isCompletedByCopy &&
          isAnnouncedHere(row) && { isHeldElsewhere: true }),
      }).catch((error: unknown) => {
        // The caller handles a `DiskFullError` by deleting some of the file's chunks, so that the failure
        // can be recorded. Chunks that were here before may belong to another complete file.
        const isFull = hasFetched && isQuotaError(error)
        throw isFull ? new DiskFullError(row.chunks.at(-1)!, { cause: error }) : error
      })
      if (!isRecorded) throw new DownloadCancelledError(row.id)
      unpin()
      return bytes
    } catch (error) {
      unpin()
      await this.#recordFailure(row, error).catch(
        logError('[FileService] The end of a download was not recorded:'),
      )
      // The deletion could not drop the chunks that were pinned or still arriving.
      if (!(await findLiveRow(db, row.id))) await dropUnusedChunks(this.deps, row.chunks)
      throw error
    }
  }

  /** Returns whether any chunk was missing. */
  async #fetch(row: FileMetadataRow): Promise<boolean> {
    const { id, chatId, chunks, senderDid } = row
    const [held, transfer] = await Promise.all([
      countHeldChunks(this.deps.db, row),
      this.deps.transfers.open(chatId),
    ])
    // Nobody would answer. A member who is let in again is woken like after any other stall.
    if (held < chunks.length && (await this.deps.hasLostAccess(chatId)))
      throw new DownloadStalledError(id, 'no-seat')
    // A background retry leaves the stall on show until a chunk arrives, so the row does not flicker.
    const isDeferred = this.background && Boolean(row.downloadStalled)
    if (!isDeferred) {
      await this.#write(runningState(held))
      this.#log(`downloadFile: set partial, ${chunks.length} chunks needed (${held} already have)`)
    }
    // Records that these chunks may be served in this chat too. That is decided by whether the sender is
    // still a member of the chat that they came from, so it cannot wait until somebody requests them.
    if (held) await recordPassable(this.deps, row)
    // This device does not answer itself, and a former member does not answer any more. The download must
    // not claim to wait for either.
    const canAnswer = !isAnnouncedHere(row) && (await this.deps.mayRead(senderDid, chatId))
    const { signal } = this.#abort
    signal.throwIfAborted()
    const stored = transfer.startDownload(id, chunks, {
      senderDid: canAnswer ? senderDid : undefined,
      knownHolder: this.knownHolder,
      onProgress: this.#progressRecorder(row, held, isDeferred),
      beforeStore: chunkAdmission(this.deps, row, chunks.length - held, signal),
    })
    this.transfer.set(transfer)
    await stored.catch((error: unknown) => {
      if (!(error instanceof DownloadStalledError)) throw error
      throw new DownloadStalledError(id, this.deps.denials.correctReason(error.reason, row))
    })
    return held < chunks.length
  }

  #progressRecorder(row: FileMetadataRow, held: number, isDeferred: boolean): OnProgress {
    const { kind, onProgress } = this.request
    let reported = held
    let writtenAt = isDeferred ? -Infinity : performance.now()
    return (received, total) => {
      onProgress?.(received, total)
      // The row is complete already, and what has come through another chat was counted there.
      if (received <= reported || this.#isCompletedByCopy) return
      this.hasReceived = true
      if (kind === 'file') this.deps.bytesReceived.emit((received - reported) * row.chunkSize)
      reported = received
      if (performance.now() - writtenAt < PROGRESS_WRITE_MS) return
      writtenAt = performance.now()
      this.#log(`progress: ${received}/${total} → writing to DB`)
      this.#write(runningState(received)).catch(
        logError('[FileService] Progress was not recorded:'),
      )
    }
  }

  async #check(row: FileMetadataRow): Promise<Blob | undefined> {
    if (this.request.kind === 'chunks') return undefined
    this.#log('download complete, decrypting...')
    const { signal } = this.#abort
    const check = this.wantsBytes ? assembleAndDecrypt : verifyStoredFile
    const bytes = await check(this.deps.db, row, signal)
    this.isChecked = true
    return bytes
  }

  async #recordFailure(row: FileMetadataRow, error: unknown): Promise<void> {
    // The canceller resets the row.
    if (error instanceof DownloadCancelledError) return
    const reason = error instanceof DownloadStalledError ? error.reason : undefined
    if (reason)
      console.log(`[FileService] Загрузка ${row.id} ждёт (${reason}): проснётся по событию`)
    else if (this.request.kind === 'file') console.error('[FileService] download failed:', error)
    else console.error('[FileService] Качание кусков прервано:', error)
    const { db } = this.deps
    const end = {
      ...NO_DOWNLOAD,
      downloadStatus: 'none',
      downloadStalled: reason,
      downloadError: errorMessageOf(error) ?? 'Download failed',
    } as const
    const record = async () =>
      this.#write({ ...end, downloadedChunks: await countHeldChunks(db, row) })
    // Storage may be over its limit by more than one chunk.
    for (let dropped = 1; ; dropped *= 2) {
      try {
        await record()
        return
      } catch (writeError) {
        const isFull = error instanceof DiskFullError && isQuotaError(writeError)
        const held = isFull ? await db.fileChunks.filterAvailable(row.chunks) : []
        if (!held.length) {
          this.unrecordedEnd = end
          throw writeError
        }
        // The disk is too full even to update the row, which would show a running download forever.
        await db.fileChunks.delete(held.slice(-dropped))
      }
    }
  }

  /** Returns false, and writes nothing, if this download has been ended. */
  #write(changes: RowChanges): Promise<boolean> {
    return changeRow(this.deps.db, this.request.fileId, (row) => !this.isEndedBy(row) && changes)
  }

  #log(message: string): void {
    console.log(`[FileService] +${Date.now() - this.#startedAt}ms ${message}`)
  }
}
