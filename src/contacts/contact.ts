import { omitNullish } from '@/base/values'
import type { ContactRecord } from '@/collections/personal/shared-contacts'
import type { ContactKeyRecord, ContactRow } from '@/keys/rows'
import { secureId } from '@/protocol/encoding'
import { accountTimeNow } from '@/storage/messages/relay-clock'

export type { ContactRecord }
export type Contact = ContactRow
export type ContactKey = ContactKeyRecord
export type ContactGroup = Contact['group']

/** What the user can write about a contact. */
export interface ContactDetails {
  nickname?: string | undefined
  note?: string | undefined
  group?: ContactGroup | undefined
}

/** An undefined field is removed from a stored row, and left out of a new one. */
export type ContactFields = { [Field in keyof Contact]?: Contact[Field] | undefined }

type ContactStart = ContactFields & Pick<Contact, 'localUserId' | 'avatarDid' | 'lastKnownName'>

const DETAILS = ['nickname', 'note', 'group'] as const

/** Adds when the user changed each detail. Those that differ from the contact's are changed now. */
export function withChangeTimes<Fields extends ContactFields>(
  contact: Partial<Contact>,
  fields: Fields,
) {
  const changedAt = { ...contact.changedAt }
  for (const field of DETAILS)
    if (field in fields && (fields[field] || '') !== (contact[field] || '')) {
      // The contact or its last change may come from a device whose clock is ahead of ours.
      const earliest = Math.max(Number(contact.addedAt ?? 0) * 1000, (changedAt[field] ?? 0) + 1)
      changedAt[field] = Math.max(accountTimeNow(), earliest)
    }
  return { ...fields, changedAt }
}

/** Returns the details that the user changed later in `one` than in `other`. */
export const laterDetails = (one: Pick<Contact, 'changedAt'>, other: Pick<Contact, 'changedAt'>) =>
  DETAILS.filter((field) => (one.changedAt?.[field] ?? 0) > (other.changedAt?.[field] ?? 0))

/** Builds a row for the table. A given key becomes the only entry of the key history. */
export function newContact(start: ContactStart, publicKey?: string): Contact {
  const addedAt = start.addedAt ?? new Date()
  const publicKeys = publicKey ? [newContactKey(publicKey, addedAt)] : []
  return {
    ...omitNullish(start),
    localUserId: start.localUserId,
    avatarDid: start.avatarDid,
    lastKnownName: start.lastKnownName,
    id: secureId('contact'),
    group: start.group ?? 'other',
    publicKeys,
    ...(publicKeys[0] && { currentPublicKeyId: publicKeys[0].id }),
    addedAt,
    commonChats: start.commonChats ?? [],
  }
}

export const newContactKey = (publicKey: string, seenAt = new Date()): ContactKey => ({
  id: secureId('cpk'),
  publicKey,
  firstSeen: seenAt,
  lastSeen: seenAt,
  isCurrent: true,
})

export const contactName = ({
  nickname,
  lastKnownName,
}: Pick<Contact, 'nickname' | 'lastKnownName'>): string => nickname || lastKnownName

/** The name to send to others, or an empty one if it is not known. A nickname is private. */
export const publicNameOf = ({
  avatarDid,
  lastKnownName,
}: Pick<Contact, 'avatarDid' | 'lastKnownName'>): string =>
  lastKnownName === avatarDid ? '' : lastKnownName.trim()

export const currentKeyOf = ({
  publicKeys,
  currentPublicKeyId,
  lastKnownKeys,
}: Contact): string | undefined =>
  publicKeys.find(({ id }) => id === currentPublicKeyId)?.publicKey || lastKnownKeys?.hotPublicKey

/** Builds the record that the account's other devices receive. */
export function contactRecordOf(contact: Contact): ContactRecord {
  const { avatarDid: did, group, addedAt, coldPublicKey, note, changedAt = {} } = contact
  return {
    did,
    group,
    changedAt,
    addedAtMicros: addedAt.getTime() * 1000,
    ...omitNullish({
      name: contactName(contact) || undefined,
      hasNoNickname: !contact.nickname || undefined,
      coldPublicKey: coldPublicKey || undefined,
      hotPublicKey: currentKeyOf(contact) || undefined,
      note: note || undefined,
    }),
  }
}

const KEY_ERRORS = {
  key_required: 'Public key is required',
  key_invalid: 'This is not a public key',
  did_mismatch: 'Public key does not match this DID',
} as const

/** Thrown for a contact's public key that cannot be used. */
export class ContactKeyError extends Error {
  override readonly name = 'ContactKeyError'

  constructor(readonly code: keyof typeof KEY_ERRORS) {
    super(KEY_ERRORS[code])
  }
}
