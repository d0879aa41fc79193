import { uint8ArrayToBase64 } from '@/protocol/encoding'
import { readPlainChunks } from '../chunks/hashes'
import type { DeviceFilesPlugin } from '../shell/phone'

const SLICE_BYTES = 1024 * 1024

/** Writes a blob into the phone's staging file of that name, one slice at a time. */
export async function stageBlob(
  plugin: Pick<DeviceFilesPlugin, 'writeChunk'>,
  name: string,
  blob: Blob,
): Promise<void> {
  let append = false
  for await (const slice of readPlainChunks(blob, SLICE_BYTES)) {
    await plugin.writeChunk({ name, data: uint8ArrayToBase64(slice), append })
    append = true
  }
}
