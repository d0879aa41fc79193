import { logError } from '@/base/errors'
import type { FileMetadataRow } from '@/storage/schema'
import type { ChunkPins } from './chunk-pins'
import type { FileDatabase } from './deps'
import { NO_DOWNLOAD } from './file-rows'
import { dropUnusedChunks } from './stored-chunks'

type DeletedFile = Pick<FileMetadataRow, 'id' | 'chunks'>

const listIdOf = (fileId: string): string => `deleted:${fileId}`

/**
 * Drops the chunks of deleted files in the background. All file rows have to be read to learn whether
 * another file uses them, so the files that are deleted meanwhile share the next reading. Otherwise a
 * member who deletes a thousand files would hold up the chat for minutes.
 */
export class DeletedChunks {
  #waiting: DeletedFile[] = []
  #isDropping = false

  constructor(private readonly deps: { db: FileDatabase; pins: ChunkPins }) {}

  /** Resolves once the chunks will be dropped even if this page closes. */
  async add({ id, chunks }: DeletedFile): Promise<void> {
    await this.deps.db.looseChunks.put({ id: listIdOf(id), chunks })
    this.#waiting.push({ id, chunks })
    if (!this.#isDropping) void this.#dropAll()
  }

  async #dropAll(): Promise<void> {
    this.#isDropping = true
    while (this.#waiting.length) {
      const files = this.#waiting
      this.#waiting = []
      await this.#drop(files).catch(logError('[FileService] Deleted chunks were not dropped:'))
    }
    this.#isDropping = false
  }

  async #drop(files: readonly DeletedFile[]): Promise<void> {
    const { fileMetadata, looseChunks } = this.deps.db
    await dropUnusedChunks(this.deps, new Set(files.flatMap(({ chunks }) => chunks)))
    for (const { id } of files) await fileMetadata.update(id, NOTHING_HELD)
    await looseChunks.bulkDelete(files.map(({ id }) => listIdOf(id)))
  }
}

export const NOTHING_HELD = {
  ...NO_DOWNLOAD,
  downloadStatus: 'none',
  downloadedChunks: 0,
} as const
