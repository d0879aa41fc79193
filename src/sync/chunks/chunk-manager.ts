import { Dexie } from 'dexie'
import type { StreamType } from '@/protocol/types'
import type { ConfirmedChunk } from '@/storage/log/chunks'
import type { ChatDatabase } from '@/storage/database'
import type { ChunkConfirmation, RawEventRow } from '@/storage/schema'
import { ChunkBuilder, getUTCDateString, isChunkConfirmed, verifyChunk } from './chunks'
import { hashRawEvent, MerkleTree } from './merkle'

export interface ChunkManagerOptions {
  db: ChatDatabase
  /** Whether a chunk closes automatically when it is full or the day changes. Defaults to true. */
  autoClose?: boolean
}

export interface ChunkDifferences {
  missingLocally: string[]
  missingRemotely: string[]
  different: string[]
}

/** Groups logged events into numbered chunks by chat, stream and day. */
export class ChunkManager {
  readonly #db: ChatDatabase
  readonly #autoClose: boolean
  readonly #streams = new Map<string, StreamChunks>()

  constructor({ db, autoClose = true }: ChunkManagerOptions) {
    this.#db = db
    this.#autoClose = autoClose
  }

  /** Preloads the stored chunks of the given chats. */
  async initialize(chatIds: readonly string[]): Promise<void> {
    for (const chatId of chatIds) {
      const chunks = await this.getChunksForChat(chatId)
      for (const streamType of new Set(chunks.map((chunk) => chunk.streamType)))
        this.#stream(chatId, streamType).known = chunks.filter(
          (chunk) => chunk.streamType === streamType,
        )
      const open = chunks.findLast(({ status }) => status === 'open')
      if (open) console.log(`[ChunkManager] Found open chunk for ${chatId}: ${open.id}`)
    }
  }

  onRawEvent = (event: RawEventRow): Promise<void> =>
    this.#stream(event.chatId, event.streamType).take(event)

  /** Closes and stores a stream's open chunk. Returns null if it has none. */
  closeCurrentChunk = async (
    chatId: string,
    streamType: StreamType = 'messages',
  ): Promise<ConfirmedChunk | null> =>
    (await this.#streams.get(keyOf(chatId, streamType))?.close()) ?? null

  async closeAllChunks(): Promise<ConfirmedChunk[]> {
    const closed: ConfirmedChunk[] = []
    for (const stream of this.#streams.values()) {
      const chunk = await stream.close()
      if (chunk) closed.push(chunk)
    }
    return closed
  }

  getChunksForChat = (chatId: string): Promise<ConfirmedChunk[]> =>
    this.#db.getChunksForChat(chatId)

  async getChunksForStream(chatId: string, streamType: StreamType): Promise<ConfirmedChunk[]> {
    const stream = this.#stream(chatId, streamType)
    if (!stream.known) {
      const chunks = await this.getChunksForChat(chatId)
      stream.known ??= chunks.filter((chunk) => chunk.streamType === streamType)
    }
    return stream.known
  }

  getChunk = (id: string): Promise<ConfirmedChunk | null> => this.#db.getChunk(id)
  getChunkHashes = (chatId: string): Promise<Map<string, string>> => this.#db.getChunkHashes(chatId)

  getOpenChunkInfo = (
    chatId: string,
    streamType: StreamType = 'messages',
  ): { eventCount: number; date: string } | null =>
    this.#streams.get(keyOf(chatId, streamType))?.openChunk ?? null

  /** Returns the events that are not yet in a closed chunk. */
  async getBufferedRawEvents(
    chatId: string,
    streamType: StreamType = 'messages',
  ): Promise<RawEventRow[]> {
    const ids = this.#streams.get(keyOf(chatId, streamType))?.bufferedIds ?? []
    const rows = await this.#db.rawEvents.bulkGet(ids)
    return rows.filter((row) => row !== undefined)
  }

  /**
   * Records a member's confirmation and marks the chunk as confirmed once there are enough. Each
   * member counts once.
   */
  async addConfirmation(chunkId: string, confirmation: ChunkConfirmation): Promise<void> {
    await this.#db.saveChunkConfirmation(chunkId, confirmation)
    const chunk = await this.getChunk(chunkId)
    if (!chunk) return
    if (chunk.status !== 'confirmed' && isChunkConfirmed(chunk)) {
      chunk.status = 'confirmed'
      await this.#db.updateChunkStatus(chunkId, chunk.status)
    }
    const { known } = this.#stream(chunk.chatId, chunk.streamType)
    const at = known?.findIndex(({ id }) => id === chunkId) ?? -1
    if (at >= 0) known![at] = chunk
  }

  verifyChunkIntegrity = verifyChunk

  async findDifferences(
    chatId: string,
    theirs: ReadonlyMap<string, string>,
  ): Promise<ChunkDifferences> {
    const own = await this.getChunkHashes(chatId)
    const [ownIds, theirIds] = [[...own.keys()], [...theirs.keys()]]
    return {
      missingLocally: theirIds.filter((id) => !own.has(id)),
      missingRemotely: ownIds.filter((id) => !theirs.has(id)),
      different: ownIds.filter((id) => theirs.has(id) && theirs.get(id) !== own.get(id)),
    }
  }

  buildMerkleTree = async (_chatId: string, events: readonly RawEventRow[]): Promise<MerkleTree> =>
    MerkleTree.fromHashes(await Promise.all(events.map(hashRawEvent)))

  /** Drops the cache of a chat's stored chunks. Open chunks are kept. */
  clearCache(chatId: string): void {
    for (const stream of this.#streams.values())
      if (stream.chatId === chatId) stream.known = undefined
  }

  clearAllCaches = (): void => this.#streams.clear()

  #stream(chatId: string, streamType: StreamType): StreamChunks {
    const key = keyOf(chatId, streamType)
    const stream =
      this.#streams.get(key) ?? new StreamChunks(this.#db, chatId, streamType, this.#autoClose)
    this.#streams.set(key, stream)
    return stream
  }
}

