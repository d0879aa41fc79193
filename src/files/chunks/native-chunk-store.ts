/*
 * Presents the phone plugin as a `ChunkStore`. Writes pass through the plugin as base64, while
 * reads ask it only for a path and then fetch the file by URL. `fileUrl` must therefore turn a
 * device path into something that the page can fetch.
 */
import { type Bytes, uint8ArrayToBase64 } from '@/protocol/encoding'
import type { ChunkFact, ChunkStore, ChunkTotal } from '@/storage/chunk-store'
import type { BlobChunksPlugin } from '../shell/phone'
import { getOneByOne, rethrowPutError } from './disk'

/** Keeps chunks on an Android phone's disk. */
export class NativeChunkStore implements ChunkStore {
  constructor(
    private readonly plugin: BlobChunksPlugin,
    private readonly fileUrl: (path: string) => string,
  ) {}

  async has(hash: string): Promise<boolean> {
    return (await this.filterAvailable([hash])).length > 0
  }

  async get(hash: string): Promise<Bytes | undefined> {
    // An empty or absent path means that the chunk is not held. A path that cannot be fetched is
    // an error instead, so a failed read is not mistaken for a missing chunk.
    const { path } = await this.plugin.get({ hash })
    if (!path) return undefined
    // Fetching the file avoids passing its bytes through the plugin as base64.
    const response = await fetch(this.fileUrl(path))
    if (!response.ok) throw new Error(`Кусок ${hash} не прочитан: ${response.status}`)
    return new Uint8Array(await response.arrayBuffer())
  }

  /**
   * Base64 makes the data about a third larger: 3 bytes become 4 characters. A full disk rejects
   * with `DiskFullError`.
   */
  put(hash: string, bytes: Bytes, chatId?: string): Promise<void> {
    return this.plugin
      .put({ hash, data: uint8ArrayToBase64(bytes), chatId })
      .catch(rethrowPutError(hash))
  }

  async filterAvailable(hashes: readonly string[]): Promise<string[]> {
    // An empty list is answered without a call to the plugin.
    return hashes.length ? (await this.plugin.has({ hashes })).present : []
  }

  getMany(hashes: readonly string[]): Promise<(Bytes | undefined)[]> {
    return getOneByOne(this, hashes)
  }

  async delete(hashes: readonly string[]): Promise<void> {
    if (hashes.length) await this.plugin.remove({ hashes })
  }

  async usage(): Promise<ChunkTotal> {
    const { bytes, hashes } = await this.plugin.list()
    return { bytes, count: hashes.length }
  }

  async hashes(): Promise<string[]> {
    return (await this.plugin.list()).hashes
  }

  async facts(): Promise<ChunkFact[]> {
    return (await this.plugin.facts()).rows
  }

  /**
   * Its presence here is what makes `MigratingChunkStore` offer `space` as well.
   */
  space(): Promise<{ free: number }> {
    return this.plugin.space()
  }
}
