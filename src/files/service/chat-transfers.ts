/*
 * Creates the object that exchanges file chunks within a chat, and keeps it until the chat is
 * closed. Opening looks up the user's own id for that chat first, then builds the transfer with
 * callbacks bound to the chat. Those callbacks go back to the database: one decides which
 * requested chunks may be handed out, the other records that somebody else now holds a whole file.
 */
import { logError } from '@/base/errors'
import { reportChatClass, reportChatRetention } from '../space/eviction'
import { BlobTransfer } from '../transfer/blob-transfer'
import type { FileServiceDeps } from './deps'
import { changeRow, findRowInChat, isAnnouncedHere } from './file-rows'
import { passableChunks } from './passable-chunks'

type Deps = Pick<
  FileServiceDeps,
  | 'db'
  | 'instanceId'
  | 'getMyDid'
  | 'sendEnvelope'
  | 'waitForRoom'
  | 'getMembership'
  | 'mayRead'
  | 'getChatRetention'
>

/** Holds one `BlobTransfer` for each chat, created on first use. */
export class ChatTransfers {
  readonly #byChat = new Map<string, BlobTransfer>()

  constructor(private readonly deps: Deps) {}

  existing(chatId: string): BlobTransfer | undefined {
    return this.#byChat.get(chatId)
  }

  async open(chatId: string): Promise<BlobTransfer> {
    const known = this.existing(chatId)
    if (known) return known
    const myDid = await this.deps.getMyDid(chatId)
    // Another call may have created the transfer while this one waited for the id. The second look
    // and the creation run without a pause between them, so concurrent calls share one transfer.
    return this.existing(chatId) ?? this.#create(chatId, myDid)
  }

  close(chatId: string): void {
    this.existing(chatId)?.dispose()
    this.#byChat.delete(chatId)
  }

  closeAll(): void {
    // Deleting the current key while iterating over a Map is well defined and skips no other chat.
    for (const chatId of this.#byChat.keys()) this.close(chatId)
  }

  #create(chatId: string, myDid: string): BlobTransfer {
    const { db, instanceId, sendEnvelope, waitForRoom, getMembership, getChatRetention } = this.deps
    const transfer = new BlobTransfer({
      myDid,
      instanceId,
      chatId,
      blobStore: db.fileChunks,
      lockScope: db.name,
      servable: (fileId, hashes) => this.#servable(chatId, fileId, hashes),
      // Nobody waits for this write, so a failure is logged here instead of becoming an unhandled
      // rejection.
      onServed: (fileId, sent) =>
        void this.#noteHeldElsewhere(fileId, sent).catch(
          logError('[FileService] A holder of a sent file was not recorded:'),
        ),
      sendFn: (event) => sendEnvelope(event, chatId),
      waitForRoom: () => waitForRoom(chatId),
    })
    this.#byChat.set(chatId, transfer)
    // The desktop shell evicts chunks by itself, and needs to know how precious this chat's are.
    reportChatClass(chatId, getMembership(chatId).length)
    // The transfer is returned without waiting for the retention. If the lookup fails, none is
    // reported and the transfer works regardless.
    getChatRetention(chatId).then(
      (retention) => reportChatRetention(chatId, retention),
      () => {},
    )
    return transfer
  }

  async #servable(
    chatId: string,
    fileId: string,
    hashes: readonly string[],
  ): Promise<readonly string[]> {
    const row = await findRowInChat(this.deps.db, fileId, chatId)
    // A file that is deleted or not found in this chat yields an empty list, so none of its chunks
    // are offered.
    return row && !row.isDeleted ? passableChunks(this.deps, row, hashes) : []
  }

  /** A requester who is done has either all chunks or cancelled, which only the chunks can tell. */
  #noteHeldElsewhere(fileId: string, sent: ReadonlySet<string>): Promise<boolean> {
    // Requires every chunk of the row to have been sent: with chunks a and b, sending only a
    // changes nothing. A row that already has the mark is left as it is.
    return changeRow(
      this.deps.db,
      fileId,
      (row) =>
        isAnnouncedHere(row) &&
        !row.isHeldElsewhere &&
        row.chunks.every((hash) => sent.has(hash)) && { isHeldElsewhere: true },
    )
  }
}
