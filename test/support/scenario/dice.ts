import { createHash } from 'node:crypto'

/** Random choices that depend only on the seed. */
export class Dice {
  #throws = 0

  constructor(private readonly seed: string) {}

  /** Returns an integer from `min` to `max`, both included. */
  between(min: number, max: number): number {
    const hash = createHash('sha256')
      .update(`${this.seed}:${this.#throws++}`)
      .digest()
    return min + (hash.readUInt32BE() % (max - min + 1))
  }

  pick<Item>(items: readonly [Item, ...Item[]]): Item
  pick<Item>(items: readonly Item[]): Item | undefined
  pick<Item>(items: readonly Item[]): Item | undefined {
    return items[this.between(0, Math.max(0, items.length - 1))]
  }
}
