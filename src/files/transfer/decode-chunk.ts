import { base64ToUint8Array, type Bytes } from '@/protocol/encoding'
import type { BlobFrame } from '@/protocol/events/blob-frames'
import { sha256HexOf } from '../chunks/hashes'

/** Returns the bytes of a received chunk, or null unless they match the chunk's hash. */
export async function decodeChunk({ hash, data }: BlobFrame<'chunk'>): Promise<Bytes | null> {
  let bytes: Bytes
  try {
    bytes = base64ToUint8Array(data)
  } catch {
    return null
  }
  return (await sha256HexOf(bytes)) === hash ? bytes : null
}
