/*
 * Keeps address books in the contacts table and answers lookups from whole books cached in memory.
 * Reads go through `ensureLoaded`, which shares one promise per `localUserId`, while writes pass
 * the cache by and work on the stored row inside a transaction. Adding, editing and removing a
 * person also call `noteChange` in that transaction, and `announce` or `forget` can follow only
 * once it has committed. Smaller updates, such as the last interaction, change the row alone. The
 * repair and common-chat code is imported when it is first needed.
 */
import type { UpdateSpec } from 'dexie'
import { logError } from '@/base/errors'
import type { ContactsWriter } from '@/collections/personal/shared-contacts'
import { generateDID, importPublicKey } from '@/keys/crypto/did-crypto'
import { type ChatDatabase, db as pageDatabase } from '@/storage/database'
import { watchTable } from '@/storage/db/watch-table'
import {
  type Contact,
  type ContactDetails,
  type ContactFields,
  type ContactGroup,
  type ContactKey,
  ContactKeyError,
  currentKeyOf,
  newContact,
  withChangeTimes,
} from './contact'
import { ContactsExchange } from './contacts-exchange'
import { withCurrentKey } from './key-history'
import { keysOnSeats } from './keys-on-seats'

export { ContactKeyError }
export type { ContactDetails }

export interface ContactParticipant {
  avatarDid: string
  avatarId?: string | undefined
  /**
   * Becomes `lastKnownName` when the person is new. The name of a known contact is left alone.
   */
  currentName: string
  /** A chat shared with the person. */
  chatId?: string | undefined
  /**
   * If this is left out, `addToContacts` looks the keys up on the person's seats. Any object given
   * here, even an empty one, is used as it is and prevents that lookup.
   */
  currentKeys?: { hotPublicKey?: string | undefined; coldPublicKey?: string | undefined }
}

type ContactsDatabase = Pick<
  ChatDatabase,
  'contacts' | 'chatIntroductions' | 'localUsers' | 'transaction' | 'name'
>

/**
 * The address book. Each of the user's avatars has its own, named by `localUserId`, the avatar's id.
 * A failed write rejects and changes nothing.
 */
export class ContactsService {
  /** The books read so far. They are dropped whenever the table changes, in any tab. */
  readonly #books = new Map<string, Promise<Contact[]>>()
  /**
   * Books for which a repair has been tried. Some rows may still lack an avatar id afterwards, and
   * without this set every later load would start the repair again.
   */
  readonly #repaired = new Set<string>()
  readonly #exchange: ContactsExchange

  constructor(private readonly db: ContactsDatabase = pageDatabase) {
    this.#exchange = new ContactsExchange(db)
    watchTable('contacts', () => this.clearCache(), db.name)
  }

  // Reading

