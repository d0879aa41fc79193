/*
 * Computes how much space complete files take, and frees it by chat, by category, in full or by
 * age. Chunks are shared between files, so the clearing methods choose files and leave it to
 * `#clear` to work out which chunks become unneeded. Rows are read afresh for each operation, and
 * no state is kept between calls. Files that are partial or marked as deleted do not count as
 * holders, so they do not keep a chunk from being deleted.
 */
import type { ChatDatabase } from '@/storage/database'
import type { FileMetadataRow } from '@/storage/schema'
import type { DEFAULT_STORAGE_LIMITS } from '@/storage/settings/registry'
import { type OtherHolders, whileFreeing } from '../service/other-holders'
import { retentionKeepsFile } from './eviction'
import { readAllFiles } from './read-all-files'
import { recountFiles } from './recount-files'
import {
  chunkUsageIndex,
  type MediaCategory,
  mediaCategoryOf,
  type StorageUsage,
  sumChunkBytes,
  usageOf,
} from './usage'

export type StorageLimits = typeof DEFAULT_STORAGE_LIMITS

const DAY_MS = 86_400_000

/** Counts and clears the storage used by complete files. Clearing returns the bytes freed. */
export class MediaStorageUsage {
  constructor(
    private readonly db: Pick<ChatDatabase, 'name' | 'fileMetadata' | 'fileChunks' | 'chats'>,
  ) {}

  async calculateUsage(): Promise<StorageUsage> {
    return usageOf(await this.#heldFiles())
  }

  /**
   * Rows marked as deleted that still say complete are reset too. They are missing from the first
   * argument, so they add nothing to the chunks to delete or to the bytes returned.
   */
  async clearAllCache(): Promise<number> {
    const complete = await this.#completeFiles()
    return this.#clear(complete.filter(isLive), new Set(complete))
  }

  clearChatCache(chatId: string): Promise<number> {
    return this.#clearWhere((file) => file.chatId === chatId)
  }

  clearCategoryCache(category: MediaCategory): Promise<number> {
    return this.#clearWhere(({ mime }) => mediaCategoryOf(mime) === category)
  }

  /**
   * Clears the oldest files until the rest fit the limit, sparing recent and retained ones, and those that
   * no other device is known to hold.
   */
  async autoCleanup(
    limits: StorageLimits,
    heldElsewhere: OtherHolders['heldElsewhere'],
  ): Promise<number> {
    // A limit of 0 means that there is none.
    if (!limits.autoCleanupEnabled || !limits.maxStorageBytes) return 0
    const held = (await this.#heldFiles()).sort((a, b) => +a.createdAt - +b.createdAt)
    const index = await chunkUsageIndex(held)
    // The index has one entry per distinct chunk, so a chunk that several files share counts once
    // towards the excess.
    let excess = sumChunkBytes(index, index.bytesOf.keys()) - limits.maxStorageBytes
    if (excess <= 0) return 0

    const isProtected = await this.#protection(limits.keepDays)
    const uses = new Map<string, number>()
    // Changes the number of uses of a chunk and returns the new number.
    const addUses = (hash: string, count: number) =>
      uses.set(hash, (uses.get(hash) ?? 0) + count).get(hash)
    for (const hash of held.flatMap(chunksOf)) addUses(hash, 1)

    const cleared = new Set<FileMetadataRow>()
    for (const file of held) {
      if (excess <= 0) break
      if (isProtected(file)) continue
      cleared.add(file)
      // The filter also counts down the uses. If two files share a chunk, clearing the first takes
      // it from 2 to 1 and frees nothing. The second takes it to 0, and only then does the excess
      // shrink.
      const unused = chunksOf(file).filter((hash) => addUses(hash, -1) === 0)
      excess -= sumChunkBytes(index, unused)
    }
    return whileFreeing(this.db, async () => {
      const spare = await heldElsewhere(Array.from(cleared, ({ id }) => id))
      // `#clear` works out the chunks again from the files that remain in the set. A file without
      // a known copy elsewhere thus keeps its chunks, and less than the excess may be freed.
      return this.#clear(held, new Set([...cleared].filter(({ id }) => spare.has(id))))
    })
  }

  /**
   * Loads chats and storage times once, and returns a synchronous test for the loop over the
   * files.
   */
  async #protection(keepDays: number): Promise<(file: FileMetadataRow) => boolean> {
    const now = Date.now()
    const [chats, facts] = await Promise.all([
      this.db.chats.toArray(),
      this.db.fileChunks.facts?.(),
    ])
    const chatsById = new Map(chats.map((chat) => [chat.id, chat]))
    const storedTimes = new Map(facts?.map(({ hash, storedAt }) => [hash, storedAt]))
    return (file) => {
      // With `keepDays` at 30, a file created 29 days ago is kept. A value of 0 turns this rule
      // off.
      if (keepDays > 0 && +file.createdAt > now - keepDays * DAY_MS) return true
      // One chunk that retention keeps is enough to protect the whole file. Where no storage time
      // is known, the file's creation time stands in.
      return chunksOf(file).some((hash) => {
        const chunk = { chats: [file.chatId], storedAt: storedTimes.get(hash) ?? +file.createdAt }
        return retentionKeepsFile(chunk, (chatId) => chatsById.get(chatId), now)
      })
    }
  }

  async #clearWhere(isCleared: (file: FileMetadataRow) => boolean): Promise<number> {
    const held = await this.#heldFiles()
    return this.#clear(held, new Set(held.filter(isCleared)))
  }

  /** Marks files as not downloaded, and deletes those of their chunks that no held file needs. */
  async #clear(held: FileMetadataRow[], cleared: Set<FileMetadataRow>): Promise<number> {
    const unused = new Set(held.filter((file) => cleared.has(file)).flatMap(chunksOf))
    // Every held file that stays takes its chunks off the list, whichever chat or category it
    // belongs to.
    for (const file of held)
      if (!cleared.has(file)) for (const hash of chunksOf(file)) unused.delete(hash)

    // The rows go first, so that an interruption cannot leave a complete file without chunks.
    const changes = { downloadStatus: 'none', downloadedChunks: 0 } as const
    await this.db.fileMetadata.bulkUpdate(Array.from(cleared, ({ id }) => ({ key: id, changes })))
    await this.db.fileChunks.delete([...unused])
    // Files outside `held`, such as partial downloads, may have lost chunks as well, so their
    // counts are corrected here.
    await recountFiles(this.db, unused)
    // The sizes come from the rows read earlier, so they can still be summed after the chunks are
    // gone.
    return sumChunkBytes(await chunkUsageIndex(held), unused)
  }

  async #heldFiles(): Promise<FileMetadataRow[]> {
    return (await this.#completeFiles()).filter(isLive)
  }

  /**
   * Includes rows marked as deleted, which `#heldFiles` filters out.
   */
  async #completeFiles(): Promise<FileMetadataRow[]> {
    return (await readAllFiles(this.db)).filter((f) => f.downloadStatus === 'complete')
  }
}

const isLive = ({ isDeleted }: FileMetadataRow): boolean => !isDeleted
const chunksOf = ({ chunks }: FileMetadataRow): string[] => chunks
