/*
 * Compares the folders being watched with those that are needed, and starts or ends watches to
 * bring the two in line.
 */
import { SharedRuns } from '@/base/shared-runs'
import type { FolderAccess } from './access/folder-access'

/** Keeps exactly the folders watched that somebody needs. */
export class FolderWatches {
  readonly #watched = new Set<string>()
  readonly #updates = new SharedRuns<void>(() => this.#update())

  constructor(
    private readonly access: Pick<FolderAccess, 'watch' | 'unwatch'>,
    private readonly neededFolders: () => Promise<Iterable<string>>,
    private readonly onChange: (folderUri: string) => void,
  ) {}

  /** Call this when the needed folders may have changed, or to retry those that failed. */
  update = (): Promise<void> => this.#updates.run('')

  async #update(): Promise<void> {
    const needed = new Set(await this.neededFolders())
    // A `Set` may lose its current entry while it is being iterated, so `#unwatch` can delete from
    // it here.
    for (const uri of this.#watched) if (!needed.has(uri)) await this.#unwatch(uri)
    for (const uri of needed) if (!this.#watched.has(uri)) await this.#watch(uri)
  }

  async #watch(uri: string): Promise<void> {
    try {
      await this.access.watch(uri, () => this.onChange(uri))
      // Recorded only once the watch has started, so a folder that failed is tried again by the
      // next `update`.
      this.#watched.add(uri)
    } catch (error) {
      console.warn('[FolderSync] Не следить за папкой:', error)
    }
  }

  async #unwatch(uri: string): Promise<void> {
    // Forgotten even if the call below fails, so the folder can be watched afresh later.
    this.#watched.delete(uri)
    await this.access.unwatch(uri).catch(() => {})
  }
}