  /** Returns the whole book, or an empty list if it cannot be read. */
  async ensureLoaded(localUserId: string): Promise<Contact[]> {
    // Nothing is awaited between looking the book up and storing it, so calls that arrive together
    // share one read. The resolved array is shared too: callers must not sort or change it in
    // place.
    const book = this.#books.get(localUserId) ?? this.#load(localUserId)
    this.#books.set(localUserId, book)
    try {
      return await book
    } catch (error) {
      // While this read was failing, `clearCache` or `forceReload` may have made room for a newer
      // one. Comparing the promises keeps that newer read in the cache.
      if (this.#books.get(localUserId) === book) this.#books.delete(localUserId)
      logError('Failed to load contacts from DB:')(error)
      return []
    }
  }

  async #load(localUserId: string): Promise<Contact[]> {
    const read = () => this.db.contacts.where({ localUserId }).toArray()
    const rows = await read()
    if (this.#repaired.has(localUserId) || !needsRepair(rows)) return rows
    // Marked before the repair runs, so a failed attempt is not repeated by this service either.
    // The failure is only logged, and the rows are then read again in whatever state they are.
    this.#repaired.add(localUserId)
    await import('./repair-book')
      .then(({ repairBook }) => repairBook(this.db, localUserId))
      .catch(logError('Failed to repair the contacts:'))
    return read()
  }

  /**
   * Starts a new read even if one is under way. Callers already waiting for the older read still
   * get its result.
   */
  forceReload(localUserId: string): Promise<Contact[]> {
    this.#books.delete(localUserId)
    return this.ensureLoaded(localUserId)
  }

  clearCache(): void {
    this.#books.clear()
  }

  /**
   * Without a group this returns the cached array itself, not a copy.
   */
  async getContacts(localUserId: string, group?: ContactGroup): Promise<Contact[]> {
    const contacts = await this.ensureLoaded(localUserId)
    return group ? contacts.filter((contact) => contact.group === group) : contacts
  }

  async getContact(localUserId: string, did: string): Promise<Contact | null> {
    const contacts = await this.ensureLoaded(localUserId)
    return contacts.find(({ avatarDid }) => avatarDid === did) ?? null
  }

  isContact = async (localUserId: string, did: string): Promise<boolean> =>
    (await this.getContact(localUserId, did)) !== null

  /** Returns the nickname given to a person, named by DID or avatar id. */
  async getNickname(localUserId: string, id: string): Promise<string | null> {
    const contacts = await this.ensureLoaded(localUserId)
    const contact = contacts.find(({ avatarDid, avatarId }) => avatarDid === id || avatarId === id)
    // An empty nickname counts as none, hence `||` rather than `??`.
    return contact?.nickname || null
  }

  async searchContacts(localUserId: string, query: string): Promise<Contact[]> {
    // The query is not trimmed. An empty one returns the whole book, because every DID contains
    // the empty string.
    const needle = query.toLowerCase()
    return (await this.ensureLoaded(localUserId)).filter(({ lastKnownName, nickname, avatarDid }) =>
      [lastKnownName, nickname, avatarDid].some((text) => text?.toLowerCase().includes(needle)),
    )
  }

  /** Returns the contacts whose cold key is known, from the book or from a shared chat. */
  async getContactsAddressableByColdKey(localUserId: string): Promise<Contact[]> {
    const contacts = await this.ensureLoaded(localUserId)
    // Only contacts without a cold key of their own need the seat lookup. Say A has a key, B has
    // an active seat with one, and C has only an inactive seat: B and C are looked up, and A and B
    // are returned in book order. B's `coldPublicKey` is still unset in the result, so the caller
    // has to get it from the seat.
    const dids = contacts.flatMap((contact) => (contact.coldPublicKey ? [] : contact.avatarDid))
    const seats = await this.db.chatIntroductions.where('avatarDid').anyOf(dids).toArray()
    const seated = new Set(
      seats.flatMap((seat) => (seat.isActive && seat.coldPublicKey ? seat.avatarDid : [])),
    )
    return contacts.filter((contact) => contact.coldPublicKey || seated.has(contact.avatarDid))
  }

  // Changes by the user

  /** Adds a person by their cold key. For a known person, only a missing cold key is filled in. */
  async addContactByKey(
    localUserId: string,
    person: ContactDetails & { coldPublicKey: string; expectedDid?: string; name: string },
  ): Promise<Contact> {
    // Pasted keys may contain line breaks or spaces. They are removed first, so that the check,
    // the DID and the stored field all use the same text.
    const coldPublicKey = person.coldPublicKey.replace(/\s+/g, '')
    if (!coldPublicKey) throw new ContactKeyError('key_required')
    await importPublicKey(coldPublicKey).catch(() => {
      throw new ContactKeyError('key_invalid')
    })
    // The DID is derived from the key, never taken from the caller; `expectedDid` is only compared
    // with it. All of this happens before the transaction opens, because IndexedDB commits a
    // transaction that is left idle during other asynchronous work.
    const avatarDid = await generateDID(coldPublicKey)
    if (person.expectedDid && person.expectedDid !== avatarDid)
      throw new ContactKeyError('did_mismatch')

    const { name: lastKnownName, nickname, note, group } = person
    const details = withChangeTimes({}, { nickname, note, group })
    const start = { localUserId, avatarDid, lastKnownName, coldPublicKey, ...details }
    const { contact, isChanged } = await this.#addOnce(newContact(start, coldPublicKey), (known) =>
      known.coldPublicKey ? {} : { coldPublicKey },
    )
    // True for a new row and for a filled-in cold key. A known person who already had a cold key
    // causes neither a write nor an announcement.
    if (isChanged) this.announce(contact)
    return contact
  }

