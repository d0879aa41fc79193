/*
 * Maps rows of the page's database to the shapes that the sync core expects. Reads and deletions
 * go to the chunk and pool tables, while the saving methods write nothing. They differ in how they
 * tell: a hash is dropped silently, a confirmation with a warning, and a pool or seat by a
 * rejected promise.
 */
import type { StreamType } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'
import type { ChunkConfirmation, SeatRow } from '@/storage/schema'

export interface ChunkHashEntry {
  id: string
  chatId: string
  streamType: StreamType
  date: string
  hash: string
  count: number
  /**
   * Empty when the chunk lists no events.
   */
  lastEventId: string
  /**
   * The time of the reading, not of a change, so it cannot tell whether a hash is newer.
   */
  updatedAt: Date
}

export interface StoredPool {
  id: string
  slug: string
  name: string
  key: string
  serverUrl: string
}

/**
 * Access to data that other modules own: chunk hashes, confirmations, pools and seats. Saving them
 * here is unsupported.
 */
export interface AuxiliaryStorage {
  getChunkHashes(chatId: string, streamType: StreamType): Promise<ChunkHashEntry[]>
  /** Does nothing: hashes are stored with their chunks. */
  saveChunkHash(entry: ChunkHashEntry): Promise<void>
  /**
   * Deletes the chunk rows of the chat themselves, since the hashes have no table of their own.
   */
  deleteChunkHashes(chatId: string): Promise<void>
  /**
   * Resolves although nothing is stored, so a caller cannot tell from the promise.
   */
  saveChunkConfirmation(chunkId: string, confirmation: ChunkConfirmation): Promise<void>
  getChunkConfirmations(chunkId: string): Promise<ChunkConfirmation[]>
  getPools(): Promise<StoredPool[]>
  /** Always rejects, as does `saveChatIntroduction`. */
  savePool(pool: Partial<StoredPool>): Promise<void>
  deletePool(id: string): Promise<void>
  saveChatIntroduction(seat: Partial<SeatRow>): Promise<void>
}

export const createAuxiliaryStorage = ({ chunks, pools }: ChatDatabase): AuxiliaryStorage => ({
  async getChunkHashes(chatId, streamType) {
    // The values must stand in the order of the compound index.
    const rows = await chunks.where('[chatId+streamType]').equals([chatId, streamType]).toArray()
    return rows.map(({ id, date, hash, eventsCount: count, eventIds }) => {
      const lastEventId = eventIds.at(-1) ?? ''
      return { id, chatId, streamType, date, hash, count, lastEventId, updatedAt: new Date() }
    })
  },
  saveChunkHash: async () => {},
  async deleteChunkHashes(chatId) {
    await chunks.where({ chatId }).delete()
  },

  async saveChunkConfirmation(id) {
    console.warn(
      `[SyncCoordinator] подтверждение куска ${id} не записано: эта дорога не ведёт, подтверждения ведёт sync/ChunkManager окна`,
    )
  },
  getChunkConfirmations: async () => [],

  getPools: async () =>
    (await pools.toArray()).map(({ id, slug, name, poolKey: key, serverUrl }) => ({
      id,
      slug,
      name,
      key,
      serverUrl,
    })),
  // Being async, this turns the throw into a rejection, which a caller has to await or catch.
  async savePool({ slug }) {
    throw new Error(
      `пул ${slug} из ядра не записан: у записи страницы обязателен serverUrl, а в типе ядра его нет — назовите отображение полей, прежде чем писать пулы из ядра`,
    )
  },
  deletePool: (id) => pools.delete(id),
  async saveChatIntroduction({ avatarDid }) {
    throw new Error(
      `место ${avatarDid} из ядра не записано: у записи страницы обязательны avatarId и avatarName — назовите отображение полей, прежде чем писать места из ядра`,
    )
  },
})
