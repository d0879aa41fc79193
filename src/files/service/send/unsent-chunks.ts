import { acquireTabLock, type ReleaseLock, tryTabLock } from '@/platform/tabs/tab-locks'
import type { ChunkPins } from '../chunk-pins'
import type { FileDatabase } from '../deps'
import { dropUnusedChunks } from '../stored-chunks'

/** A send's list is rewritten once for this many chunks, so fewer than that can be left behind. */
const CHUNKS_PER_WRITE = 8

const listIdOf = (fileId: string): string => `unsent:${fileId}`

/**
 * Lists the chunks of running sends, so that they can be dropped if the page closes before a file's
 * row names them. The sending tab holds a lock on each list.
 */
export class UnsentChunks {
  readonly #locks = new Map<string, ReleaseLock>()

  constructor(private readonly deps: { db: FileDatabase; pins: ChunkPins }) {}

  /** Call before each chunk is stored, with all of the send's chunks so far. */
  async note(fileId: string, hashes: ReadonlySet<string>): Promise<void> {
    if (hashes.size % CHUNKS_PER_WRITE) return
    const id = listIdOf(fileId)
    if (!this.#locks.has(id)) this.#locks.set(id, await acquireTabLock(this.#lockName(id)))
    await this.deps.db.looseChunks
      .put({ id, chunks: [...hashes] })
      // On a full disk, storing the chunk fails next, with the error that the user should see.
      .catch((error: unknown) =>
        console.warn('[FileService] Unsent chunks were not listed:', error),
      )
  }

  /** Call when a send has ended, either way. */
  async forget(fileId: string): Promise<void> {
    const id = listIdOf(fileId)
    const release = this.#locks.get(id)
    this.#locks.delete(id)
    if (release) await this.deps.db.looseChunks.delete(id).finally(release)
  }

  /** Drops the chunks that pages have listed, for sends or deletions, and left when they closed. */
  async sweep(): Promise<void> {
    const { looseChunks } = this.deps.db
    for (const { id, chunks } of await looseChunks.toArray()) {
      const release = await tryTabLock(this.#lockName(id))
      if (!release) continue
      release()
      await dropUnusedChunks(this.deps, chunks)
      await looseChunks.delete(id)
    }
  }

  /** Gives up the running sends, as a closing tab does. */
  abandon(): void {
    for (const release of this.#locks.values()) release()
  }

  #lockName(listId: string): string {
    return `kiv-send:${this.deps.db.name}:${listId}`
  }
}
