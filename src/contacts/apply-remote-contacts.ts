import type { ChatDatabase } from '@/storage/database'
import { type Contact, type ContactRecord, newContact } from './contact'

/**
 * Brings an address book in step with the account's records: adds and updates what they list, and
 * removes `goneDids`. Everything is applied, or nothing.
 */
export function applyRemoteContacts(
  db: Pick<ChatDatabase, 'contacts' | 'transaction'>,
  localUserId: string,
  records: readonly ContactRecord[],
  goneDids: ReadonlySet<string>,
): Promise<void> {
  return db.transaction('rw', db.contacts, async () => {
    const rows = await db.contacts.where({ localUserId }).toArray()
    const known = new Map(rows.map((row) => [row.avatarDid, row]))
    const changes = records.flatMap((record) => {
      const contact = known.get(record.did)
      const patch = contact && mergeContact(contact, record)
      return patch && Object.keys(patch).length ? [{ key: contact.id, changes: patch }] : []
    })
    const added = records.filter(({ did }) => !known.has(did))
    const gone = rows.filter(({ avatarDid }) => goneDids.has(avatarDid))
    if (changes.length) await db.contacts.bulkUpdate(changes)
    if (added.length)
      await db.contacts.bulkAdd(added.map((record) => adoptContact(localUserId, record)))
    if (gone.length) await db.contacts.bulkDelete(gone.map(({ id }) => id))
  })
}

function adoptContact(localUserId: string, record: ContactRecord): Contact {
  const { did, name, hotPublicKey, addedAtMicros, coldPublicKey, note, group } = record
  return newContact(
    {
      localUserId,
      avatarDid: did,
      lastKnownName: name || did,
      addedAt: new Date(addedAtMicros / 1000),
      ...(name && { nickname: name }),
      ...(note && { note }),
      ...(group && { group }),
      ...(coldPublicKey && { coldPublicKey }),
    },
    hotPublicKey,
  )
}

/** Returns the fields in which the record differs from the contact. */
function mergeContact(contact: Contact, record: ContactRecord): Partial<Contact> {
  const { name, note = '', group, coldPublicKey } = record
  // A record without a nickname carries the last known name instead. That must not become a
  // nickname here, because it would outlive the next change of the name.
  const isNickname = name && (contact.nickname || name !== contact.lastKnownName)
  return {
    ...(isNickname && name !== contact.nickname && { nickname: name }),
    ...(note !== (contact.note ?? '') && { note }),
    ...(group && group !== contact.group && { group }),
    ...(coldPublicKey && coldPublicKey !== contact.coldPublicKey && { coldPublicKey }),
  }
}
