import { countWork } from '@/base/counters'
import { logError } from '@/base/errors'
import type { BlobPeer } from '@/protocol/events/blob-frames'
import type { FileMetadataRow } from '@/storage/schema'
import { DownloadCancelledError, DownloadStalledError } from '../transfer/errors'
import { completeCopies } from './complete-copies'
import {
  type DownloadKind,
  type DownloadRequest,
  FileDownload,
  type FileDownloadDeps,
  type OnProgress,
} from './file-download'
import { changeRow, findLiveRow, isInterrupted, NO_DOWNLOAD, type RowChanges } from './file-rows'
import { assembleAndDecrypt } from './stored-chunks'

export interface DownloadOptions {
  /** Lets downloads that the user has asked for go first. */
  background?: boolean | undefined
}

/** Keeps at most one download for each file, and restarts those that stalled or were interrupted. */
export class Downloads {
  readonly #running = new Map<string, FileDownload>()
  /** The files whose rows show a stall, with the kind of download to restart. */
  readonly #stalled = new Map<string, { chatId: string; kind: DownloadKind }>()
  /** How downloads have ended whose rows could not be changed, because the disk is full. */
  readonly #unrecordedEnds = new Map<string, RowChanges>()

  constructor(private readonly deps: FileDownloadDeps) {}

  running(fileId: string): FileDownload | undefined {
    return this.#running.get(fileId)
  }

  /** Returns what the file's row should say about its last download, if that could not be written. */
  unrecordedEndOf(fileId: string): RowChanges | undefined {
    return this.#unrecordedEnds.get(fileId)
  }

  /** Fetches these chunks first if this tab is downloading the file. */
  prioritize(fileId: string, hashes: readonly string[]): void {
    this.running(fileId)?.transfer.onReady((transfer) => transfer.prioritize(fileId, hashes))
  }

  /** Returns the files that are being downloaded or wait to be woken, with their chats. */
  unfinished(): { fileId: string; chatId: string }[] {
    return [
      ...Array.from(this.#running.values(), ({ request }) => request),
      ...Array.from(this.#stalled, ([fileId, { chatId }]) => ({ fileId, chatId })),
    ]
  }

  isStalledIn(chatId: string, fileId: string): boolean {
    return this.#stalled.get(fileId)?.chatId === chatId
  }

  /** Downloads a file and checks its root hash, without keeping the decrypted bytes. */
  async ensureFile(
    fileId: string,
    chatId: string,
    onProgress?: OnProgress,
    { background = false }: DownloadOptions = {},
  ): Promise<void> {
    await this.#wholeFile({ fileId, chatId, kind: 'file', background, onProgress }, false)
  }

  /** Like `ensureFile`, and returns the decrypted file. */
  async downloadFile(
    fileId: string,
    chatId: string,
    onProgress?: OnProgress,
    { background = false }: DownloadOptions = {},
  ): Promise<Blob> {
    const request = { fileId, chatId, kind: 'file', background, onProgress } as const
    const bytes = await this.#wholeFile(request, true)
    if (bytes) return bytes
    // This call joined a running download too late to get its bytes, so read the stored chunks.
    const row = await findLiveRow(this.deps.db, fileId)
    if (!row) throw new Error(`File has been deleted: ${fileId}`)
    return assembleAndDecrypt(this.deps.db, row)
  }

  /** Returns the file's running download, or starts one that only stores its chunks. */
  runningOrChunksOnly(fileId: string, chatId: string, background = false): FileDownload {
    return this.running(fileId) ?? this.#start({ fileId, chatId, kind: 'chunks', background })
  }

  /** Ends the file's download in every tab. Resolves once it has ended in this one. */
  async cancelDownload(fileId: string): Promise<void> {
    const download = this.running(fileId)
    download?.cancel()
    await download?.result.catch(() => {})
    this.#stalled.delete(fileId)
    await changeRow(this.deps.db, fileId, ({ downloadStatus, downloadCancelledAt = 0 }) => {
      if (downloadStatus === 'complete') return undefined
      // Tabs compare these times, so they must rise even if the clock has been set back.
      const cancelledAt = Math.max(Date.now(), downloadCancelledAt + 1)
      return { ...NO_DOWNLOAD, downloadStatus: 'none', downloadCancelledAt: cancelledAt }
    })
  }

  /**
   * Restarts the chats' downloads that a lost connection or a closed page has interrupted. Returns the files
   * whose automatic download has not begun.
   */
  async resumeDownloads(chatIds: readonly string[]): Promise<FileMetadataRow[]> {
    const { db, transfers } = this.deps
    for (const chatId of chatIds) transfers.existing(chatId)?.resendActiveDownloads()
    // One query for all: an account has hundreds of chats, and they reconnect together.
    const rows = await db.fileMetadata
      .where('chatId')
      .anyOf(chatIds)
      .filter((row) => isInterrupted(row) || Boolean(row.awaitsAutoDownload))
      .toArray()
    const idle = rows.filter((row) => isInterrupted(row) && !this.running(row.id))
    if (idle.length) console.log(`[FileService] Продолжаем ${idle.length} загрузок`)
    for (const { id, chatId } of idle) this.restart(id, chatId)
    return rows.filter((row) => !isInterrupted(row))
  }

  wakeStalled(chatId: string, fileId: string, knownHolder?: BlobPeer): void {
    if (!this.isStalledIn(chatId, fileId) || this.running(fileId)) return
    countWork('file.download.woken')
    this.restart(fileId, chatId, knownHolder)
  }

  /**
   * Tries the chat's downloads again once the user is out of the chat, so that they no longer wait for somebody who has
   * the file, and once the user is back. The members may give no sign that would wake them.
   */
  async retryAfterSeatChange(chatId: string): Promise<void> {
    const files = this.unfinished().filter((file) => file.chatId === chatId)
    if (!files.length) return
    const isOut = await this.deps.hasLostAccess(chatId)
    for (const row of await this.deps.db.fileMetadata.bulkGet(files.map(({ fileId }) => fileId)))
      if (row && isOut !== (row.downloadStalled === 'no-seat')) this.noteNewHolder(chatId, row.id)
  }

  /**
   * Wakes a download for a holder whose claim came too late. The new attempt waits for that holder:
   * otherwise the denial of a quicker member would end every attempt in the same way.
   */
  noteLateClaim(chatId: string, fileId: string, holder: BlobPeer): void {
    const wake = () => this.wakeStalled(chatId, fileId, holder)
    const download = this.running(fileId)
    // A download that just stalled counts as running until that is recorded, so let it fail first.
    if (download?.transfer.current) download.result.catch(wake)
    else if (download?.request.chatId === chatId) {
      // It still waits for a lane, and may now overtake the downloads of files that nobody has.
      download.knownHolder = holder
      this.deps.lanes.fill()
    } else wake()
  }

  /** Corrects the reason of a stalled download, if this late denial comes from the sender that it waits for. */
  noteLateDenial(chatId: string, fileId: string): void {
    const { db, denials } = this.deps
    const correct = () =>
      changeRow(db, fileId, (row) => {
        const downloadStalled = denials.correctReason(row.downloadStalled, row)
        return downloadStalled !== row.downloadStalled && { downloadStalled }
      }).catch(logError('[FileService] The reason of a stall was not corrected:'))
    const download = this.running(fileId)
    // The stall may not be recorded yet.
    if (download?.transfer.current) download.result.catch(correct)
    else if (this.isStalledIn(chatId, fileId)) void correct()
  }

  /**
   * Like `wakeStalled`, and also gives a running download another attempt if it stalls now. One that still
   * waits for a lane has not asked anybody yet, so its first request will reach the new holder.
   */
  noteNewHolder(chatId: string, fileId: string): void {
    const download = this.running(fileId)
    if (download?.request.chatId === chatId && download.transfer.current)
      download.retriesAfterStall = true
    this.wakeStalled(chatId, fileId)
  }

  restart(fileId: string, chatId: string, knownHolder?: BlobPeer): void {
    if (this.running(fileId)) return
    const kind = this.#stalled.get(fileId)?.kind ?? 'file'
    const request = { fileId, chatId, kind, background: true, resumes: true, knownHolder }
    this.#start(request).result.catch((error) => {
      if (error instanceof DownloadStalledError || error instanceof DownloadCancelledError) return
      console.error(`[FileService] Загрузка ${fileId} не возобновилась:`, error)
    })
  }

