import { shallowReactive } from 'vue'
import type { FileMetadataRow } from '@/storage/schema'
import { fileMetadataChanged, type FileRecord } from './file-record'

export interface FileRecordsDeps {
  readRows(ids: string[]): Promise<(FileMetadataRow | undefined)[]>
  /** Reports the ids of changed rows, or no ids if any may have changed. Returns a stop function. */
  watchRows(listener: (ids?: string[]) => void): () => void
  toRecord(row: FileMetadataRow): FileRecord
}

/** A running download does not write its holders or an idle holder to its row, so it is polled. */
const LIVE_STATE_POLL_MS = 1000

/**
 * The live records of the files that some screen holds. All holders share one watch of the table,
 * and the ids that are requested together are read with one query.
 */
export class FileRecords {
  /** Null marks a file that was looked up and has no row. */
  readonly #records = shallowReactive(new Map<string, FileRecord | null>())
  readonly #holdCounts = new Map<string, number>()
  readonly #stale = new Set<string>()
  #isReading = false
  #stopWatching: (() => void) | undefined
  #isPollDue = false

  constructor(private readonly deps: FileRecordsDeps) {}

  /** Reactive for this id alone. A record keeps its object identity until it changes. */
  readonly get = (id: string): FileRecord | undefined => this.#records.get(id) ?? undefined

  /** Whether the file has been looked up, which tells an unknown file from one still loading. */
  readonly isLoaded = (id: string): boolean => this.#records.has(id)

  /** Keeps these files' records up to date until the returned function is called. */
  hold(ids: readonly string[]): () => void {
    const unique = [...new Set(ids)]
    const added = unique.filter((id) => !this.#holdCounts.has(id))
    for (const id of unique) this.#holdCounts.set(id, (this.#holdCounts.get(id) ?? 0) + 1)
    if (added.length) this.#stopWatching ??= this.deps.watchRows(this.#refresh)
    this.#refresh(added)
    return () => this.#release(unique.splice(0))
  }

  #release(ids: readonly string[]): void {
    for (const id of ids) {
      const count = (this.#holdCounts.get(id) ?? 0) - 1
      if (count > 0) this.#holdCounts.set(id, count)
      else if (this.#holdCounts.delete(id)) this.#records.delete(id)
    }
    if (this.#holdCounts.size) return
    this.#stopWatching?.()
    this.#stopWatching = undefined
  }

  readonly #refresh = (ids: Iterable<string> = this.#holdCounts.keys()): void => {
    for (const id of ids) if (this.#holdCounts.has(id)) this.#stale.add(id)
    if (this.#isReading || !this.#stale.size) return
    this.#isReading = true
    queueMicrotask(() => void this.#readStale())
  }

  /** Only one read runs at a time, so that an older result cannot overwrite a newer one. */
  async #readStale(): Promise<void> {
    const ids = [...this.#stale]
    this.#stale.clear()
    try {
      const rows = await this.deps.readRows(ids)
      for (const [index, id] of ids.entries()) this.#publish(id, rows[index])
    } catch (error) {
      console.error('[FileRecords] File rows could not be read:', error)
    }
    this.#isReading = false
    this.#refresh([])
  }

  #publish(id: string, row: FileMetadataRow | undefined): void {
    if (!this.#holdCounts.has(id)) return
    const [before, now] = [this.#records.get(id), row ? this.deps.toRecord(row) : null]
    if (!before || !now || fileMetadataChanged(before, now)) this.#records.set(id, now)
    if (!now?.downloadActive || this.#isPollDue) return
    this.#isPollDue = true
    setTimeout(this.#poll, LIVE_STATE_POLL_MS)
  }

  readonly #poll = (): void => {
    this.#isPollDue = false
    this.#refresh([...this.#holdCounts.keys()].filter((id) => this.get(id)?.downloadActive))
  }
}
