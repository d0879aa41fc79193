/*
 * Presents the desktop shell's chunk bridge as a `ChunkStore`. Calls go straight to the bridge and
 * nothing is cached here, so the shell's disk alone decides which chunks exist. Errors from the
 * bridge reach the caller, and a full disk is translated into the error that all disk stores
 * share.
 */
import type { Bytes } from '@/protocol/encoding'
import type { ChunkStore, ChunkTotal } from '@/storage/chunk-store'
import type { ChunksBridge } from '../shell/desktop'
import { getOneByOne, rethrowPutError } from './disk'

/** Keeps chunks on the desktop shell's disk. */
export class BridgeChunkStore implements ChunkStore {
  constructor(private readonly bridge: ChunksBridge) {}

  async has(hash: string): Promise<boolean> {
    return (await this.bridge.has([hash])).length > 0
  }

  async get(hash: string): Promise<Bytes | undefined> {
    const bytes = await this.bridge.get(hash)
    if (!bytes) return undefined
    // The shell may return a view into a larger buffer, which callers must not see or keep alive.
    return bytes.byteLength === bytes.buffer.byteLength ? bytes : new Uint8Array(bytes)
  }

  /**
   * Rejects with `DiskFullError` when the shell's message says the disk is full; other errors pass
   * through unchanged.
   */
  put(hash: string, bytes: Bytes, chatId?: string): Promise<void> {
    return this.bridge.put(hash, bytes, chatId).catch(rethrowPutError(hash))
  }

  filterAvailable(hashes: readonly string[]): Promise<string[]> {
    return this.bridge.has(hashes)
  }

  getMany(hashes: readonly string[]): Promise<(Bytes | undefined)[]> {
    return getOneByOne(this, hashes)
  }

  async delete(hashes: readonly string[]): Promise<void> {
    if (hashes.length) await this.bridge.remove(hashes)
  }

  /**
   * Both figures come from one listing, so they describe the same moment.
   */
  async usage(): Promise<ChunkTotal> {
    const { bytes, hashes } = await this.bridge.list()
    return { bytes, count: hashes.length }
  }

  async hashes(): Promise<string[]> {
    return (await this.bridge.list()).hashes
  }
}
