/** Nobody asks for most marks, such as those of watches. */
const MAX_MARKS = 256

/** Remembers which frames have left the page, for those who wait for it. */
export class SentMarks {
  readonly #waiting = new Map<number, () => void>()
  readonly #marks = new Set<number>()

  /** Resolves once the frame has left, was refused or was given up. */
  whenSent(tag: number): Promise<void> {
    if (this.#marks.delete(tag)) return Promise.resolve()
    return new Promise((resolve) => this.#waiting.set(tag, resolve))
  }

  mark({ tag }: { tag?: unknown }): void {
    if (typeof tag !== 'number') return
    const resolve = this.#waiting.get(tag)
    if (resolve) {
      this.#waiting.delete(tag)
      return resolve()
    }
    this.#marks.add(tag)
    if (this.#marks.size > MAX_MARKS)
      for (const oldest of this.#marks) return void this.#marks.delete(oldest)
  }
}
