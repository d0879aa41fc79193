/*
 * Holds the descriptions of collections that need no declaration and decides which names a
 * collection may have. `kind` fills each table entry with defaults, and the name checks and
 * lookups rest on that one table. A new entry therefore makes its name valid at once, provided
 * that the name also fits the pattern.
 */
import type { CollectionDescription } from '@/protocol/events/collection-events'

/**
 * `rest` is spread last and so overrides the defaults: `pins` gets `w: 'm'` but keeps `h: 0`, at
 * which `withinHorizon` accepts records of any age.
 */
const kind = (sk: string, ot: string[], rest: Partial<CollectionDescription> = {}) => ({
  r: 'l',
  h: 0,
  p: 30,
  w: 'o',
  ot,
  sk,
  ...rest,
})

/** The collections that exist in every chat without being declared. */
export const COLLECTION_KINDS: Readonly<Record<string, CollectionDescription>> = {
  read: kind('time', ['chat'], { r: 'm', h: 28, p: 7 }),
  video: kind('play', ['file'], { h: 14, p: 7 }),
  audio: kind('play', ['file'], { h: 182 }),
  voice: kind('play', ['file'], { h: 14, p: 7 }),
  longread: kind('anchor', ['message', 'file'], { h: 28, p: 7 }),
  files: kind('meta', ['file'], { w: 'm' }),
  devices: kind('device', ['device']),
  settings: kind('setting', ['account']),
  hotkeys: kind('hotkey', ['account']),
  pinned: kind('time', ['chat']),
  stickerpacks: kind('time', ['chat']),
  stickerhits: kind('hit', ['file']),
  blocked: kind('time', ['chat', 'account']),
  chats: kind('chat', ['chat']),
  contacts: kind('contact', ['account']),
  pools: kind('pool', ['account']),
  stickers: kind('sticker', ['file']),
  folders: kind('folder', ['account']),
  pins: kind('time', ['message'], { w: 'm' }),
}

/**
 * The limit of 32 includes the prefix, which leaves 30 characters after "x.".
 */
export const COLLECTION_NAME_PATTERN = /^[a-z0-9._-]{1,32}$/

/**
 * An `in` check would also find inherited names: "constructor" fits the pattern and would pass as
 * built-in.
 */
export const isBuiltinCollection = (name: string): boolean => Object.hasOwn(COLLECTION_KINDS, name)

/** Custom collections start with "x." and exist only once their owner has declared them. */
export const isCollectionName = (name: string): boolean =>
  COLLECTION_NAME_PATTERN.test(name) && (isBuiltinCollection(name) || /^x\../.test(name))

/** Returns a copy, so that no caller can change the table. */
export const builtinDescription = (name: string): CollectionDescription | undefined =>
  isBuiltinCollection(name) ? structuredClone(COLLECTION_KINDS[name]) : undefined

export function stickersDescription(): CollectionDescription {
  const description = builtinDescription('stickers')
  if (!description) throw new Error('коллекции stickers нет в норме')
  return description
}
