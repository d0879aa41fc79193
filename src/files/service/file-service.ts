/*
 * Gathers the sending, receiving, downloading and deleting of files behind one object. A factory
 * builds the collaborators once for each service, and the same pins, lanes, transfers and listener
 * lists reach both the long-lived objects and the functions of the neighbouring modules, which is
 * how these share state. Calls mostly pass straight through, either with that context put in front
 * of their arguments or to one collaborator, while the queries shape file rows for callers.
 * Following the rows starts with construction, so a service that is no longer needed has to be
 * disposed of.
 */
import { Listeners } from '@/base/listeners'
import { isFilePartRole } from '@/protocol/events/file-info'
import type { FileMetadataRow } from '@/storage/schema'
import type { AssemblyPlan, StreamPlan } from '../shell/types'
import { newFileId } from './send/announce-file'
import * as events from './apply-file-events'
import { ChatTransfers } from './chat-transfers'
import { ChunkPins } from './chunk-pins'
import * as deletion from './delete-file'
import { DeletedChunks } from './deleted-chunks'
import { Denials } from './denials'
import type { FileServiceDeps } from './deps'
import { DownloadLanes } from './download-lanes'
import { Downloads } from './downloads'
import * as info from './edit-file-info'
import { bodyOf, findLiveRow } from './file-rows'
import { followFileRows } from './follow-file-rows'
import { FullInfoLoader } from './full-info-loader'
import { OtherHolders } from './other-holders'
import * as peers from './peer-activity'
import * as ranges from './range-reads'
import * as reannouncing from './send/reannounce-file'
import { sendFile } from './send/send-file'
import { assembleAndDecrypt } from './stored-chunks'
import { UnsentChunks } from './send/unsent-chunks'
import { WantedChunksChannel } from './wanted-chunks'

const LISTENER_FAILED = '[FileService] Слушатель файла упал:'

/**
 * Builds in two stages, because the later objects need the earlier ones. Those given `shared`
 * can't reach `downloads` or one another through it, since these are added only to the returned
 * copy. Both objects still point to the same instances.
 */
function createContext(deps: FileServiceDeps) {
  const shared = {
    ...deps,
    pins: new ChunkPins(),
    lanes: new DownloadLanes(),
    transfers: new ChatTransfers(deps),
    otherHolders: new OtherHolders(deps),
    denials: new Denials(),
    fileAdded: new Listeners<[chatId: string, fileId: string, name: string]>(LISTENER_FAILED),
    blobsDeleted: new Listeners<[fileId: string]>(LISTENER_FAILED),
    bytesReceived: new Listeners<[bytes: number]>(LISTENER_FAILED),
  }
  const downloads = new Downloads(shared)
  const unsent = new UnsentChunks(shared)
  // The channel takes the database's name, so tabs with the same database use the same one. What
  // arrives there reorders this tab's own downloads, which therefore have to exist first.
  const otherTabs = new WantedChunksChannel(deps.db.name, (fileId, hashes) =>
    downloads.prioritize(fileId, hashes),
  )
  const fullInfo = new FullInfoLoader(deps.db, downloads)
  const deletedChunks = new DeletedChunks(shared)
  return { ...shared, downloads, unsent, otherTabs, fullInfo, deletedChunks }
}

/**
 * Derived from the factory, so that a collaborator added to its result is known here without a
 * second declaration.
 */
type Context = ReturnType<typeof createContext>

/** Sends, receives, downloads and deletes the files of all chats. A thin facade. */
export class FileService {
  /**
   * Assigned in the constructor body, after the initialisers of all the fields below have run.
   * Those may therefore read it inside a function, but not while they are being set up.
   */
  readonly #context: Context
  readonly #stopFollowingRows: () => void

  constructor(deps: FileServiceDeps) {
    this.#context = createContext(deps)
    // Needs the finished context, because a changed row can at once reach `downloads` and
    // `blobsDeleted`.
    this.#stopFollowingRows = followFileRows(this.#context)
  }

