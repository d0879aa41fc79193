/*
 * Reports and frees the space that chunks and copies take on a shell's disk. A chunk gets its
 * class and retention through the chat it was stored for, as last set by `chatClass` and
 * `retention`. These settings and the budget are held in memory, while each report or reclaim
 * lists the disk anew.
 */
import { join } from 'node:path'
import type { StorageBridge } from '@/platform/native/storage'
import type { ChunkFact } from '@/storage/chunk-store'
import { type ShellDisk, sumSizes } from './disk'

const [UNKNOWN, GROUP, DIRECT] = [0, 1, 2]
/**
 * The position is the rank. With `upTo` DIRECT, ranks 0 and 1 qualify: GROUP and DIRECT chunks may
 * go, UNKNOWN ones stay.
 */
const EVICTION_ORDER = [GROUP, DIRECT, UNKNOWN]
const DAY_MS = 86_400_000

/** Returns the desktop's `storage`. `chatOfChunk` has the chat that each chunk was stored for. */
export function createStorage(
  disk: ShellDisk,
  chatOfChunk: ReadonlyMap<string, string | undefined>,
): StorageBridge {
  const classes = new Map<string, number>()
  const retentions = new Map<string, { forever?: true; days?: number }>()
  let budget: number | null = null

  // Chunks without a known chat share the empty name, which `byChat` leaves out of its list.
  const chatOf = ({ hash }: ChunkFact) => chatOfChunk.get(hash) ?? ''
  const classOf = (chunk: ChunkFact) => classes.get(chatOf(chunk)) ?? UNKNOWN
  const rankOf = (chunk: ChunkFact) => EVICTION_ORDER.indexOf(classOf(chunk))

  function isRetained(chunk: ChunkFact): boolean {
    const { forever, days } = retentions.get(chatOf(chunk)) ?? {}
    // Days count from `storedAt`, not from the last use: under a rule of 7 days, a chunk stored 8
    // days ago is no longer held. A chat without a rule holds nothing.
    return forever ?? (days !== undefined && chunk.storedAt + days * DAY_MS > Date.now())
  }

  const byChat = (chunks: ChunkFact[]) =>
    [...new Set(chunks.map(chatOf))]
      .filter(Boolean)
      .map((chat) => ({ chat, bytes: sumSizes(chunks.filter((chunk) => chatOf(chunk) === chat)) }))

  async function listCopies() {
    const paths = (await disk.list('copies')).map((path) => join(disk.path('copies'), path))
    return Promise.all(paths.map(async (path) => ({ path, size: 0, ...(await disk.stat(path)) })))
  }

  return {
    async usage() {
      const [chunks, copies] = await Promise.all([disk.chunkFacts(), listCopies()])
      const totalOf = (files: { size: number }[]) => ({
        bytes: sumSizes(files),
        count: files.length,
      })
      const ofClass = (wanted: number) => chunks.filter((chunk) => classOf(chunk) === wanted)
      return {
        total: sumSizes([...chunks, ...copies]),
        byClass: Object.fromEntries(EVICTION_ORDER.map((each) => [each, totalOf(ofClass(each))])),
        free: disk.free,
        budget,
        chunks: totalOf(chunks),
        copies: totalOf(copies),
        heldForever: byChat(chunks.filter((chunk) => retentions.get(chatOf(chunk))?.forever)),
      }
    },

    // Chunks of UNKNOWN class count too, if their chat is known.
    onlyHere: async () =>
      byChat((await disk.chunkFacts()).filter((chunk) => classOf(chunk) !== GROUP)),

    async reclaim(bytes, upTo) {
      const chunks = (await disk.chunkFacts())
        .filter((chunk) => !isRetained(chunk) && rankOf(chunk) <= EVICTION_ORDER.indexOf(upTo))
        .sort((a, b) => rankOf(a) - rankOf(b) || a.usedAt - b.usedAt)
        .map(({ hash, size }) => ({ path: disk.path('chunks', hash), size }))
      let freed = 0
      // Copies go first, whatever `upTo` says, then chunks by rank and least recent use. Whole
      // files go, so asking for 100 with files of 60 and 70 frees 130 and leaves `short` at 0.
      for (const { path, size } of [...(await listCopies()), ...chunks]) {
        if (freed >= bytes) break
        await disk.remove(path)
        freed += size
      }
      return { freed, short: Math.max(0, bytes - freed) }
    },

    budget: (bytes) => void (budget = bytes),
    chatClass: (chat, chatClass) => void classes.set(chat, chatClass),
    retention: (chat, rule) => void retentions.set(chat, rule),
  }
}