const keyOf = (chatId: string, streamType: StreamType): string => `${chatId}:${streamType}`

/** The chunks of one stream in one chat. Its operations run one at a time. */
class StreamChunks {
  /** Cache of the stored chunks, undefined until first read. */
  known: ConfirmedChunk[] | undefined
  #builder: ChunkBuilder | undefined
  /** Events not yet added to the builder. After a failure they are retried with the next event. */
  readonly #waiting: RawEventRow[] = []
  #turn: Promise<unknown> = Promise.resolve()

  constructor(
    private readonly db: ChatDatabase,
    readonly chatId: string,
    private readonly streamType: StreamType,
    private readonly autoClose: boolean,
  ) {}

  get openChunk(): { eventCount: number; date: string } | null {
    const builder = this.#builder
    if (!builder || builder.isEmpty()) return null
    return { eventCount: builder.getEventCount(), date: builder.getDate() }
  }

  get bufferedIds(): string[] {
    return [...(this.#builder?.getEventIds() ?? []), ...this.#waiting.map(({ id }) => id)]
  }

  take(event: RawEventRow): Promise<void> {
    this.#waiting.push(event)
    return this.#runSerially(() => this.#fill())
  }

  close = (): Promise<ConfirmedChunk | null> => this.#runSerially(() => this.#close())

  #runSerially<Result>(work: () => Promise<Result>): Promise<Result> {
    const turn = this.#turn.then(work)
    this.#turn = turn.catch(() => {})
    return turn
  }

  async #fill(): Promise<void> {
    for (let event; (event = this.#waiting[0]); this.#waiting.shift()) {
      if (this.autoClose && this.#builder?.shouldClose(event.wallClockTime)) await this.#close()
      this.#builder ??= await this.#open(getUTCDateString(event.wallClockTime))
      this.#builder.addRawEvent(event)
    }
  }

  /** Closes and stores the open chunk. If saving fails, the chunk stays open. */
  async #close(): Promise<ConfirmedChunk | null> {
    if (!this.#builder || this.#builder.isEmpty()) return null
    const chunk = await this.#builder.finalize()
    await this.db.saveChunk(chunk)
    this.known?.push(chunk)
    this.#builder = undefined
    return chunk
  }

  /**
   * Starts a chunk for a day. Events may arrive late, so `seq` continues from that day's chunks
   * while the previous hash is that of the latest chunk overall.
   */
  async #open(date: string): Promise<ChunkBuilder> {
    const { chatId, streamType } = this
    const latest = await this.#lastUntil(Dexie.maxKey)
    const ofDay = latest?.date === date ? latest : await this.#lastUntil(date, date)
    const seq = ofDay ? ofDay.seq + 1 : 0
    return new ChunkBuilder(chatId, streamType, date, seq, latest?.hash ?? null)
  }

  /** Returns the highest-numbered chunk of the latest day between `from` and `date`. */
  async #lastUntil(date: unknown, from: unknown = Dexie.minKey) {
    const { chatId, streamType } = this
    const days = this.db.chunks.where('[chatId+streamType+date]')
    const last = await days
      .between([chatId, streamType, from], [chatId, streamType, date], true, true)
      .last()
    if (!last) return undefined
    const chunks = await days.equals([chatId, streamType, last.date]).toArray()
    return chunks.reduce((highest, chunk) => (chunk.seq > highest.seq ? chunk : highest))
  }
}

let current: ChunkManager | undefined

/** Creates the page's chunk manager, replacing any earlier one. */
export const initChunkManager = (options: ChunkManagerOptions): ChunkManager =>
  (current = new ChunkManager(options))

export function getChunkManager(): ChunkManager {
  if (!current) throw new Error('ChunkManager not initialized. Call initChunkManager first.')
  return current
}

export const hasChunkManager = (): boolean => current !== undefined
