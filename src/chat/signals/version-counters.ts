import { shallowReactive, toRaw } from 'vue'

/** A reactive version counter per key. Reading one key's version tracks only that key. */
export class VersionCounters {
  readonly #numbers = shallowReactive(new Map<string, number>())

  of = (subject: string): number => this.#numbers.get(subject) ?? 0

  increment(subject: string): void {
    // Read through `toRaw`, so that the writer does not become a dependent of this key.
    this.#numbers.set(subject, (toRaw(this.#numbers).get(subject) ?? 0) + 1)
  }
}