  /** Adds a member of a chat. A known person is returned as they are. */
  async addToContacts(
    localUserId: string,
    participant: ContactParticipant,
    options: ContactDetails & { coldPublicKey?: string | undefined } = {},
  ): Promise<Contact> {
    const { avatarDid, avatarId, currentName, chatId } = participant
    const currentKeys = participant.currentKeys ?? (await keysOnSeats(this.db, avatarDid))
    const hotPublicKey = currentKeys?.hotPublicKey
    // The details are spread first so that the fields below win. An empty `options.coldPublicKey`
    // falls through to the key from the participant or the seat.
    const start = {
      ...withChangeTimes({}, options),
      localUserId,
      avatarDid,
      avatarId,
      lastKnownName: currentName,
      coldPublicKey: options.coldPublicKey || currentKeys?.coldPublicKey,
      lastKnownKeys: hotPublicKey ? { hotPublicKey } : undefined,
      commonChats: chatId ? [chatId] : [],
    }
    const { contact, isNew } = await this.#addOnce(newContact(start, hotPublicKey), (known) =>
      avatarId && !known.avatarId ? { avatarId } : {},
    )
    // Filling in a missing avatar id is stored and noted, but only a new contact is announced.
    if (isNew) this.announce(contact)
    return contact
  }

  /** Adds a row unless the book has one with its DID. In that case, that row takes `gaps`. */
  #addOnce(contact: Contact, gaps: (known: Contact) => Partial<Contact>) {
    const { localUserId, avatarDid } = contact
    const { contacts, localUsers } = this.db
    // The lookup and the insert share one read-write transaction. IndexedDB runs such transactions
    // on the same table one after the other, even across tabs, so two simultaneous adds cannot
    // both find the person missing. If `noteChange` rejects, the row is rolled back as well.
    return this.db.transaction('rw', contacts, localUsers, async () => {
      const known = await this.#stored(localUserId, avatarDid)
      if (!known) {
        await contacts.add(contact)
        await this.#exchange.noteChange(localUserId, avatarDid)
        return { contact, isNew: true, isChanged: true }
      }
      // `gaps` sees the stored row, not a cached one, and returns an empty object when there is
      // nothing to fill. In that case nothing is written or noted.
      const changes = gaps(known)
      const isChanged = Object.keys(changes).length > 0
      if (isChanged) {
        await contacts.update(known.id, changes)
        await this.#exchange.noteChange(localUserId, avatarDid)
      }
      return { contact: { ...known, ...changes }, isNew: false, isChanged }
    })
  }

  /**
   * Changes only the details that are given. An unknown DID is ignored without an error.
   */
  async updateContact(localUserId: string, did: string, details: ContactDetails): Promise<void> {
    const { nickname, note, group } = details
    const { contacts, localUsers } = this.db
    const contact = await this.db.transaction('rw', contacts, localUsers, async () => {
      // `#change` opens its own transaction on `contacts`, which Dexie runs as part of this one
      // because its table is in scope here. The edit and its note therefore succeed or fail
      // together.
      const changed = await this.#change(localUserId, did, (known) =>
        withChangeTimes(known, {
          ...(nickname !== undefined && { nickname: nickname.trim() || undefined }),
          ...(note !== undefined && { note: note.trim() || undefined }),
          ...(group && { group }),
        }),
      )
      if (changed) await this.#exchange.noteChange(localUserId, did)
      return changed
    })
    // Runs after the commit, so an edit that was rolled back is never announced.
    if (contact) this.announce(contact)
  }

  async removeFromContacts(localUserId: string, did: string): Promise<void> {
    const { contacts, localUsers } = this.db
    const removed = await this.db.transaction('rw', contacts, localUsers, async () => {
      // Deletes every row with this DID, including duplicates that have not been merged. A count
      // of zero means that nothing is noted or forgotten.
      const count = await contacts.where({ localUserId, avatarDid: did }).delete()
      if (count) await this.#exchange.noteChange(localUserId, did)
      return count
    })
    if (removed) this.forget(did)
  }

  // Changes that only this device keeps

  async updateLastInteraction(localUserId: string, did: string): Promise<void> {
    await this.#change(localUserId, did, () => ({ lastInteraction: new Date() }))
  }

  async addCommonChat(localUserId: string, did: string, chatId: string): Promise<void> {
    // The list is taken from the row inside the transaction, so two chats added at the same time
    // are both kept. A chat that is already listed causes no write.
    await this.#change(localUserId, did, ({ commonChats }) =>
      commonChats.includes(chatId) ? {} : { commonChats: [...commonChats, chatId] },
    )
  }

  async syncCommonChats(localUserId: string, did: string, ownDid: string): Promise<void> {
    // Worked out before `#change` opens its transaction, which could not stay open while a module
    // is being imported. The result replaces the stored list, so chats no longer shared drop out.
    const commonChats = await this.getCommonChats(ownDid, did)
    await this.#change(localUserId, did, () => ({ commonChats }))
  }

  syncWithSeats = async (
    localUserId: string,
    ownDid: string,
    changedChats?: readonly string[],
  ): Promise<void> =>
    (await loadCommonChats()).syncContactsWithSeats(this.db, localUserId, ownDid, changedChats)

  getCommonChats = async (didA: string, didB: string): Promise<string[]> =>
    (await loadCommonChats()).getCommonChats(this.db, didA, didB)

  getCommonChatsCount = async (didA: string, didB: string): Promise<number> =>
    (await this.getCommonChats(didA, didB)).length

  async updateContactInfo(
    localUserId: string,
    did: string,
    lastKnownName: string,
    lastKnownKeys: NonNullable<Contact['lastKnownKeys']>,
  ): Promise<void> {
    // Replaces `lastKnownKeys` as a whole and leaves the key history untouched. A missing contact
    // is ignored, unlike in `updateColdPublicKey`, which rejects.
    await this.#change(localUserId, did, () => ({ lastKnownName, lastKnownKeys }))
  }

  async updateColdPublicKey(localUserId: string, did: string, coldPublicKey: string) {
    requireContact(did, await this.#change(localUserId, did, () => ({ coldPublicKey })))
  }

  // Keys

  async getCurrentPublicKey(localUserId: string, did: string): Promise<string | null> {
    const contact = await this.getContact(localUserId, did)
    return (contact && currentKeyOf(contact)) ?? null
  }

  hasPublicKey = async (localUserId: string, did: string): Promise<boolean> =>
    (await this.getCurrentPublicKey(localUserId, did)) !== null

  getPublicKeyHistory = async (localUserId: string, did: string): Promise<ContactKey[]> =>
    (await this.getContact(localUserId, did))?.publicKeys ?? []

  async updatePublicKey(localUserId: string, did: string, key: string, rotationSignature?: string) {
    // Runs inside the transaction, so the new history is built from the stored row and not from a
    // cached book that may be out of date.
    const change = (contact: Contact) => withCurrentKey(contact, key, rotationSignature)
    requireContact(did, await this.#change(localUserId, did, change))
  }

  // The account's other devices

  setWriter = (writer: ContactsWriter | null): void => this.#exchange.setWriter(writer)
  announce = (contact: Contact): void => this.#exchange.announce(contact)
  forget = (did: string): void => this.#exchange.forget(did)
  applyRemote = (...snapshot: Parameters<ContactsExchange['applyRemote']>): Promise<void> =>
    this.#exchange.applyRemote(...snapshot)

  // The table

  /** Writes only the changed fields, so that another tab's edit of the others stays. */
  #change(localUserId: string, did: string, change: (contact: Contact) => ContactFields) {
    return this.db.transaction('rw', this.db.contacts, async () => {
      const contact = await this.#stored(localUserId, did)
      if (!contact) return undefined
      const changes = change(contact)
      if (!Object.keys(changes).length) return contact
      // Dexie removes the fields that are undefined, but its types do not say so.
      await this.db.contacts.update(contact.id, changes as UpdateSpec<Contact>)
      return this.db.contacts.get(contact.id)
    })
  }

  #stored = (localUserId: string, avatarDid: string) =>
    this.db.contacts.where({ localUserId, avatarDid }).first()
}

const loadCommonChats = () => import('./common-chats')

/**
 * Turns the undefined that `#change` gives for an unknown person into a rejection, for callers
 * that must not lose a key unnoticed.
 */
function requireContact(did: string, contact: Contact | undefined): void {
  if (!contact) throw new Error(`Contact not found: ${did}`)
}

/** Older versions stored some people twice, and others without their avatar id. */
const needsRepair = (rows: readonly Contact[]): boolean =>
  new Set(rows.map(({ avatarDid }) => avatarDid)).size < rows.length ||
  rows.some(({ avatarId }) => !avatarId)

/**
 * Created on the first request and then shared, so that the whole page uses one cache and one
 * table watcher.
 */
let pageService: ContactsService | undefined

/** Returns the page's service. */
export const getContactsService = (): ContactsService => (pageService ??= new ContactsService())
