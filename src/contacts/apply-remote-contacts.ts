import type { ChatDatabase } from '@/storage/database'
import {
  type Contact,
  type ContactFields,
  type ContactRecord,
  laterDetails,
  newContact,
  publicNameOf,
} from './contact'

type ContactUpdates = Parameters<ChatDatabase['contacts']['bulkUpdate']>[0]

/**
 * Brings an address book in step with the account's records: adds and updates what they list, and
 * removes who is gone. Everything is applied, or nothing. Resolves with the records that lack something
 * the book knows.
 */
export function applyRemoteContacts(
  db: Pick<ChatDatabase, 'contacts' | 'transaction'>,
  localUserId: string,
  records: readonly ContactRecord[],
  isGone: (contact: Contact) => boolean,
): Promise<ContactRecord[]> {
  return db.transaction('rw', db.contacts, async () => {
    const rows = await db.contacts.where({ localUserId }).toArray()
    const known = new Map(rows.map((row) => [row.avatarDid, row]))
    const changes = records.flatMap((record) => {
      const contact = known.get(record.did)
      const patch = contact && mergeContact(contact, record)
      return patch && Object.keys(patch).length ? [{ key: contact.id, changes: patch }] : []
    })
    const added = records.filter(({ did }) => !known.has(did))
    const gone = rows.filter(isGone)
    // Dexie removes the fields that are undefined, but its types do not say so.
    if (changes.length) await db.contacts.bulkUpdate(changes as ContactUpdates)
    if (added.length)
      await db.contacts.bulkAdd(added.map((record) => adoptContact(localUserId, record)))
    if (gone.length) await db.contacts.bulkDelete(gone.map(({ id }) => id))
    return records.filter((record) => {
      const contact = known.get(record.did)
      return contact && isIncomplete(record, contact)
    })
  })
}

function adoptContact(localUserId: string, record: ContactRecord): Contact {
  const { did, name, hasNoNickname, hotPublicKey, addedAtMicros, coldPublicKey } = record
  const { note, group, changedAt } = record
  return newContact(
    {
      localUserId,
      avatarDid: did,
      // A nickname must not pass for the person's own name, which is sent to others.
      lastKnownName: (hasNoNickname && name) || did,
      addedAt: new Date(addedAtMicros / 1000),
      ...(name && !hasNoNickname && { nickname: name }),
      ...(note && { note }),
      ...(group && { group }),
      ...(changedAt && { changedAt }),
      ...(coldPublicKey && { coldPublicKey }),
    },
    hotPublicKey,
  )
}

/**
 * Returns the details that the record must not replace, because its device had not heard of their last
 * change. Records of older versions do not tell, so they replace all. So does one of a person who was removed
 * and added again since.
 */
const keptDetails = (contact: Contact, record: ContactRecord) =>
  record.changedAt
    ? laterDetails(contact, record).filter(
        (field) => (contact.changedAt?.[field] ?? 0) >= record.addedAtMicros,
      )
    : []

/** The device may also have cleared the nickname of a person whom it knows by no other name. */
const isIncomplete = (record: ContactRecord, contact: Contact): boolean =>
  keptDetails(contact, record).length > 0 ||
  (record.hasNoNickname === true && record.name === record.did && publicNameOf(contact) !== '')

/** Returns the fields that the contact takes over from the record. */
function mergeContact(contact: Contact, record: ContactRecord): ContactFields {
  const { did, name, hasNoNickname, note = '', group, coldPublicKey } = record
  // Records of older versions do not say that their name is the last known one. That must not become
  // a nickname here, because it would outlive the next change of the name.
  const isNickname = name && (contact.nickname || name !== contact.lastKnownName)
  const nickname = !hasNoNickname && isNickname ? name : undefined
  const isChanged = hasNoNickname ? contact.nickname : nickname && nickname !== contact.nickname
  const isNamed = hasNoNickname && name && name !== did && contact.lastKnownName === did
  const changes: ContactFields = {
    ...(isChanged && { nickname }),
    ...(isNamed && { lastKnownName: name }),
    ...(note !== (contact.note ?? '') && { note }),
    ...(group && group !== contact.group && { group }),
    ...(coldPublicKey && coldPublicKey !== contact.coldPublicKey && { coldPublicKey }),
  }
  for (const field of keptDetails(contact, record)) delete changes[field]
  const times = laterDetails(record, contact).map((field) => [field, record.changedAt?.[field]])
  if (times.length) changes.changedAt = { ...contact.changedAt, ...Object.fromEntries(times) }
  return changes
}
