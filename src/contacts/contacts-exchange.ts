import { KeyedQueue } from '@/base/keyed-queue'
import type {
  ContactRecord,
  ContactSource,
  ContactsWriter,
} from '@/collections/personal/shared-contacts'
import { nowMicroseconds } from '@/protocol/time'
import type { ChatDatabase } from '@/storage/database'
import { applyRemoteContacts } from './apply-remote-contacts'
import { type Contact, contactRecordOf } from './contact'
import { contactsPublished, markContactsPublished } from './published-flag'
import { noteContactChanges, unpublishedContactChanges } from './unpublished-changes'

interface SeenRecords {
  storageChat: string
  /** When each contact's record was written (µs), by DID. */
  writtenAt: ReadonlyMap<string, number>
}

/** Keeps the address books in step with the records that the account's devices share. */
export class ContactsExchange {
  readonly #applying = new KeyedQueue()
  /** The newest snapshot of each local user's records. */
  readonly #seenInCollection = new Map<string, SeenRecords>()
  #writer: ContactsWriter | null = null

  constructor(private readonly db: Pick<ChatDatabase, 'contacts' | 'localUsers' | 'transaction'>) {}

  setWriter(writer: ContactsWriter | null): void {
    this.#writer = writer
  }

  announce(contact: Contact): void {
    this.#writer?.(contact.avatarDid, contactRecordOf(contact))
  }

  forget(did: string): void {
    this.#writer?.(did, null)
  }

  /** Keeps a change that the writer may not be able to publish before the page closes. */
  noteChange(localUserId: string, did: string): Promise<void> {
    // The record may come from a device whose clock is ahead of ours.
    const afterRecord = (this.#seenInCollection.get(localUserId)?.writtenAt.get(did) ?? 0) + 1
    const at = Math.max(nowMicroseconds(), afterRecord)
    return noteContactChanges(this.db, localUserId, { [did]: at })
  }

  /**
   * Applies the account's records to the book, one snapshot at a time. `removedDids` maps the contacts
   * that were removed, perhaps while this device was off, to the time of their removal (µs).
   */
  applyRemote(
    localUserId: string,
    records: readonly ContactRecord[],
    removedDids: ReadonlyMap<string, number> = new Map(),
    source: Partial<ContactSource> = {},
  ): Promise<void> {
    return this.#applying.run(localUserId, () =>
      this.#applyRemoteNow(localUserId, records, removedDids, source),
    )
  }

  async #applyRemoteNow(
    localUserId: string,
    records: readonly ContactRecord[],
    removedDids: ReadonlyMap<string, number>,
    { storageChat = '', mayPublishMissing = true, ...source }: Partial<ContactSource>,
  ): Promise<void> {
    const writtenAt = new Map(records.map(({ did, writtenAt = 0 }) => [did, writtenAt]))
    const recordedAt = new Map([...removedDids, ...writtenAt])
    const unpublished = await unpublishedContactChanges(this.db, localUserId, recordedAt)
    // Being missing from the records proves nothing: the storage chat may be new, or still syncing.
    const isGone = ({ avatarDid: did, addedAt }: Contact) =>
      !writtenAt.has(did) &&
      !unpublished.has(did) &&
      (removedDids.get(did) ?? 0) > Number(addedAt) * 1000
    const news = records.filter(({ did }) => !unpublished.has(did))
    const incomplete = await applyRemoteContacts(this.db, localUserId, news, isGone)
    const isFirst = this.#seenInCollection.get(localUserId)?.storageChat !== storageChat
    this.#seenInCollection.set(localUserId, { storageChat, writtenAt })
    const write = source.write ?? this.#writer
    if (!write) return
    await this.#completeRecords(localUserId, incomplete, write)
    // Later changes are with the writer already.
    if (isFirst) await this.#publishAgain(localUserId, unpublished, write)
    if (!mayPublishMissing || contactsPublished(localUserId, storageChat)) return
    await this.#publishMissing(
      localUserId,
      new Set([...writtenAt.keys(), ...unpublished.keys()]),
      write,
    )
    markContactsPublished(localUserId, storageChat)
  }

  /**
   * Publishes these contacts again, because the devices that wrote their records did not know all that this
   * one does. Any later change of the contact wins.
   */
  async #completeRecords(
    localUserId: string,
    records: readonly ContactRecord[],
    write: ContactsWriter,
  ): Promise<void> {
    for (const { did, writtenAt = 0 } of records) {
      const contact = await this.db.contacts.where({ localUserId, avatarDid: did }).first()
      // What the user has just changed is published as of now. With the older time, other devices could refuse it.
      const recordedAt = new Map([[did, writtenAt]])
      const unpublished = await unpublishedContactChanges(this.db, localUserId, recordedAt)
      if (contact && !unpublished.has(did))
        write(did, contactRecordOf(contact), writtenAt ? writtenAt + 1 : undefined)
    }
  }

  /** Publishes the changes that an earlier page could not publish, with the times of the changes. */
  async #publishAgain(
    localUserId: string,
    changes: ReadonlyMap<string, number>,
    write: ContactsWriter,
  ): Promise<void> {
    for (const [did, at] of changes) {
      const contact = await this.db.contacts.where({ localUserId, avatarDid: did }).first()
      write(did, contact ? contactRecordOf(contact) : null, at)
    }
  }

  /** Publishes the contacts that the account's records lack. */
  async #publishMissing(
    localUserId: string,
    dids: ReadonlySet<string>,
    write: ContactsWriter,
  ): Promise<void> {
    const contacts = await this.db.contacts.where({ localUserId }).toArray()
    const missing = contacts.filter(({ avatarDid }) => !dids.has(avatarDid))
    // The page may close before they are written.
    const changes = missing.map(({ avatarDid, addedAt }) => [avatarDid, Number(addedAt) * 1000])
    await noteContactChanges(this.db, localUserId, Object.fromEntries(changes))
    for (const contact of missing) write(contact.avatarDid, contactRecordOf(contact))
    if (missing.length) console.log(`[Contacts] ${missing.length} contacts were published`)
  }
}
