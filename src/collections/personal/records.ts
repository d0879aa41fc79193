// The formats of the account's personal records. A parser returns undefined for a record that it
// cannot use.

import { asFiniteNumber, asNonEmptyString as text, omitNullish } from '@/base/values'
import { fieldsOf, sha256Hex } from '@/protocol/encoding'
import { stripKeyPrefix, type PersonalRecordBody, type PersonalValue } from './record-store'

type KeyedState = Pick<PersonalValue, 'key' | 'state'>

/**
 * Drops the entries that are not strings and keeps the others in order. Anything but an array
 * gives undefined, so one bad entry does not cost the whole list.
 */
const texts = (value: unknown) =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : undefined
/**
 * Treats an empty list like a missing one, so that no empty array is stored.
 */
const filled = <Entry>(list: readonly Entry[] | undefined) => (list?.length ? list : undefined)

// ── Contacts ──

export const CONTACT_GROUPS = ['work', 'personal', 'other'] as const

export interface ContactRecord {
  did: string
  addedAtMicros: number
  name?: string
  /** Set if the user gave the person no nickname, so that `name` is the name last seen. */
  hasNoNickname?: true
  coldPublicKey?: string
  hotPublicKey?: string
  group?: (typeof CONTACT_GROUPS)[number]
  note?: string
  /** When the account received the record (µs). */
  writtenAt?: number
}

/**
 * The DID is read back from this key, not from the body, so parseContactKey must stay its exact
 * inverse.
 */
export const contactRecordKey = (did: string): string => `contact:${did}`
export const parseContactKey = (key: string): string | undefined => stripKeyPrefix('contact:', key)

/**
 * The short field names are the stored format and must match those in parseContactRecord.
 * `writtenAt` is left out because it tells when the record was received.
 */
export const contactRecordBody = (contact: ContactRecord): PersonalRecordBody => ({
  t: { y: 'account', i: contact.did },
  s: omitNullish({
    at: contact.addedAtMicros,
    n: text(contact.name),
    nn: contact.hasNoNickname,
    c: text(contact.coldPublicKey),
    hk: text(contact.hotPublicKey),
    g: contact.group,
    nt: text(contact.note),
  }),
})

export function parseContactRecord(key: string, state: unknown): ContactRecord | undefined {
  const { at, n, nn, c, hk, g, nt } = fieldsOf(state)
  const [did, addedAtMicros] = [parseContactKey(key), asFiniteNumber(at)]
  // A time of 0 is refused just like a missing one.
  if (!did || !addedAtMicros) return undefined
  // An unknown group is dropped, and the rest of the contact is still used.
  const group = CONTACT_GROUPS.find((known) => known === g)
  const details = { name: text(n), coldPublicKey: text(c), hotPublicKey: text(hk), note: text(nt) }
  // Gives true or undefined but not false, as the type of the field demands.
  const hasNoNickname = nn === true || undefined
  return { did, addedAtMicros, ...omitNullish({ ...details, hasNoNickname, group }) }
}

// ── Folders ──

export interface FolderRecord {
  id: string
  name: string
  order: number
  icon?: string
  /** Carried unchanged: the folders store validates them. */
  conditions: readonly unknown[]
  includedChatIds?: readonly string[]
  excludedChatIds?: readonly string[]
  stamp?: number
}

export const folderRecordKey = (id: string): string => `folder:${id}`
export const parseFolderKey = (key: string): string | undefined => stripKeyPrefix('folder:', key)

/**
 * The pointer names the account, not the folder: the folder's id is stored only in the record key.
 * Empty lists are left out, and parseFolderRecord makes up for the missing conditions.
 */
export const folderRecordBody = (folder: FolderRecord, ownDid: string): PersonalRecordBody => ({
  t: { y: 'account', i: ownDid },
  s: omitNullish({
    n: folder.name,
    or: folder.order,
    ic: text(folder.icon),
    cs: filled(folder.conditions),
    inc: filled(folder.includedChatIds),
    exc: filled(folder.excludedChatIds),
    st: folder.stamp,
  }),
})

export function parseFolderRecord(key: string, state: unknown): FolderRecord | undefined {
  const { n, or, ic, cs, inc, exc, st } = fieldsOf(state)
  const [id, name, order] = [parseFolderKey(key), text(n), asFiniteNumber(or)]
  // Order is compared with undefined because 0 is a valid position. A folder without a name is
  // refused.
  if (!id || !name || order === undefined) return undefined
  const lists = { includedChatIds: texts(inc), excludedChatIds: texts(exc) }
  const optional = omitNullish({ ...lists, icon: text(ic), stamp: asFiniteNumber(st) })
  // Conditions that were left out come back as an empty array, whereas the chat lists stay absent.
  // An empty `includedChatIds` therefore does not survive a round trip as an empty array.
  return { id, name, order, conditions: Array.isArray(cs) ? cs : [], ...optional }
}

// ── Stickers ──

/** How much one device has used a sticker. */
export interface StickerHit {
  device: string
  file: string
  pack: string
  score: number
  updatedAtMs: number
}

