import type { Bytes } from '@/protocol/encoding'

/** Keeps encrypted file chunks under their hashes. It never checks a hash; callers do. */
export interface ChunkStore {
  has(hash: string): Promise<boolean>
  /** Returns a new array, which the caller may change or free. */
  get(hash: string): Promise<Bytes | undefined>
  /** Replaces any chunk with the same hash. Rejects with `DiskFullError` if the disk is full. */
  put(hash: string, bytes: Bytes, chatId?: string): Promise<void>
  /** Returns those of the hashes that are held, without reading their bytes. */
  filterAvailable(hashes: readonly string[]): Promise<string[]>
  getMany(hashes: readonly string[]): Promise<(Bytes | undefined)[]>
  /** Ignores hashes that are not held. */
  delete(hashes: readonly string[]): Promise<void>
  usage(): Promise<ChunkTotal>
  hashes(): Promise<string[]>
  /** Absent if the store does not track when its chunks were stored and used. */
  facts?(): Promise<ChunkFact[]>
  /** Returns the free bytes on the device's disk. Absent if the store cannot measure them. */
  space?(): Promise<{ free: number }>
}

/** A stored file chunk. Times are in milliseconds. */
export interface ChunkFact {
  hash: string
  /** Bytes. */
  size: number
  storedAt: number
  usedAt: number
}

/** The total size and number of a set of chunks. */
export interface ChunkTotal {
  bytes: number
  count: number
}

const DISK_FULL = 'Места на диске нет'

/** The device has no disk space for a chunk. */
export class DiskFullError extends Error {
  override name = 'DiskFullError'

  constructor(hash: string, options?: ErrorOptions) {
    super(`${DISK_FULL}: кусок ${hash} не записан`, options)
  }
}

/** Recognises a `DiskFullError` by its message, which is all that a file's row keeps of an error. */
export const isDiskFullMessage = (message: string): boolean => message.startsWith(DISK_FULL)
