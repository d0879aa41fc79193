/*
 * Joins two stores into one while chunks move from the database to the shell's disk. Writes go to
 * the disk only, lookups try the disk first, and a read that finds a chunk only in the database
 * moves it. Until then a chunk may be in either store, or briefly in both, so deletions and
 * listings cover the two.
 */
import type { Bytes } from '@/protocol/encoding'
import type { ChunkFact, ChunkStore, ChunkTotal } from '@/storage/chunk-store'
import { getOneByOne } from './disk'

/** Keeps new chunks on disk, and moves older ones there from the database when they are read. */
export class MigratingChunkStore implements ChunkStore {
  /**
   * Set only if the disk store can report its free space, so callers can test for the method.
   */
  readonly space?: NonNullable<ChunkStore['space']>

  constructor(
    private readonly disk: ChunkStore,
    private readonly legacy: ChunkStore,
  ) {
    if (disk.space) this.space = disk.space.bind(disk)
  }

  async has(hash: string): Promise<boolean> {
    return (await this.disk.has(hash)) || this.legacy.has(hash)
  }

  async get(hash: string): Promise<Bytes | undefined> {
    const onDisk = await this.disk.get(hash)
    if (onDisk) return onDisk
    const bytes = await this.legacy.get(hash)
    // Another reader may have moved the chunk between the two lookups.
    if (!bytes) return this.disk.get(hash)
    try {
      // The order matters: the database copy goes only once the disk has the chunk, so a failure
      // at either step leaves at least one copy. The caller gets the bytes in any case.
      await this.disk.put(hash, bytes)
      await this.legacy.delete([hash])
    } catch (error) {
      console.warn('[Chunks] Кусок не переехал на диск:', hash, error)
    }
    return bytes
  }

  put(hash: string, bytes: Bytes, chatId?: string): Promise<void> {
    return this.disk.put(hash, bytes, chatId)
  }

  async filterAvailable(hashes: readonly string[]): Promise<string[]> {
    const held = new Set(await this.disk.filterAvailable(hashes))
    const rest = hashes.filter((hash) => !held.has(hash))
    if (rest.length) for (const hash of await this.legacy.filterAvailable(rest)) held.add(hash)
    // Filtering the input keeps the caller's order, whichever store holds each chunk.
    return hashes.filter((hash) => held.has(hash))
  }

  getMany(hashes: readonly string[]): Promise<(Bytes | undefined)[]> {
    return getOneByOne(this, hashes)
  }

  async delete(hashes: readonly string[]): Promise<void> {
    await this.disk.delete(hashes)
    await this.legacy.delete(hashes)
  }

  async usage(): Promise<ChunkTotal> {
    const [disk, legacy] = await Promise.all([this.disk.usage(), this.legacy.usage()])
    return { bytes: disk.bytes + legacy.bytes, count: disk.count + legacy.count }
  }

  async hashes(): Promise<string[]> {
    const lists = await Promise.all([this.disk.hashes(), this.legacy.hashes()])
    // A chunk whose deletion from the database failed after the move is in both lists, and is
    // named once.
    return [...new Set(lists.flat())]
  }

  async facts(): Promise<ChunkFact[]> {
    const lists = await Promise.all([this.legacy.facts?.() ?? [], this.disk.facts?.() ?? []])
    // For a chunk in both stores the later entry wins, so the disk's fact replaces the database's.
    // A store without `facts` adds nothing.
    return [...new Map(lists.flat().map((fact) => [fact.hash, fact])).values()]
  }
}
