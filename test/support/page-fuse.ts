import { Dexie, type DBCore, type DBCoreTable, type DBCoreTransaction } from 'dexie'

const REQUESTS = ['get', 'getMany', 'query', 'openCursor', 'count', 'mutate'] as const

/**
 * Simulates closing a page. Transactions that have begun still finish; later ones never answer, so
 * the page's code stops where it stands and not even its error handlers run.
 */
export class PageFuse {
  /** The number of write transactions that the page has begun. */
  writes = 0
  isBlown = false
  /** Resolves when the page is closed. */
  readonly blown: Promise<void>
  #resolve!: () => void
  #fatalWrite = Infinity
  readonly #frozen = new WeakSet<DBCoreTransaction>()

  /** `db` must not be open yet. `onBlow` runs synchronously at the moment of closing. */
  constructor(
    db: Dexie,
    private readonly onBlow: () => void,
  ) {
    this.blown = new Promise((resolve) => (this.#resolve = resolve))
    db.use({ stack: 'dbcore', name: 'PageFuse', create: (core) => this.#guard(core) })
  }

  /** Closes the page just before its `nth` write transaction from now, counting from 1. */
  blowAtWrite(nth: number): void {
    this.#fatalWrite = this.writes + nth
  }

  blow(): void {
    if (this.isBlown) return
    this.isBlown = true
    this.onBlow()
    this.#resolve()
  }

  #guard(core: DBCore): Partial<DBCore> {
    return {
      transaction: (stores, mode, options) => {
        if (mode === 'readwrite' && ++this.writes >= this.#fatalWrite) this.blow()
        const transaction = core.transaction(stores, mode, options)
        if (this.isBlown) this.#frozen.add(transaction)
        return transaction
      },
      table: (name) => this.#guardTable(core.table(name)),
    }
  }

  #guardTable(table: DBCoreTable): DBCoreTable {
    const guarded = REQUESTS.map((name) => [
      name,
      (request: { trans: DBCoreTransaction }) =>
        this.#frozen.has(request.trans)
          ? new Dexie.Promise(() => {})
          : // Each method gets the request that was made to it, which TypeScript cannot correlate.
            table[name](request as never),
    ])
    return { ...table, ...Object.fromEntries(guarded) }
  }
}
