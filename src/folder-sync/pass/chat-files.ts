import { fileRootHash } from '@/files/chunks/hashes'
import { chunkSizeFor } from '@/files/chunks/layout'
import { stripImageMetadata } from '@/files/describe/strip-image-metadata'
import type { ChatFileEntry } from '../ports'

/** The chat's files, found by their content. */
export class ChatFiles {
  readonly #byHash = new Map<string, ChatFileEntry>()
  /** By file size, the unusual chunk sizes with which such files were announced. */
  readonly #chunkSizes = new Map<number, Set<number>>()

  constructor(readonly all: readonly ChatFileEntry[]) {
    for (const file of all) this.add(file)
  }

  add(file: ChatFileEntry): void {
    if (!file.hash) return
    if (!this.#byHash.get(file.hash)?.isHere) this.#byHash.set(file.hash, file)
    if (hasUsualChunks(file)) return
    const sizes = this.#chunkSizes.get(file.size) ?? new Set()
    this.#chunkSizes.set(file.size, sizes.add(file.chunkSize!))
  }

  /** Returns the file with one of these hashes. One whose bytes are here comes first. */
  find(hashes: readonly string[]): ChatFileEntry | undefined {
    const found = hashes.flatMap((hash) => this.#byHash.get(hash) ?? [])
    return found.find(({ isHere }) => isHere) ?? found[0]
  }

  chunkSizesOf(size: number): number[] {
    return [...(this.#chunkSizes.get(size) ?? [])]
  }
}

/** Whether the file's root hash is that of its bytes cut into the usual chunks. */
export const hasUsualChunks = ({ size, chunkSize }: ChatFileEntry): boolean =>
  chunkSize === undefined || chunkSize === chunkSizeFor(size)

/** A file's content under all the hashes by which the chat may know it. */
export interface ContentHashes {
  /** The root hash of the bytes in the folder. */
  hash: string
  /** Hash and size as sent. A photo is sent without its metadata. */
  sentHash: string
  sentSize: number
  all: string[]
}

export async function contentHashesOf(file: File, chatFiles: ChatFiles): Promise<ContentHashes> {
  const hash = await fileRootHash(file)
  const { file: sent } = await stripImageMetadata(file)
  const sentHash = sent === file ? hash : await fileRootHash(sent)
  const all = [sentHash, hash]
  for (const chunkSize of chatFiles.chunkSizesOf(sent.size))
    all.push(await fileRootHash(sent, chunkSize))
  return { hash, sentHash, sentSize: sent.size, all }
}
