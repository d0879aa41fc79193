/** Reaches one personal collection without knowing where the account's storage chat is. */
export interface PersonalRecordStore {
  /** Returns the storage chat and the owner's DID. Rejects if there is no storage chat yet. */
  where(): Promise<StorageTarget>
  /** Resolves to undefined or null if the key has no value. */
  value(chat: string, owner: string, key: string): Promise<unknown>
  /** An empty body removes the value. */
  write(
    chat: string,
    record: { owner: string; name: string; key: string; body: object },
  ): Promise<unknown>
  nowMicros(): number
}

/** Where an identity's personal collections are. */
export interface StorageTarget {
  /** The id of the storage chat. */
  chat: string
  /** The identity's DID. */
  owner: string
}

export interface PersonalValue {
  key: string
  state: unknown
  /** In microseconds. */
  ts: number
}

/** What a record is about: `y` is the kind of thing, `i` its id. */
export interface PersonalPointer {
  y: string
  i: string
}

export interface PersonalRecordBody {
  t: PersonalPointer
  s: Record<string, unknown>
}

/** Returns the rest of a record key, or undefined if the prefix differs or nothing follows it. */
export const stripKeyPrefix = (prefix: string, key: string): string | undefined =>
  key.startsWith(prefix) && key.length > prefix.length ? key.slice(prefix.length) : undefined

/** Maps what was removed from a collection to the time of the removal (µs), given its records' keys. */
export const removedIds = (
  removals: ReadonlyMap<string, number>,
  idOf: (key: string) => string | undefined,
): Map<string, number> => new Map(Array.from(removals, ([key, ts]) => [idOf(key) ?? key, ts]))
