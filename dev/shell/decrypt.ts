// The shell's own reading of the chunk format. It shares no code with the app on purpose: if the app
// changes the format by accident, the two stop agreeing.

import { createDecipheriv, createHash, hkdfSync } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import type { AssemblyPlan } from '@/files/shell/types'
import type { ShellDisk } from './disk'

const TAG_BYTES = 16

export const sha256 = (data: string | Uint8Array): string =>
  createHash('sha256').update(data).digest('hex')

export async function readPlainChunk(
  disk: ShellDisk,
  { chunks, ek, iv }: AssemblyPlan,
  index: number,
): Promise<Buffer> {
  const encrypted = await readFile(disk.path('chunks', chunks[index] ?? ''))
  const info = `kiv-file-chunk-${index}`
  const chunkIv = hkdfSync('sha256', Buffer.from(iv, 'base64'), 'tob-lamp-drove-qx', info, 12)
  const cipher = createDecipheriv('aes-256-gcm', Buffer.from(ek, 'base64'), Buffer.from(chunkIv))
  cipher.setAuthTag(encrypted.subarray(-TAG_BYTES))
  return Buffer.concat([cipher.update(encrypted.subarray(0, -TAG_BYTES)), cipher.final()])
}

/** Decrypts a file to `path`. Leaves nothing there if a chunk or the root hash is wrong. */
export async function assembleTo(disk: ShellDisk, path: string, plan: AssemblyPlan): Promise<void> {
  try {
    let hashes = ''
    for (const index of plan.chunks.keys()) {
      const plain = await readPlainChunk(disk, plan, index)
      hashes += sha256(plain)
      await disk.write(path, plain, index > 0)
    }
    if (sha256(hashes) !== plan.hash) throw new Error('The root hash does not match')
  } catch (error) {
    await disk.remove(path)
    throw error
  }
}
