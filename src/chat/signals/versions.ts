import { shallowReactive, toRaw } from 'vue'

/** A number for each subject that rises with its changes. Whoever reads one follows that one alone. */
export class Versions {
  readonly #numbers = shallowReactive(new Map<string, number>())

  of = (subject: string): number => this.#numbers.get(subject) ?? 0

  raise(subject: string): void {
    // Read as it is: whoever changes something does not follow it.
    this.#numbers.set(subject, (toRaw(this.#numbers).get(subject) ?? 0) + 1)
  }
}
