/*
 * Holds files waiting to be fetched in a list sorted by a numeric priority, with a set of their
 * ids beside it to refuse duplicates. A priority is worked out on entry and again when the active
 * chat changes, so ageing alone does not move a file. Insertion relies on the list being sorted,
 * and the other methods keep it so.
 */
import type { FileMetadataRow } from '@/storage/schema'

const FRESH_IN_ACTIVE_CHAT_MS = 5 * 60_000
const FRESH_ELSEWHERE_MS = 60 * 60_000

export interface PreloadQueueItem extends Pick<
  FileMetadataRow,
  'chatId' | 'mime' | 'size' | 'createdAt'
> {
  fileId: string
  priority: number
}

/** Lower numbers go first: the active chat before others, and within each, new files before old. */
export function autoDownloadPriority(
  chatId: string,
  activeChatId: string | undefined,
  createdAt: Date,
): number {
  const age = Date.now() - Number(createdAt)
  if (chatId === activeChatId) return age < FRESH_IN_ACTIVE_CHAT_MS ? 0 : 100
  return age < FRESH_ELSEWHERE_MS ? 200 : 300
}

/** The files that wait for an automatic download, by priority and then in order of arrival. */
export class PreloadQueue {
  #items: PreloadQueueItem[] = []
  readonly #fileIds = new Set<string>()

  get items(): readonly PreloadQueueItem[] {
    return this.#items
  }

  /** Does nothing if the file is queued already. */
  add(row: FileMetadataRow, activeChatId: string | undefined): void {
    const { id: fileId, chatId, mime, size, createdAt } = row
    if (this.#fileIds.has(fileId)) return
    const priority = autoDownloadPriority(chatId, activeChatId, createdAt)
    const item = { fileId, chatId, mime, size, createdAt, priority }
    // Goes behind its equals: with priorities 0, 100, 100, 200, a new 100 lands at index 3.
    this.#items.splice(this.#indexAfter(priority), 0, item)
    this.#fileIds.add(fileId)
  }

  take(): PreloadQueueItem | undefined {
    const item = this.#items.shift()
    // Frees the id, so the same file can be queued again later.
    if (item) this.#fileIds.delete(item.fileId)
    return item
  }

  removeWhere(isRemoved: (item: PreloadQueueItem) => boolean): void {
    // The ids go first, because the next line keeps just the items whose id remains.
    for (const { fileId } of this.#items.filter(isRemoved)) this.#fileIds.delete(fileId)
    this.#items = this.#items.filter(({ fileId }) => this.#fileIds.has(fileId))
  }

  reorder(activeChatId: string): void {
    for (const item of this.#items)
      item.priority = autoDownloadPriority(item.chatId, activeChatId, item.createdAt)
    // The sort is stable, so files of equal priority stay in their previous order.
    this.#items.sort((a, b) => a.priority - b.priority)
  }

  #indexAfter(priority: number): number {
    let [low, high] = [0, this.#items.length]
    while (low < high) {
      const middle = (low + high) >>> 1
      // Equal priorities move `low` up, so the search ends at the first greater one.
      if (this.#items[middle]!.priority > priority) high = middle
      else low = middle + 1
    }
    return low
  }
}
