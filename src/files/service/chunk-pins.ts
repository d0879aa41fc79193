/** Tracks the chunks of running sends and downloads, which must not be evicted or dropped. */
export class ChunkPins {
  readonly #groups = new Set<ReadonlySet<string>>()

  /** Pins the hashes in the set, including those added later, until the result is called. */
  pin(hashes: ReadonlySet<string>): () => void {
    this.#groups.add(hashes)
    return () => void this.#groups.delete(hashes)
  }

  has(hash: string): boolean {
    for (const group of this.#groups) if (group.has(hash)) return true
    return false
  }
}