export const parsePackKey = (key: string): string | undefined => stripKeyPrefix('chat:', key)

/** Maps the chat id of each pack that the account made to the time it was marked (µs). */
export const ownedPackTimes = (values: readonly KeyedState[]): Map<string, number> =>
  new Map(
    values.flatMap(({ key, state }) => {
      // A time of 0 is kept. The pair is wrapped in a second array because flatMap removes one
      // level.
      const [id, at] = [parsePackKey(key), asFiniteNumber(fieldsOf(state).t)]
      return id && at !== undefined ? [[id, at]] : []
    }),
  )

/**
 * The device must not contain a colon, since the parser ends it at the first one. The file may.
 */
export const stickerHitKey = (device: string, file: string): string => `hit:${device}:${file}`

export function parseStickerHitKey(key: string): { device: string; file: string } | undefined {
  // The key 'hit:a:b:c' gives device 'a' and file 'b:c'. The `s` flag lets the file part span line
  // breaks. Without a match, the empty array leaves both names undefined.
  const [, device, file] = /^hit:([^:]+):(.+)$/s.exec(key) ?? []
  return device && file ? { device, file } : undefined
}

/**
 * `time` is in microseconds, although StickerHit holds milliseconds: parseStickerHits divides by
 * 1000.
 */
export const stickerHitBody = (
  file: string,
  pack: string,
  score: number,
  time: number,
): PersonalRecordBody => ({ t: { y: 'file', i: file }, s: { s: score, u: time, p: pack } })

export const parseStickerHits = (values: readonly KeyedState[]): StickerHit[] =>
  values.flatMap(({ key, state }) => {
    const { s, u, p } = fieldsOf(state)
    const [names, score, time, pack] = [
      parseStickerHitKey(key),
      asFiniteNumber(s),
      asFiniteNumber(u),
      text(p),
    ]
    // Zero is a valid score, a negative one is not. One unusable record is skipped without losing
    // the others.
    if (!names || score === undefined || score < 0 || time === undefined || !pack) return []
    // Rounds to whole milliseconds: 1500 µs becomes 2 ms.
    return { ...names, pack, score, updatedAtMs: Math.round(time / 1000) }
  })

// ── Pools ──

export interface PoolRecord {
  slug: string
  serverUrl?: string | undefined
  name?: string | undefined
  poolKey?: string | undefined
  vaultPublicKey?: string | undefined
  vaultPrivateKey?: string | undefined
}

/**
 * Writes the pool key and the vault keys as they are, private key included, so the result must be
 * handled as a secret.
 */
export const poolToState = (pool: PoolRecord): Record<string, unknown> =>
  omitNullish({
    sl: pool.slug,
    url: text(pool.serverUrl),
    nm: text(pool.name),
    pk: text(pool.poolKey),
    vpub: text(pool.vaultPublicKey),
    vpriv: text(pool.vaultPrivateKey),
  })

export function poolFromState(state: unknown): PoolRecord | undefined {
  const { sl, url, nm, pk, vpub, vpriv } = fieldsOf(state)
  const slug = text(sl)
  const keys = { poolKey: text(pk), vaultPublicKey: text(vpub), vaultPrivateKey: text(vpriv) }
  // A pool needs either its pool key or both halves of the vault pair. With just one vault key and
  // no pool key, the record is refused.
  if (!slug || !(keys.poolKey || (keys.vaultPublicKey && keys.vaultPrivateKey))) return undefined
  return { slug, ...omitNullish({ serverUrl: text(url), name: text(nm), ...keys }) }
}

// ── Devices and hot keys ──

export interface DeviceRecord {
  id: string
  name: string
  platform: string
  push?: Record<string, unknown> | undefined
}

export const deviceRecordKey = (id: string): string => `device:${id}`

/**
 * Copies just three fields of `push`, so any others stay on the device. Without `push`, the field
 * is left out altogether.
 */
export const deviceRecordBody = ({
  id,
  name,
  platform,
  push,
}: DeviceRecord): PersonalRecordBody => ({
  t: { y: 'device', i: id },
  s: {
    n: name,
    pl: platform,
    ...(push && { push: omitNullish({ s: push.s, a: push.a, wp: push.wp }) }),
  },
})

/**
 * Uses the first 16 hex digits of the hash, which keeps the record key short. The public key
 * cannot be recovered from it, so the state has to carry it as `pk`.
 */
export const hotKeyRecordKey = (publicKey: string): string =>
  `hk:${sha256Hex(publicKey).slice(0, 16)}`

/**
 * Both key strings must be present and the time must be a finite number, 0 included. Otherwise the
 * whole record is refused.
 */
export function parseHotKeyRecord({ key, state }: KeyedState) {
  const fields = fieldsOf(state)
  const [pk, wk, at] = [text(fields.pk), text(fields.wk), asFiniteNumber(fields.at)]
  return key.startsWith('hk:') && pk && wk && at !== undefined ? { pk, wk, at } : undefined
}