  /** Takes over what any tab has written to a file's row. `row` is undefined if it is gone. */
  noteRow(fileId: string, row: FileMetadataRow | undefined): void {
    const download = this.running(fileId)
    if (!row || download?.isEndedBy(row)) download?.cancel()
    else if (row.downloadStatus === 'complete') download?.takeCopy()
    if (!row?.downloadStalled || row.isDeleted) this.#stalled.delete(fileId)
    else if (!this.#stalled.has(fileId))
      this.#stalled.set(fileId, { chatId: row.chatId, kind: 'file' })
  }

  async #wholeFile(request: DownloadRequest, wantsBytes: boolean): Promise<Blob | undefined> {
    for (;;) {
      const download = this.running(request.fileId) ?? this.#start(request)
      download.background &&= request.background
      this.deps.lanes.fill()
      download.wantsBytes ||= wantsBytes
      const bytes = await download.result
      if (download.isChecked) return bytes
    }
  }

  #start(request: DownloadRequest): FileDownload {
    const { fileId, chatId, kind } = request
    const download = new FileDownload(this.deps, request)
    this.#running.set(fileId, download)
    this.#unrecordedEnds.delete(fileId)
    // These handlers come first, so every caller that awaits the result finds the download gone.
    download.result.then(
      () => {
        this.#running.delete(fileId)
        completeCopies(this.deps, fileId).catch(
          logError('[FileService] The copies of a file were not completed:'),
        )
      },
      (error: unknown) => {
        this.#running.delete(fileId)
        if (download.unrecordedEnd) this.#unrecordedEnds.set(fileId, download.unrecordedEnd)
        if (!(error instanceof DownloadStalledError)) return
        this.#stalled.set(fileId, { chatId, kind })
        if (download.retriesAfterStall) this.wakeStalled(chatId, fileId)
        // The user may have come back while the stall was being recorded.
        else if (error.reason === 'no-seat')
          this.deps
            .hasLostAccess(chatId)
            .then((isOut) => isOut || this.wakeStalled(chatId, fileId))
            .catch(logError('[FileService] A download was not woken:'))
      },
    )
    return download
  }
}
