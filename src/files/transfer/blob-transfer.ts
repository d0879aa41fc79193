import { ConcurrencyLimiter } from '@/base/limiter'
import type { BlobFrame, BlobPeer } from '@/protocol/events/blob-frames'
import { ChunkServer } from './chunk-server'
import type { BlobTransferDeps } from './deps'
import { Download, type DownloadOptions } from './download'
import { DownloadCancelledError } from './errors'
import type { Holder } from './holders'
import { postFrame } from './peers'
import { Reminders } from './reminders'

/** Moves file chunks between the members of one chat: fetches what we lack, serves what we hold. */
export class BlobTransfer {
  readonly #downloads = new Map<string, Download>()
  readonly #arrivals = new ConcurrencyLimiter(1)
  readonly #server: ChunkServer
  readonly #reminders: Reminders

  constructor(private readonly deps: BlobTransferDeps) {
    this.#server = new ChunkServer({ ...deps, isDownloading: (id) => this.isDownloading(id) })
    this.#reminders = new Reminders(deps)
  }

  /**
   * Resolves when every chunk is stored. Rejects with `DownloadStalledError`,
   * `DownloadCancelledError`, or the error that kept a chunk from being stored. A second call for
   * the same file joins the first, and only adds its progress callback.
   */
  startDownload(
    fileId: string,
    chunks: readonly string[],
    options: DownloadOptions = {},
  ): Promise<void> {
    this.#reminders.stop(fileId)
    const deps = {
      ...this.deps,
      arrivals: this.#arrivals,
      onEnd: () => this.#downloads.delete(fileId),
      onDenied: (missing: string[]) => this.#reminders.start(fileId, missing),
    }
    const download = this.#downloads.get(fileId) ?? new Download(deps, fileId, chunks, options)
    this.#downloads.set(fileId, download)
    if (options.onProgress) download.progressListeners.add(options.onProgress)
    return download.result
  }

  /** Asks for these chunks ahead of the others. Returns false if the file is not being fetched. */
  prioritize(fileId: string, hashes: readonly string[]): boolean {
    this.#downloads.get(fileId)?.prioritize(hashes)
    return this.isDownloading(fileId)
  }

  /** Lets a running download take over the chunks that another one has stored. */
  async takeStored(fileId: string): Promise<void> {
    await this.#downloads.get(fileId)?.takeStored()
  }

  /** Resolves when a running download has stored these chunks. */
  async whenStored(fileId: string, hashes: readonly string[], timeoutMs?: number): Promise<void> {
    const download = this.#downloads.get(fileId)
    if (!download) throw new Error(`whenStored: no download of ${fileId}`)
    return download.whenStored(hashes, timeoutMs)
  }

  cancelDownload(fileId: string): void {
    this.#downloads.get(fileId)?.cancel()
  }

  /** Tells the chat that we hold the whole file, although we did not fetch it there. */
  announceComplete(fileId: string): void {
    postFrame(this.deps, fileId, { kind: 'complete' })
  }

  isDownloading(fileId: string): boolean {
    return this.#downloads.has(fileId)
  }

  getDownloadProgress(fileId: string): { received: number; total: number } | null {
    return this.#downloads.get(fileId)?.progress ?? null
  }

  /** Returns "idle-holder" while a running download's holders answer but do not send. */
  liveStallOf(fileId: string): 'idle-holder' | undefined {
    return this.#downloads.get(fileId)?.hasIdleHolders ? 'idle-holder' : undefined
  }

  holdersOf(fileId: string): Holder[] {
    return this.#downloads.get(fileId)?.holders.list() ?? []
  }

  /** Whether a frame comes from this device: an echo, or another tab's frame. */
  isSelfMessage({ did, device }: BlobPeer): boolean {
    const { myDid, instanceId } = this.deps
    return did === myDid && (!instanceId || device === instanceId)
  }

  /** Handles a frame of this chat. Callers await it, so that chunks are decoded one at a time. */
  async handleFrame(frame: BlobFrame): Promise<void> {
    if (this.isSelfMessage(frame.sender)) return
    const download = this.#downloads.get(frame.fileId)
    switch (frame.kind) {
      case 'request':
      case 'beacon':
        return this.#server.serve(frame)
      case 'complete':
        return this.#server.handleBlobComplete(frame)
      case 'claim':
        return download?.handleBlobSendClaim(frame)
      case 'not-held':
        return download?.handleBlobNotHeld(frame)
      case 'chunk':
        return download?.handleBlobResponse(frame)
    }
  }

  /** Call when the chat's relay connection is back. */
  resendActiveDownloads(): void {
    this.#server.endAllSessions()
    for (const download of this.#downloads.values()) download.resend()
  }

  dispose(): void {
    for (const [fileId, download] of this.#downloads)
      download.fail(new DownloadCancelledError(fileId, 'BlobTransfer disposed'))
    this.#reminders.stopAll()
    this.#server.dispose()
  }
}
