import { visitInSteps } from '@/base/steps'
import type { FileMetadataRow } from '@/storage/schema'

export type MediaCategory = 'photos' | 'videos' | 'audio' | 'files'

/** The storage used by complete files. Sizes count plaintext bytes, and each chunk only once. */
export interface StorageUsage {
  totalBytes: number
  /** The part of the total that two or more chats hold. */
  sharedBytes: number
  /** Files with the same chunks count as one. */
  fileCount: number
  perCategory: Record<MediaCategory, number>
  /** Largest first. */
  perChat: ChatUsage[]
}

export type ChatUsage = ReturnType<typeof emptyChatUsage>

export interface ChunkUsageIndex {
  bytesOf: Map<string, number>
  chatsOf: Map<string, Set<string>>
}

const FIELD_PREFIXES = { photos: 'photo', videos: 'video', audio: 'audio', files: 'file' } as const

export const emptyChatUsage = (chatId: string) => ({
  chatId,
  totalBytes: 0,
  sharedBytes: 0,
  photoCount: 0,
  videoCount: 0,
  audioCount: 0,
  fileCount: 0,
  photoBytes: 0,
  videoBytes: 0,
  audioBytes: 0,
  fileBytes: 0,
})

export function mediaCategoryOf(mime: string): MediaCategory {
  if (mime.startsWith('image/')) return 'photos'
  if (mime.startsWith('video/')) return 'videos'
  return mime.startsWith('audio/') ? 'audio' : 'files'
}

/** Returns the plaintext length of one of a file's chunks. */
export function chunkByteLength(
  { chunks, size, chunkSize }: Pick<FileMetadataRow, 'chunks' | 'size' | 'chunkSize'>,
  index: number,
): number {
  if (!chunks.length) return 0
  const step = chunkSize > 0 ? chunkSize : Math.ceil(size / chunks.length)
  const rest = Math.max(0, size - index * step)
  return index === chunks.length - 1 ? rest : Math.min(step, rest)
}

/** Maps each chunk of the files to its size and to the chats that hold it. */
export async function chunkUsageIndex(files: readonly FileMetadataRow[]): Promise<ChunkUsageIndex> {
  const index: ChunkUsageIndex = { bytesOf: new Map(), chatsOf: new Map() }
  await visitInSteps(files, (file) =>
    file.chunks.forEach((hash, position) => {
      if (!index.bytesOf.has(hash)) index.bytesOf.set(hash, chunkByteLength(file, position))
      index.chatsOf.set(hash, (index.chatsOf.get(hash) ?? new Set<string>()).add(file.chatId))
    }),
  )
  return index
}

export function sumChunkBytes({ bytesOf }: ChunkUsageIndex, hashes: Iterable<string>): number {
  let bytes = 0
  for (const hash of hashes) bytes += bytesOf.get(hash) ?? 0
  return bytes
}

export async function usageOf(files: readonly FileMetadataRow[]): Promise<StorageUsage> {
  const index = await chunkUsageIndex(files)
  const sharedPart = (hashes: string[]) => hashes.filter((h) => index.chatsOf.get(h)!.size > 1)
  const perCategory = { photos: 0, videos: 0, audio: 0, files: 0 }
  const counted = new Set<string>()
  const chats = new Map<string, { usage: ChatUsage; counted: Set<string> }>()

  const contents = new Set<string>()

  await visitInSteps(files, ({ id, chatId, mime, partOf, chunks }) => {
    contents.add(chunks.join() || id)
    const category = mediaCategoryOf(mime)
    perCategory[category] += sumChunkBytes(index, addNew(counted, chunks))

    const chat = chats.get(chatId) ?? { usage: emptyChatUsage(chatId), counted: new Set<string>() }
    chats.set(chatId, chat)
    const added = addNew(chat.counted, chunks)
    const bytes = sumChunkBytes(index, added)
    chat.usage.totalBytes += bytes
    chat.usage.sharedBytes += sumChunkBytes(index, sharedPart(added))
    chat.usage[`${FIELD_PREFIXES[category]}Bytes`] += bytes
    // A film's cover or subtitles belong to the film, which the user sees as one file.
    if (!partOf) chat.usage[`${FIELD_PREFIXES[category]}Count`]++
  })

  return {
    totalBytes: sumChunkBytes(index, counted),
    sharedBytes: sumChunkBytes(index, sharedPart([...counted])),
    fileCount: contents.size,
    perCategory,
    perChat: Array.from(chats.values(), ({ usage }) => usage).sort(
      (a, b) => b.totalBytes - a.totalBytes,
    ),
  }
}

/** Adds the hashes to a set, and returns those that it did not have yet. */
const addNew = (seen: Set<string>, hashes: readonly string[]): string[] =>
  hashes.filter((hash) => !seen.has(hash) && seen.add(hash))
