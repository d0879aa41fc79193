/** A sent chunk is queued again when this many later beacons have dealt it to us. */
const BLOB_RESEND_AFTER_REPEATS = 2

/** What a requester's latest frame asks of this holder. */
export interface ChunkOrder {
  /** The chunks that the requester lacks, the most urgent first. */
  need: readonly string[]
  /** The chunks that were dealt to us and that we hold. */
  share: readonly string[]
  /** The chunks that were dealt to other holders. */
  elsewhere: ReadonlySet<string>
}

/** The chunks that a holder owes one requester, and those that may still be on their way. */
export class SendQueue {
  #queue: string[] = []
  /** The chunks that the requester lacked at its last request. */
  #needed: ReadonlySet<string> = new Set()
  /**
   * How often each sent chunk has been dealt to us again, in the order they were sent. It is -1 if the
   * chunk was sent for somebody else, and this requester has not dealt it to us yet.
   */
  readonly #sent = new Map<string, number>()

  get size(): number {
    return this.#queue.length
  }

  get claim(): string[] {
    return [...this.#queue, ...this.#sent.keys()]
  }

  /** Takes the next chunk, which counts as sent from now on. */
  take(): string | undefined {
    const hash = this.#queue.shift()
    if (hash) this.#sent.set(hash, 0)
    return hash
  }

  /**
   * Counts a chunk that is sent for somebody else as sent, because this requester receives it too. That
   * includes a chunk that it has not asked us for yet: its request may arrive when the chunk has just left.
   */
  skip(hash: string): void {
    if (!this.#needed.has(hash)) return
    const isQueued = this.#queue.includes(hash)
    if (isQueued) this.#queue = this.#queue.filter((queued) => queued !== hash)
    this.#sent.set(hash, isQueued ? 0 : Math.min(0, this.#sent.get(hash) ?? -1))
  }

  /** Drops a chunk that was taken but could not be sent. */
  forget(hash: string): void {
    this.#sent.delete(hash)
  }

  /** Stops expecting that chunks already sent will still arrive. */
  forgetSent(): void {
    this.#sent.clear()
  }

  update({ need, share, elsewhere }: ChunkOrder): void {
    this.#needed = new Set(need)
    const lost = this.#takeLost(this.#needed, elsewhere)
    const queued = new Set(this.#queue.filter((hash) => !elsewhere.has(hash)))
    for (const hash of share) if (this.#countRequest(hash)) queued.add(hash)
    const inOrder = need.filter((hash) => queued.has(hash))
    this.#queue = [...new Set([...lost, ...inOrder])]
  }

  /** Chunks travel in order, so one that is still needed after a later one has arrived is lost. */
  #takeLost(needed: ReadonlySet<string>, elsewhere: ReadonlySet<string>): string[] {
    const sent = [...this.#sent.keys()]
    const lastArrived = sent.findLastIndex((hash) => !needed.has(hash))
    const settled = sent.slice(0, lastArrived + 1)
    for (const hash of [...settled, ...elsewhere]) this.#sent.delete(hash)
    return settled.filter((hash) => needed.has(hash) && !elsewhere.has(hash))
  }

  /**
   * Returns true if a requested chunk should be queued. One that was sent already is sent again only
   * after several requests, because the first may have crossed it in flight.
   */
  #countRequest(hash: string): boolean {
    const repeats = this.#sent.get(hash)
    if (repeats !== undefined && repeats + 1 < BLOB_RESEND_AFTER_REPEATS) {
      this.#sent.set(hash, repeats + 1)
      return false
    }
    this.#sent.delete(hash)
    return true
  }
}
