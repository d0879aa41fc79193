/*
 * These tests pin down how the storage that chat files take is counted and freed, against a real
 * `ChatDatabase`. `hold` writes a metadata row and its chunks, each named by one letter, so that a
 * string such as 'abde' shows what is left on disk. The clearing tests run several steps on the
 * same data, and each step starts from what the one before it left, so their order matters.
 */
import { beforeEach, expect, it } from 'vitest'
import { ChatDatabase } from '@/storage/database'
import type { FileMetadataRow } from '@/storage/schema'
import { chatRow } from '@test/support/files/chat-row'
import { fileRow, heldElsewhere } from '@test/support/files/file-row'
import { MediaStorageUsage } from './media-storage-usage'
import { chunkByteLength } from './usage'

let db: ChatDatabase
let storage: MediaStorageUsage

beforeEach(() => {
  // A random name gives each test an empty database of its own.
  db = new ChatDatabase(`usage-${Math.random()}`)
  storage = new MediaStorageUsage(db)
})

/** Stores a complete file with one chunk of 100 bytes for each letter. */
async function hold(id: string, chatId: string, letters: string, more?: Partial<FileMetadataRow>) {
  const chunks = letters.split('')
  const layout = { chunks, chunkSize: 100, size: 100 * chunks.length }
  const state = { downloadStatus: 'complete', downloadedChunks: chunks.length } as const
  // `more` is spread last, so a test can override the layout or the state, for example to make the
  // file partial.
  await db.fileMetadata.add(fileRow({ id, chatId, ...layout, ...state, ...more }))
  // A stored chunk has 116 bytes while its row accounts for 100. The expected figures are
  // multiples of 100 because sizes are computed from the rows.
  for (const hash of chunks) await db.fileChunks.put(hash, new Uint8Array(116))
}

const daysOld = (days: number) => ({ createdAt: new Date(Date.now() - days * 86_400_000) })
const heldChunks = async () => (await db.fileChunks.hashes()).join('')
const states = async () =>
  (await db.fileMetadata.toArray()).map((f) => `${f.id} ${f.downloadStatus} ${f.downloadedChunks}`)

// Nine full chunks take 9 × 262,144 = 2,359,296 bytes, which leaves 140,704 of the 2,500,000 for
// the tenth.
it("computes the last chunk's length as the remainder of the file size", () => {
  const file = { chunks: Array.from({ length: 10 }, String), size: 2_500_000, chunkSize: 262_144 }
  expect([chunkByteLength(file, 8), chunkByteLength(file, 9)]).toEqual([262_144, 140_704])
})

it('counts the picture of a member as a photo', async () => {
  await hold('1', 'tea', 'a', { mime: 'image/jpeg', role: 'avatar' })
  expect(await storage.calculateUsage()).toMatchObject({ perChat: [{ photoCount: 1 }] })
})

// Files 5 (partial) and 6 (deleted) do not count. The others hold a, b, c, f and g, hence 500
// bytes, and their four distinct chunk lists make four files. The PDF adds nothing to `files`,
// because the picture before it has already claimed a and b. Tea and home tie at 200 and keep the
// order in which they were first seen.
it('counts each chunk of the complete files once, in total and for each chat', async () => {
  await hold('1', 'tea', 'ab', { mime: 'image/png' })
  await hold('2', 'work', 'ab', { mime: 'application/pdf' })
  await hold('3', 'work', 'c', { mime: 'audio/mpeg' })
  await hold('4', 'work', 'c', { mime: 'audio/mpeg' })
  await hold('5', 'tea', 'd', { downloadStatus: 'partial' })
  await hold('6', 'tea', 'e', { isDeleted: true })
  await hold('7', 'home', 'f', { mime: 'video/mp4', coverFileId: '8' })
  await hold('8', 'home', 'g', { mime: 'image/jpeg', role: 'cover', partOf: '7' })

  expect(await storage.calculateUsage()).toMatchObject({
    totalBytes: 500,
    sharedBytes: 200,
    fileCount: 4,
    perCategory: { photos: 300, videos: 100, audio: 100, files: 0 },
    perChat: [
      { chatId: 'work', totalBytes: 300, sharedBytes: 200, audioCount: 2, audioBytes: 100 },
      { chatId: 'tea', totalBytes: 200, sharedBytes: 200, photoCount: 1, fileCount: 0 },
      { chatId: 'home', totalBytes: 200, videoCount: 1, photoCount: 0, photoBytes: 100 },
    ],
  })
})

it('clears by chat, by kind and in full, sparing chunks that other complete files need', async () => {
  await hold('1', 'tea', 'ab')
  await hold('2', 'work', 'ab')
  await hold('3', 'work', 'cd', { mime: 'video/mp4' })
  await hold('4', 'home', 'cd', { downloadStatus: 'partial' })

  // Work still needs a and b, so clearing tea resets its row but frees nothing.
  expect([await storage.clearChatCache('tea'), await heldChunks()]).toEqual([0, 'abcd'])
  expect([await storage.clearCategoryCache('videos'), await heldChunks()]).toEqual([200, 'ab'])
  // File 4 did not protect c and d, being partial. It keeps its status, but its chunk count drops
  // from 2 to 0.
  expect(await states()).toEqual(['1 none 0', '2 complete 2', '3 none 0', '4 partial 0'])
  expect([await storage.clearAllCache(), await heldChunks()]).toEqual([200, ''])
  expect((await storage.calculateUsage()).totalBytes).toBe(0)
})

it('cleans up the oldest files until the rest fit, but no recent or retained one', async () => {
  await db.chats.bulkAdd([chatRow('album', { forever: true }), chatRow('week', { days: 7 })])
  await hold('forever', 'album', 'a', daysOld(99))
  await hold('just-fetched', 'week', 'b', daysOld(90))
  await hold('oldest', 'tea', 'c', daysOld(80))
  await hold('copy', 'tea', 'c', daysOld(70))
  await hold('old', 'tea', 'd', daysOld(60))
  await hold('recent', 'tea', 'e', daysOld(29))
  const cleanUp = (maxStorageBytes: number, autoCleanupEnabled = true, held = heldElsewhere) =>
    storage.autoCleanup({ maxStorageBytes, autoCleanupEnabled, keepDays: 30 }, held)

  expect([await cleanUp(1, true, async () => new Set()), await heldChunks()]).toEqual([0, 'abcde'])
  // Nothing happens when cleanup is off, when the limit is 0, or when the 500 bytes held just fit.
  expect([await cleanUp(1, false), await cleanUp(0), await cleanUp(500)]).toEqual([0, 0, 0])
  // Clearing 'oldest' alone frees nothing, as 'copy' also holds c. Both must go to free 100 bytes.
  expect([await cleanUp(400), await heldChunks()]).toEqual([100, 'abde'])
  // Only d can go. The other 300 bytes are protected, so the usage stays above the limit.
  expect([await cleanUp(1), await heldChunks()]).toEqual([100, 'abe'])
})
