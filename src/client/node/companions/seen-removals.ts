import type { PersonalValue, StorageTarget } from '@/collections/personal/record-store'
import { nowMicroseconds } from '@/protocol/time'

interface SeenCollection {
  /** When each listed record was written (µs), by key. */
  listed: ReadonlyMap<string, number>
  /** When each record was removed (µs), by key. */
  removed: Map<string, number>
}

/**
 * A local node tells what the account's collections hold, but not what was removed from them. This
 * infers the removals from successive snapshots of a collection.
 */
export class SeenRemovals {
  readonly #collections = new Map<string, SeenCollection>()

  /** Takes a snapshot of a collection. */
  take(target: StorageTarget, name: string, values: readonly PersonalValue[]): void {
    const id = idOf(target, name)
    const listed = new Map(values.map(({ key, ts }) => [key, ts]))
    const { removed, ...before } = this.#collections.get(id) ?? { listed, removed: new Map() }
    for (const [key, writtenAt] of before.listed)
      // The record may come from a device whose clock is ahead of ours.
      if (!listed.has(key)) removed.set(key, Math.max(nowMicroseconds(), writtenAt + 1))
    for (const key of listed.keys()) removed.delete(key)
    this.#collections.set(id, { listed, removed })
  }

  /** Maps the key of each removed record to the time of its removal (µs). */
  of(target: StorageTarget, name: string): Map<string, number> {
    return new Map(this.#collections.get(idOf(target, name))?.removed)
  }
}

const idOf = ({ chat, owner }: StorageTarget, name: string) => [chat, owner, name].join(' ')
