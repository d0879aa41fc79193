/**
 * Keeps the page's row of each node row, so that screens redraw only the rows that have changed.
 * `basis` is whatever else the rows depend on; when it changes, all are made anew.
 */
export class RowCache {
  #basis: unknown
  #rows = new WeakMap<object, unknown>()

  map<Source extends object, Row>(
    sources: readonly Source[],
    make: (source: Source) => Row,
    basis?: unknown,
  ): Row[] {
    if (basis !== this.#basis) {
      this.#basis = basis
      this.#rows = new WeakMap()
    }
    return sources.map((source) => {
      const known = this.#rows.get(source)
      // A cache belongs to one watch, whose rows are all made by the same function.
      if (known) return known as Row
      const row = make(source)
      this.#rows.set(source, row)
      return row
    })
  }
}
