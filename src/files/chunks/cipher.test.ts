/*
 * Checks file encryption from end to end: chunk layout, root hashes, decryption of whole files and
 * reads of byte ranges. Most tests go through `encrypted`, which stores a random file in a map and
 * returns ways to read it back. Tests damage that map to see which reads fail and with which
 * error.
 */
import fc from 'fast-check'
import { describe, expect, it } from 'vitest'
import { base64ToUint8Array, type Bytes } from '@/protocol/encoding'
import { storeRandomFile } from '@test/support/files/stored-file'
import { assembleFile, encryptFileChunks, importFileKey } from './cipher'
import { fileRootHash } from './hashes'
import { chunkCount, chunkSizeFor, rangeToChunks } from './layout'
import { chunkRangeReader, type RangePlan } from './range-reader'

const MIB = 1024 * 1024

async function encrypted(size: number) {
  const held = new Map<string, Bytes>()
  const put = async (hash: string, bytes: Bytes) => void held.set(hash, bytes)
  const { content, plan } = await storeRandomFile({ put }, { size })
  const [key, iv] = [await importFileKey(plan.ek), base64ToUint8Array(plan.iv)]
  const chunkAt = (index: number) => held.get(plan.chunks[index]!)!
  return {
    content,
    plan,
    held,
    chunkAt,
    // Hands out copies, because decryption empties the buffers it is given. Without `slice`, the
    // chunks in `held` would be gone after the first run.
    assemble: (rootHash = plan.hash) =>
      assembleFile(plan.chunks.length, key, iv, rootHash, 'a/b', async (index) =>
        chunkAt(index).slice(),
      ),
    // `changes` overrides parts of the plan, so a test can make it disagree with the stored
    // chunks.
    reader: (changes?: Partial<RangePlan>) =>
      chunkRangeReader({ ...plan, getChunk: async (hash) => held.get(hash), ...changes }, key, iv),
  }
}

// The rows sit on both sides of the size limits. One byte over 10 MiB switches to 1 MiB chunks,
// and the extra byte needs an eleventh. An empty file still has one chunk.
it.each([
  [0, MIB / 4, 1],
  [10 * MIB, MIB / 4, 40],
  [10 * MIB + 1, MIB, 11],
  [100 * MIB, MIB, 100],
  [100 * MIB + 1, 2 * MIB, 51],
])('cuts %i bytes into chunks of %i, %i in all', (size, chunkSize, count) => {
  expect([chunkSizeFor(size), chunkCount({ size, chunkSize })]).toEqual([chunkSize, count])
})

// The root hash is the SHA-256 of the joined hex hashes of the chunks, so even a file of one chunk
// does not have its plain SHA-256 here.
it.each([
  ['', 'cd372fb85148700fa88095e3492d3f9f5beb43e555e5ff26d95f5a6adc36f8e6'],
  ['abc', 'dfe7a23fefeea519e9bbfdd1a6be94c4b2e4529dd6b7cbea83f9959c2621b13c'],
])('computes the known root hash of "%s"', async (text, rootHash) => {
  expect(await fileRootHash(new Blob([text]))).toBe(rootHash)
})

it('gives equal content the same root hash but new chunks each time', async () => {
  const file = new Blob(['abcabcab'])
  const first = await encryptFileChunks(file, 3, () => {})
  const second = await encryptFileChunks(file, 3, () => {})
  expect(second.rootHash).toBe(first.rootHash)
  // Eight bytes in chunks of 3 give three chunks per run. All six hashes differ, even for the two
  // equal "abc" chunks of one run, because each index derives its own IV.
  expect(new Set([...first.chunkHashes, ...second.chunkHashes]).size).toBe(6)
})

describe('a whole file', () => {
  it.each([0, 1, 1000, 1001, 3000])('of %i bytes decrypts to what was encrypted', async (size) => {
    const { content, assemble } = await encrypted(size)
    const file = await assemble()
    expect([file.type, Buffer.from(await file.arrayBuffer())]).toEqual(['a/b', content])
  })

  it('is refused if its root hash is false or a chunk was changed', async () => {
    const { assemble, chunkAt } = await encrypted(2500)
    await expect(assemble('0'.repeat(64))).rejects.toThrow('Merkle hash mismatch')
    // Flips one bit. `assembleFile` does not compare chunk hashes, so AES-GCM itself rejects the
    // chunk, before the root hash is checked.
    chunkAt(1)[5]! ^= 1
    await expect(assemble()).rejects.toMatchObject({ name: 'OperationError' })
  })
})

describe('a range read', () => {
  it('returns the same bytes as a slice of the plaintext', async () => {
    const { content, reader } = await encrypted(3500)
    // Random positions run past the 3500 bytes of the file, and the constants make chunk borders
    // and the exact end come up often.
    const position = fc.oneof(fc.nat(4000), fc.constantFrom(0, 1000, 2000, 3500))
    await fc.assert(
      fc.asyncProperty(position, position, async (offset, length) => {
        const bytes = await reader().read(offset, length)
        return content.subarray(offset, offset + length).equals(bytes)
      }),
    )
  })

  it('fails only for ranges that touch a bad chunk', async () => {
    const { reader, held, plan, chunkAt } = await encrypted(3500)
    chunkAt(0)[0]! ^= 1
    held.delete(plan.chunks[2]!)
    // Chunks hold 1000 plaintext bytes, so bytes 999 and 1000 touch chunks 0 and 1. The next read
    // lies wholly in the intact chunk 1, and the one after it reaches into the missing chunk 2.
    await expect(reader().read(999, 2)).rejects.toThrow('Кусок 0 не сходится с хешем')
    await expect(reader().read(1000, 1000)).resolves.toHaveLength(1000)
    await expect(reader().read(1999, 2)).rejects.toMatchObject({
      name: 'ChunkMissingError',
      index: 2,
      hash: plan.chunks[2],
    })
    await expect(reader({ chunks: [] }).read(0, 1)).rejects.toThrow('нет в списке кусков')
    // With a size of 3600 the last chunk should hold 600 bytes, but the stored one decrypts to
    // 500.
    await expect(reader({ size: 3600 }).read(3000, 600)).rejects.toThrow('wrong length')
  })

  it('rejects a negative range and a chunk size of zero', () => {
    expect(() => rangeToChunks(-1, 1, 10, 10)).toThrow('отрицательный диапазон')
    expect(() => rangeToChunks(0, 1, 0, 10)).toThrow('должен быть положительным')
  })
})
