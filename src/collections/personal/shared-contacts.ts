import { asFiniteNumber, asNonEmptyString as text, omitNullish } from '@/base/values'
import type { ContactChangeTimes } from '@/keys/rows'
import { fieldsOf, isRecord } from '@/protocol/encoding'
import type { AccountRecords, AccountSnapshot, SharedThing } from './account-records'
import { type PersonalRecordBody, removedIds, stripKeyPrefix } from './record-store'

const CONTACTS = 'contacts'
export const CONTACT_GROUPS = ['work', 'personal', 'other'] as const

/** A contact as the account's devices share it. */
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
  /** Missing in the records of older versions. */
  changedAt?: ContactChangeTimes
  /** When the account received the record (µs). */
  writtenAt?: number
}

/**
 * Writes a contact's record for the account's other devices, or removes it. `setAt` is the time of the
 * change (µs), if that was earlier.
 */
export type ContactsWriter = (did: string, contact: ContactRecord | null, setAt?: number) => void

/** Tells where contacts come from. */
export interface ContactSource {
  /** The DID of the identity whose contacts they are. */
  owner: string
  storageChat: string
  /** False until this device has caught up with the others. */
  mayPublishMissing: boolean
  /** Maps each removed contact's DID to the time of the removal (µs). */
  removedDids: ReadonlyMap<string, number>
  /** Writes for their owner, even if the user has switched to another identity meanwhile. */
  write: ContactsWriter
}

/** The address book, as far as it takes part. */
export interface ContactsBook {
  setWriter(writer: ContactsWriter | null): void
  applyRemoteContacts(contacts: ContactRecord[], source: ContactSource): Promise<void>
}

const writerFor =
  (records: AccountRecords, owner?: string): ContactsWriter =>
  (did, contact, setAt) => {
    const body = contact ? contactRecordBody(contact) : undefined
    if (did) void records.write(CONTACTS, contactRecordKey(did), body, { setAt, owner })
  }

/** Keeps the address book in step with the account's contacts. */
export const sharedContacts = (records: AccountRecords, book: ContactsBook): SharedThing => ({
  name: CONTACTS,
  start() {
    book.setWriter(writerFor(records))
    return () => book.setWriter(null)
  },
  apply: async ({ place, isCaughtUp, values, removals }: AccountSnapshot) =>
    book.applyRemoteContacts(
      values.flatMap(({ key, state, ts: writtenAt }) => {
        const record = parseContactRecord(key, state)
        return record ? { ...record, writtenAt } : []
      }),
      {
        owner: place.owner,
        storageChat: place.chat,
        mayPublishMissing: isCaughtUp,
        removedDids: removedIds(await removals(), parseContactKey),
        write: writerFor(records, place.owner),
      },
    ),
})

// ── The record ──

export const contactRecordKey = (did: string): string => `contact:${did}`
export const parseContactKey = (key: string): string | undefined => stripKeyPrefix('contact:', key)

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
    ch: contact.changedAt,
  }),
})

/** Returns undefined for a record that cannot be used. */
export function parseContactRecord(key: string, state: unknown): ContactRecord | undefined {
  const { at, n, nn, c, hk, g, nt, ch } = fieldsOf(state)
  const [did, addedAtMicros] = [parseContactKey(key), asFiniteNumber(at)]
  if (!did || !addedAtMicros) return undefined
  const group = CONTACT_GROUPS.find((known) => known === g)
  const details = { name: text(n), coldPublicKey: text(c), hotPublicKey: text(hk), note: text(nt) }
  const hasNoNickname = nn === true || undefined
  const changedAt = isRecord(ch) ? parseChangeTimes(ch) : undefined
  return { did, addedAtMicros, ...omitNullish({ ...details, hasNoNickname, group, changedAt }) }
}

const parseChangeTimes = ({ nickname, note, group }: Record<string, unknown>): ContactChangeTimes =>
  omitNullish({
    nickname: asFiniteNumber(nickname),
    note: asFiniteNumber(note),
    group: asFiniteNumber(group),
  })