  // ── Sending ──
  readonly newFileId = this.#method(newFileId)
  readonly sendFile = this.#method(sendFile)
  readonly sendStickerAsFile = this.#method(reannouncing.sendStickerAsFile)
  readonly reannounceFile = this.#method(reannouncing.reannounceFile)
  readonly publishInfoBlocks = this.#method(info.publishInfoBlocks)
  readonly publishPartLinks = this.#method(info.publishPartLinks)
  readonly editFileInfo = this.#method(info.editFileInfo)
  readonly attachPart = this.#method(info.attachPart)
  readonly sendFileDeleted = this.#method(deletion.sendFileDeleted)
  /**
   * An arrow function finds the collaborator at the time of the call and keeps it as `this`. A
   * direct reference to its method would do neither.
   */
  readonly sweepUnsentChunks = () => this.#context.unsent.sweep()

  // ── Receiving ──
  readonly handleFileAdded = this.#method(events.handleFileAdded)
  readonly handleFileInfo = this.#method(events.handleFileInfo)
  readonly handleFileDeleted = this.#method(events.handleFileDeleted)
  readonly handleBlobFrame = this.#method(peers.handleBlobFrame)
  readonly holderMayHaveAppeared = this.#method(peers.holderMayHaveAppeared)
  readonly handlePeerSync = this.#method(peers.handlePeerSync)

  // ── Downloading ──
  readonly downloadFile: Downloads['downloadFile'] = (...args) =>
    this.#context.downloads.downloadFile(...args)
  readonly ensureFile: Downloads['ensureFile'] = (...args) =>
    this.#context.downloads.ensureFile(...args)
  readonly ensureChunkDownload = this.#method(ranges.ensureChunkDownload)
  readonly fetchChunks = this.#method(ranges.fetchChunks)
  readonly openRangeReader = this.#method(ranges.openRangeReader)
  readonly cancelDownload = (fileId: string) => this.#context.downloads.cancelDownload(fileId)
  readonly resumeDownloads = (chatIds: readonly string[]) =>
    this.#context.downloads.resumeDownloads(chatIds)
  readonly retryAfterSeatChange = (chatId: string) =>
    this.#context.downloads.retryAfterSeatChange(chatId)
  /** Keeps the next start from queueing the file again for its automatic download. */
  readonly giveUpAutoDownload = async (fileId: string): Promise<void> => {
    // Touches this one field, so a download that is already running keeps its state and its count
    // of chunks.
    await this.#context.db.fileMetadata.update(fileId, { awaitsAutoDownload: undefined })
  }
  readonly deleteFileBlobs = this.#method(deletion.deleteFileBlobs)

