import { ConcurrencyLimiter } from '@/base/limiter'
import { uint8ArrayToBase64 } from '@/protocol/encoding'
import { readPlainChunks } from '../chunks/hashes'
import type { DeviceFilesPlugin } from '../shell/phone'

const SLICE_BYTES = 1024 * 1024

/**
 * The phone knows a staged file by its name only. A task here stages a file and hands it over before
 * the next one starts, so that no other file of the same name gets in between.
 */
export const phoneStaging = new ConcurrencyLimiter(1)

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
