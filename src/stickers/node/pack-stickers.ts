import type { StickerRecord } from '../service/deps'

type Records = readonly StickerRecord[]

/** Reads the "stickers" collection that a person has in a chat. */
export interface PackStickersReader {
  /** Returns a function that ends the watch. */
  watch(chatId: string, owner: string, onValues: (values: Records) => void): () => void
  read(chatId: string, owner: string): Promise<Records>
}

interface Entry {
  chatId: string
  stop: () => void
  latest?: Records
  reading?: Promise<Records>
}

/** Caches the stickers of packs that a local node keeps: one watch and at most one read for each pack. */
export function nodePackStickers(reader: PackStickersReader) {
  const entries = new Map<string, Entry>()

  function entryOf(chatId: string, owner: string): Entry {
    const key = `${chatId} -> ${owner}`
    const known = entries.get(key)
    if (known) return known
    const entry: Entry = { chatId, stop() {} }
    entries.set(key, entry)
    entry.stop = reader.watch(chatId, owner, (values) => (entry.latest = values))
    return entry
  }

  function drop(isDropped: (entry: Entry) => boolean): void {
    for (const [key, entry] of entries) {
      if (!isDropped(entry)) continue
      entry.stop()
      entries.delete(key)
    }
  }

  return {
    values(chatId: string, owner: string): Promise<Records> {
      const entry = entryOf(chatId, owner)
      if (entry.latest) return Promise.resolve(entry.latest)
      entry.reading ??= reader.read(chatId, owner).finally(() => delete entry.reading)
      return entry.reading
    },
    /** Call after a pack's records were written, so that the next read is fresh. */
    written: (chatId: string): void => drop((entry) => entry.chatId === chatId),
    forget: (): void => drop(() => true),
  }
}