  // ── Queries ──
  readonly getFileMetadata = (fileId: string) => this.#context.db.fileMetadata.get(fileId)
  readonly fullFileInfo = (chatId: string, fileId: string) =>
    this.#context.fullInfo.fullFileInfo(chatId, fileId)
  readonly assembleAndDecrypt = (row: FileMetadataRow) => assembleAndDecrypt(this.#context.db, row)
  readonly availableChunks = (hashes: readonly string[]) =>
    this.#context.db.fileChunks.filterAvailable(hashes)
  /** Whether a running send or download uses the chunk. */
  readonly isPinned = (hash: string): boolean => this.#context.pins.has(hash)
  readonly heldElsewhere: OtherHolders['heldElsewhere'] = (...args) =>
    this.#context.otherHolders.heldElsewhere(...args)
  readonly downloadLanesState = () => this.#context.lanes.state
  /**
   * Undefined when this tab isn't downloading the file or the download has no transfer at the
   * moment, even if another tab is busy with it.
   */
  readonly getDownloadProgress = (fileId: string) =>
    this.#context.downloads.running(fileId)?.transfer.current?.getDownloadProgress(fileId) ??
    undefined
  readonly unrecordedEndOf = (fileId: string) => this.#context.downloads.unrecordedEndOf(fileId)
  readonly liveStallOf = (chatId: string, fileId: string) =>
    this.#context.transfers.existing(chatId)?.liveStallOf(fileId)

  /**
   * Gives an empty list for a chat without transfers. The `device` key is left out when there is
   * none: `{ did: 'a', claimed: 3 }` becomes `{ id: 'a', claimed: 3 }`.
   */
  holdersOf(chatId: string, fileId: string): { id: string; device?: string; claimed: number }[] {
    const holders = this.#context.transfers.existing(chatId)?.holdersOf(fileId) ?? []
    return holders.map(({ did, device, claimed }) => ({
      id: did,
      ...(device && { device }),
      claimed,
    }))
  }

  /**
   * Goes by the recorded status and doesn't look for the chunks themselves. A partial download and
   * an unknown id both give false.
   */
  async isFileAvailable(fileId: string): Promise<boolean> {
    return (await this.getFileMetadata(fileId))?.downloadStatus === 'complete'
  }

  async getChatFiles(chatId: string, { includeParts = false } = {}): Promise<FileMetadataRow[]> {
    // A filter inside the query would read the rows one by one, which is several times slower.
    const rows = await this.#context.db.fileMetadata.where({ chatId }).toArray()
    // Drops tombstones too, since they are rows marked as deleted.
    return rows.filter(
      ({ isDeleted, role }) => !isDeleted && (includeParts || !isFilePartRole(role)),
    )
  }

  /** Returns what a shell needs to stream a file. Undefined if it is unknown, deleted or bodiless. */
  readonly streamPlan = async (fileId: string): Promise<StreamPlan | undefined> => {
    const row = await findLiveRow(this.#context.db, fileId)
    // A plan doesn't mean that the chunks are here: a file with status 'none' gets one as well.
    // Copying named fields keeps the rest of the row, such as its sender, out of the plan.
    return row?.ek ? { ...bodyOf(row), size: row.size, mime: row.mime } : undefined
  }

  /**
   * The same conditions as for streaming, without `chunkSize` and `mime`.
   */
  readonly assemblyPlan = async (fileId: string): Promise<AssemblyPlan | undefined> => {
    const plan = await this.streamPlan(fileId)
    return (
      plan && { chunks: plan.chunks, ek: plan.ek, iv: plan.iv, hash: plan.hash, size: plan.size }
    )
  }

  // ── Listeners. Each method returns a function that removes its listener. ──

  /** Reports each announced file that is not a cover, a part or an avatar picture. */
  onFileAdded(listener: (chatId: string, fileId: string, name: string) => void): () => void {
    return this.#context.fileAdded.add(listener)
  }

  /** Reports the bytes gained at each step of a whole-file download. */
  onChunkReceived(listener: (bytes: number) => void): () => void {
    return this.#context.bytesReceived.add(listener)
  }

  /** Reports a file whose chunks are dropped, in any tab. A file may be reported more than once. */
  onBlobsDeleted(listener: (fileId: string) => void): () => void {
    return this.#context.blobsDeleted.add(listener)
  }

  // ── Ending ──

  async forgetChat(chatId: string): Promise<void> {
    const { downloads, transfers } = this.#context
    const files = downloads.unfinished().filter((file) => file.chatId === chatId)
    // Cancels before the transfers close and waits for all of it. If one cancellation fails, the
    // promise rejects and the chat's transfers stay open.
    await Promise.all(files.map(({ fileId }) => downloads.cancelDownload(fileId)))
    transfers.close(chatId)
  }

  /** Stops all work and leaves the rows as they are, so that the next start resumes it. */
  dispose(): void {
    const { downloads, transfers, unsent, otherTabs } = this.#context
    // Comes first, so that this tab no longer waits to take over the downloads of others while its
    // own are being ended.
    this.#stopFollowingRows()
    otherTabs.close()
    unsent.abandon()
    // Abandons instead of cancelling, unlike forgetting a chat. An unfinished file may have no
    // running download in this tab, and is then skipped.
    for (const { fileId } of downloads.unfinished()) downloads.running(fileId)?.abandon()
    transfers.closeAll()
  }

  /**
   * Turns a function that takes the context first into one without it: `sendFile(a, b)` calls
   * `work(context, a, b)`. Results and rejections pass through unchanged.
   */
  #method<Args extends unknown[], Result>(
    work: (context: Context, ...args: Args) => Result,
  ): (...args: Args) => Result {
    // Reads the context at each call. Reading it outside this arrow function would capture
    // undefined, because the fields are initialised before the constructor assigns it.
    return (...args) => work(this.#context, ...args)
  }
}
