/*
 * Exercises the address book from a user's own edits to what the account's other devices end up
 * with. The single-device tests run a ContactsService over a newly named database and watch a
 * mocked writer, whose calls are what would be published. Snapshots of records go in through
 * applyRemote, and the tests compare the stored rows and the writer's calls afterwards. A second
 * service over the same database plays another tab or a reopened page: it shares the stored rows
 * but nothing held in memory. The last two tests connect two devices through a test relay, so that
 * real records travel between their books.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { measureClock } from '@test/support/measure-clock'
import { AccountDevice } from '@test/support/chat/account-device'
import { MemoryStorage } from '@test/support/memory-storage'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import type { AccountRecords } from '@/collections/personal/account-records'
import { type ContactsWriter, sharedContacts } from '@/collections/personal/shared-contacts'
import { generateColdKeyPair, generateDID } from '@/keys/crypto/did-crypto'
import { ChatDatabase } from '@/storage/database'
import { type Contact, type ContactRecord, publicNameOf } from './contact'
import { type ContactParticipant, ContactsService } from './contacts-service'

/**
 * The address book is filed under this local user ID, while seats in chats know the same user by a
 * DID, which is 'me' in the test of the seats.
 */
const USER = 'avatar-anna'
const BORIS = 'did:kiv:avatar-boris'
const boris: ContactParticipant = { avatarDid: BORIS, currentName: 'Boris', chatId: 'main:one' }

let count = 0
let db: ChatDatabase
let contacts: ContactsService
/**
 * Gets null for a removal. Some calls also carry a third argument, the time in µs to publish with,
 * which the mock records although its type does not list it.
 */
const writer = vi.fn<(did: string, record: ContactRecord | null) => void>()

beforeEach(() => {
  writer.mockClear()
  vi.stubGlobal('localStorage', new MemoryStorage())
  // The counter gives every test a database name of its own, so no rows carry over from the test
  // before.
  db = new ChatDatabase(`contacts-${++count}`)
  contacts = new ContactsService(db)
  contacts.setWriter(writer)
})

/**
 * Without `changedAt` the record counts as one of an older version, which replaces all details. It
 * also lacks `hasNoNickname`, so a newly added contact gets its name as a nickname. The 1,000,000
 * µs are one second after the epoch, which is `new Date(1000)` in the row.
 */
const record = (fields: Partial<ContactRecord> = {}): ContactRecord => ({
  did: BORIS,
  name: 'Boris',
  addedAtMicros: 1_000_000,
  ...fields,
})
/**
 * Gives undefined for a missing contact as well as for a missing nickname, so on its own it does
 * not prove that the contact is still there.
 */
const nickname = async () => (await contacts.getContact(USER, BORIS))?.nickname

describe('adding by cold key', () => {
  it('derives the DID, ignores blanks in the key, and adds a person once', async () => {
    const { publicKey } = await generateColdKeyPair('cold')
    // A leading space and a line break after 40 characters imitate a key that was pasted from
    // wrapped text.
    const key = ` ${publicKey.slice(0, 40)}\n${publicKey.slice(40)}`
    const added = await contacts.addContactByKey(USER, { coldPublicKey: key, name: 'Vera' })
    expect(added).toMatchObject({ avatarDid: await generateDID(publicKey), group: 'other' })
    expect(await contacts.getCurrentPublicKey(USER, added.avatarDid)).toBe(publicKey)
    // The same key leads to the same DID, so the differing name and note must neither change the
    // row nor be announced.
    await contacts.addContactByKey(USER, { coldPublicKey: publicKey, name: 'Other', note: 'no' })
    expect(await contacts.getContacts(USER)).toEqual([added])
    expect(writer).toHaveBeenCalledOnce()
  })

  it('refuses a missing key, an invalid one, and one that belongs to another DID', async () => {
    const { publicKey } = await generateColdKeyPair('cold')
    // The expected DID belongs to somebody else in all three calls, yet the first two must fail
    // for the key itself. The mismatch can only show once a DID has been derived from a valid key.
    const add = (coldPublicKey: string) =>
      contacts.addContactByKey(USER, { coldPublicKey, name: 'Vera', expectedDid: BORIS })
    await expect(add(' \n')).rejects.toMatchObject({ code: 'key_required' })
    await expect(add('not a key')).rejects.toMatchObject({ code: 'key_invalid' })
    await expect(add(publicKey)).rejects.toMatchObject({ code: 'did_mismatch' })
    expect(await db.contacts.count()).toBe(0)
  })
})

// Only `contacts` has a writer. The nickname that the other tab clears is therefore stored but
// missing from the calls, which leaves the addition, the edit and the removal. The removal sends
// null, hence the undefined name at the end.
it('announces changes by the user, and shows them to every instance', async () => {
  const otherTab = new ContactsService(db)
  expect(await otherTab.isContact(USER, BORIS)).toBe(false)
  await contacts.addToContacts(USER, boris)
  await contacts.updateContact(USER, BORIS, { nickname: ' Bob ', note: 'climbs' })
  expect(await otherTab.getNickname(USER, BORIS)).toBe('Bob')
  // A nickname of blanks counts as none. The edit names no other detail, so the note has to
  // survive it.
  await otherTab.updateContact(USER, BORIS, { nickname: ' ' })
  expect(await contacts.getContact(USER, BORIS)).toMatchObject({ note: 'climbs' })
  expect(await nickname()).toBeUndefined()
  await contacts.removeFromContacts(USER, BORIS)
  expect(await otherTab.getContacts(USER)).toEqual([])
  expect(writer.mock.calls.map(([, sent]) => sent?.name)).toEqual(['Boris', 'Bob', undefined])
})

it('neither reports nor keeps a change that could not be stored', async () => {
  await contacts.addToContacts(USER, boris)
  writer.mockClear()
  const full = () => {
    throw new DOMException('The disk is full', 'QuotaExceededError')
  }
  // Dexie calls these hooks while it writes, so an error thrown here makes the write itself fail.
  // A change may be announced only after it was stored, or other devices would learn of something
  // this one does not have.
  db.contacts.hook('creating', full)
  db.contacts.hook('updating', full)
  db.contacts.hook('deleting', full)
  const anna = { ...boris, avatarDid: 'did:kiv:avatar-vera' }
  await expect(contacts.addToContacts(USER, anna)).rejects.toThrow()
  await expect(contacts.updateContact(USER, BORIS, { nickname: 'Bob' })).rejects.toThrow()
  await expect(contacts.removeFromContacts(USER, BORIS)).rejects.toThrow()
  expect(writer).not.toHaveBeenCalled()
  expect(await contacts.getContacts(USER)).toMatchObject([{ avatarDid: BORIS }])
  expect(await nickname()).toBeUndefined()
})

it('follows the names of contacts, and the chats that they share with the user', async () => {
  // The ID joins chat and person, so putting a seat for the same pair again replaces the earlier
  // row.
  const seat = (chatId: string, avatarDid: string, isActive = true) => ({
    id: chatId + avatarDid,
    chatId,
    avatarId: avatarDid,
    avatarDid,
    avatarName: 'Boris the Second',
    hotPublicKey: 'hot',
    isActive,
    introducedAt: new Date(),
  })
  // Only 'a' and 'b' count as shared. The user's seat in 'left' is inactive, the user has none in
  // 'other', and the storage chat is left out although both have a seat there.
  await db.chatIntroductions.bulkPut([
    ...['a', 'b', 'left', '__vault'].map((chat) => seat(chat, 'me', chat !== 'left')),
    ...['a', 'b', 'left', 'other', '__vault'].map((chat) => seat(chat, BORIS)),
  ])
  await contacts.addToContacts(USER, boris)
  await contacts.syncWithSeats(USER, 'me')
  const commonChats = ['a', 'b']
  const lastKnownName = 'Boris the Second'
  expect(await contacts.getContact(USER, BORIS)).toMatchObject({ commonChats, lastKnownName })
  // The keys are known from the chats, and a personal invite needs them.
  expect(await contacts.getCurrentPublicKey(USER, BORIS)).toBe('hot')
  expect(await contacts.getCommonChats('me', BORIS)).toEqual(commonChats)

  // Of these chats, only the changed ones are read.
  await db.chatIntroductions.bulkPut([
    { ...seat('a', BORIS, false), avatarName: 'Bo' },
    seat('b', BORIS, false),
    seat('new', BORIS),
    seat('new', 'me'),
  ])
  // The contact has left both 'a' and 'b', but 'b' is not among the changed chats, so it stays in
  // the list until it is read. 'new' is added, and 'other' is not, because the user has no seat
  // there. The name 'Bo' in 'a' is ignored, since that seat is inactive.
  await contacts.syncWithSeats(USER, 'me', ['a', 'new', 'other'])
  expect(await contacts.getContact(USER, BORIS)).toMatchObject({
    commonChats: ['b', 'new'],
    lastKnownName,
  })

  // People announce a new name chat by chat.
  await db.chatIntroductions.bulkPut([
    seat('b', BORIS),
    { ...seat('new', BORIS), avatarName: 'Bo' },
  ])
  // The hook sees each row that is read. 'new' shows an unknown name, so the contact's seats
  // elsewhere are looked up, and 'b' still shows the old name, which therefore stays. That lookup
  // goes by person, so the user's own seat in 'b' must not be among the rows.
  const read = vi.fn((row: { id: string }) => row)
  db.chatIntroductions.hook('reading', read)
  await contacts.syncWithSeats(USER, 'me', ['new'])
  expect(await contacts.getContact(USER, BORIS)).toMatchObject({ lastKnownName })
  // The other members of his other chats may be many.
  expect(read.mock.calls.map(([{ id }]) => id)).not.toContain('bme')
  await db.chatIntroductions.bulkPut(
    ['b', '__vault'].map((chat) => ({ ...seat(chat, BORIS), avatarName: 'Bo' })),
  )
  // Now neither shared chat shows the old name, so the new one is taken. 'other' still shows the
  // old one, but it is not a common chat and has no say.
  await contacts.syncWithSeats(USER, 'me', ['b'])
  expect(await contacts.getContact(USER, BORIS)).toMatchObject({ lastKnownName: 'Bo' })
})

it('records a key change, and returns to a known key without a new entry', async () => {
  await contacts.addToContacts(USER, { ...boris, currentKeys: { hotPublicKey: 'k1' } })
  await contacts.updatePublicKey(USER, BORIS, 'k2', 'signature')
  const [first, second] = await contacts.getPublicKeyHistory(USER, BORIS)
  expect(second).toMatchObject({ publicKey: 'k2', isCurrent: true, rotatedFromKeyId: first?.id })
  // Going back to 'k1' only moves the current mark. The history keeps its two entries and their
  // order.
  await contacts.updatePublicKey(USER, BORIS, 'k1')
  expect(await contacts.getPublicKeyHistory(USER, BORIS)).toMatchObject([
    { publicKey: 'k1', isCurrent: true },
    { publicKey: 'k2', isCurrent: false },
  ])
  expect(await contacts.getCurrentPublicKey(USER, BORIS)).toBe('k1')
  await expect(contacts.updatePublicKey(USER, 'did:none', 'k3')).rejects.toThrow('did:none')
})

it('merges rows that were stored twice into the oldest one', async () => {
  const row = (day: number, fields: Partial<Contact>): Contact => ({
    id: `contact-${day}`,
    localUserId: USER,
    avatarDid: BORIS,
    group: 'other',
    lastKnownName: BORIS,
    publicKeys: [],
    addedAt: new Date(day),
    commonChats: [],
    ...fields,
  })
  // Both entries hold the same public key under different IDs, so the merged history must have one
  // entry, the one from the oldest row.
  const key = { publicKey: 'k', isCurrent: true, firstSeen: new Date(0), lastSeen: new Date(0) }
  await db.contacts.bulkAdd([
    row(3, { nickname: 'Newest', commonChats: ['b', 'c'], publicKeys: [{ ...key, id: 'later' }] }),
    row(2, { nickname: 'Newer', lastKnownName: 'Boris', lastInteraction: new Date(9) }),
    row(1, { commonChats: ['a', 'b'], publicKeys: [{ ...key, id: 'first' }] }),
    row(0, { addedAt: new Date(NaN), note: 'of unknown age' }),
  ])
  // The newest nickname wins over 'Newer'. The last known name comes from the only row that has a
  // real one, since the others just repeat the DID.
  const merged = {
    id: 'contact-1',
    nickname: 'Newest',
    note: 'of unknown age',
    lastKnownName: 'Boris',
    commonChats: ['a', 'b', 'c'],
    publicKeys: [{ id: 'first' }],
    lastInteraction: new Date(9),
  }
  expect(await contacts.getContacts(USER)).toMatchObject([merged])
  // The table itself must be down to one row, not only the list that the service returns.
  expect(await db.contacts.toArray()).toMatchObject([merged])
})

describe("the account's records", () => {
  it('add, change and remove contacts without being announced again', async () => {
    await contacts.applyRemote(USER, [record({ hotPublicKey: 'hot', group: 'work' })])
    expect(await contacts.getContact(USER, BORIS)).toMatchObject({
      nickname: 'Boris',
      group: 'work',
      addedAt: new Date(1000),
      publicKeys: [{ publicKey: 'hot' }],
    })
    await contacts.applyRemote(USER, [record({ name: 'Bob', note: 'climbs' })])
    expect(await contacts.getContact(USER, BORIS)).toMatchObject({
      nickname: 'Bob',
      note: 'climbs',
    })
    // An empty snapshot alone removes nobody. The contact goes because the removal at 2,000,000 µs
    // is later than the addition at 1,000,000 µs.
    await contacts.applyRemote(USER, [], new Map([[BORIS, 2_000_000]]))
    expect(await contacts.getContacts(USER)).toEqual([])
    expect(writer).not.toHaveBeenCalled()
  })

  it('remove nobody when the account moves to another storage chat, but are sent everybody', async () => {
    await contacts.applyRemote(USER, [record()], new Map(), { storageChat: 'vault:sync:1' })
    expect(writer).not.toHaveBeenCalled()
    // Whether the contacts were published is remembered per storage chat, so the new chat is sent
    // the whole book although the first one needed nothing.
    await contacts.applyRemote(USER, [], new Map(), { storageChat: 'vault:sync:2' })
    expect(await contacts.isContact(USER, BORIS)).toBe(true)
    expect(writer.mock.calls).toMatchObject([[BORIS, { name: 'Boris' }]])
  })

  it('are sent nothing that they may hold already', async () => {
    await contacts.applyRemote(USER, [record()], new Map(), { storageChat: 'vault:sync:1' })
    // `mayPublishMissing: false` ends the run before the chat is marked as published, so a later
    // snapshot without it can still send the contact.
    await contacts.applyRemote(USER, [], new Map(), {
      storageChat: 'vault:sync:2',
      mayPublishMissing: false,
    })
    expect(writer).not.toHaveBeenCalled()
  })

  it('are sent what they lack again if the page was closed before it was written', async () => {
    await db.ensureLocalUser()
    await contacts.addToContacts(USER, boris)
    // With the noted changes emptied, the first snapshot sends the contact only because the
    // records lack it. That step notes the contact again before writing, and the restarted service
    // sends it a second time from that note.
    await db.localUsers.toCollection().modify({ contactChanges: {} })
    writer.mockClear()
    await contacts.applyRemote(USER, [])
    const restarted = new ContactsService(db)
    restarted.setWriter(writer)
    await restarted.applyRemote(USER, [])
    expect(writer.mock.calls.map(([did]) => did)).toEqual([BORIS, BORIS])
  })

  it('remove nobody at first, and are sent once what they lack', async () => {
    await contacts.addToContacts(USER, boris)
    writer.mockClear()
    await contacts.applyRemote(USER, [])
    await contacts.applyRemote(USER, [])
    expect(writer.mock.calls).toEqual([[BORIS, expect.objectContaining({ name: 'Boris' })]])
    expect(await contacts.isContact(USER, BORIS)).toBe(true)
  })

  it('are sent what they lack after all if it could not be read the first time', async () => {
    await contacts.addToContacts(USER, boris)
    writer.mockClear()
    let reads = 0
    // The book has one row. Comparing it with the records takes the first read, and collecting the
    // missing contacts takes the second, which throws before the chat is marked as published. The
    // next snapshot therefore tries again.
    const failLater = (contact: Contact) => {
      if (++reads > 1) throw new Error('The disk cannot be read')
      return contact
    }
    db.contacts.hook('reading', failLater)
    await expect(contacts.applyRemote(USER, [])).rejects.toThrow('cannot be read')
    db.contacts.hook('reading').unsubscribe(failLater)
    await contacts.applyRemote(USER, [])
    expect(writer).toHaveBeenCalledOnce()
  })

  it('remove who was removed while this device was off, but not who was added again since', async () => {
    await contacts.applyRemote(USER, [record()])
    const restarted = new ContactsService(db)
    // The contact was added at 1,000,000 µs. A removal at 999,999 is older than that and is
    // ignored, while one at 1,000,001 counts.
    await restarted.applyRemote(USER, [], new Map([[BORIS, 999_999]]))
    expect(await restarted.isContact(USER, BORIS)).toBe(true)
    await restarted.applyRemote(USER, [], new Map([[BORIS, 1_000_001]]))
    expect(await restarted.isContact(USER, BORIS)).toBe(false)
  })

  it('do not turn the last known name into a nickname', async () => {
    await contacts.addToContacts(USER, boris)
    // The record does not say that its name is no nickname. The name equals the last known one and
    // the contact has no nickname, so it is not taken for one.
    await contacts.applyRemote(USER, [record()])
    expect(await nickname()).toBeUndefined()
  })

  it('do not turn a nickname into the name that others are told', async () => {
    const publicName = async () => publicNameOf((await contacts.getContact(USER, BORIS))!)
    await contacts.applyRemote(USER, [record({ name: 'Grumpy' })])
    // A nickname that arrives for an unknown person leaves the DID as the last known name, which
    // publicNameOf turns into an empty string.
    expect(await publicName()).toBe('')
    await contacts.applyRemote(USER, [record({ hasNoNickname: true })])
    expect(await nickname()).toBeUndefined()
    expect(await publicName()).toBe('Boris')
  })

  it('are sent the name if a device that knew only the nickname has cleared it', async () => {
    await contacts.addToContacts(USER, boris, { nickname: 'Bob' })
    // This publishes the contact and marks the chat, so that the call expected below can only come
    // from completing the record.
    await contacts.applyRemote(USER, [])
    writer.mockClear()
    const nameless = record({ name: BORIS, hasNoNickname: true, writtenAt: 5_000_000 })
    await contacts.applyRemote(USER, [nameless])
    const named = expect.objectContaining({ name: 'Boris', hasNoNickname: true })
    // The completed record is dated one microsecond after the incomplete one. It replaces that
    // record but loses to any later change.
    expect(writer.mock.calls).toEqual([[BORIS, named, 5_000_001]])
  })

  it('keep a note that their device did not know', async () => {
    await contacts.addToContacts(USER, boris, { note: 'climbs' })
    // The empty `changedAt` says that the device tracks changes and knows of none, unlike a
    // missing one. The note has a later change time and is kept, while the group is taken from the
    // record. The completed record goes out at 5 + 1 = 6.
    await contacts.applyRemote(USER, [record({ changedAt: {}, group: 'work', writtenAt: 5 })])
    expect(await contacts.getContact(USER, BORIS)).toMatchObject({ note: 'climbs', group: 'work' })
    const completed = expect.objectContaining({ note: 'climbs', group: 'work' })
    expect(writer).toHaveBeenLastCalledWith(BORIS, completed, 6)
  })

  it('keep a note that was written just after the person was added, on a device with a fast clock', async () => {
    measureClock(2000)
    await contacts.addToContacts(USER, boris)
    // This is the record announced when the person was added, so it knows nothing of the note that
    // follows.
    const [[, added] = []] = writer.mock.calls
    // A kept detail must not be older than the record's time of addition. The change time is
    // therefore never set before the contact's own addition, even if the clock used for it is
    // behind.
    await contacts.updateContact(USER, BORIS, { note: 'climbs' })
    await contacts.applyRemote(USER, [added!])
    expect((await contacts.getContact(USER, BORIS))?.note).toBe('climbs')
  })

  // The second case has change times, but its addition at 9e15 µs lies far in the future, after
  // the note was written. The note then belongs to an earlier entry of the person and is dropped.
  it.each([
    ['come from an older version, which cannot tell', {}],
    ['are of a person who was added again since', { changedAt: {}, addedAtMicros: 9e15 }],
  ])('replace a note if they %s', async (_, fields) => {
    await contacts.addToContacts(USER, boris, { note: 'climbs' })
    await contacts.applyRemote(USER, [record(fields)])
    // The merge stores an empty string for a note that the record lacks, so the check accepts that
    // as well as undefined.
    expect((await contacts.getContact(USER, BORIS))?.note).toBeFalsy()
  })

  it('write nothing when they bring nothing new', async () => {
    await contacts.applyRemote(USER, [record()])
    const put = vi.fn()
    db.contacts.hook('updating', put)
    db.contacts.hook('creating', put)
    await contacts.applyRemote(USER, [record()])
    expect(put).not.toHaveBeenCalled()
  })
})

/** A device's address book, which takes part in the sync once `open` has been called. */
function sharedBook() {
  // The writer and the book may come in either order. `write` keeps the writer for a book that is
  // opened later, and until then snapshots are dropped.
  let book: ContactsService | undefined
  let write: ContactsWriter | null = null
  const things = (records: AccountRecords) => [
    sharedContacts(records, {
      setWriter(writer) {
        write = writer
        book?.setWriter(write)
      },
      applyRemoteContacts: async (contacts, source) =>
        book?.applyRemote(USER, contacts, source.removedDids, source),
    }),
  ]
  function open(database: ChatDatabase): ContactsService {
    // Opening again replaces the book, so later snapshots and writers go to the new one, as after
    // a page reload.
    book = new ContactsService(database)
    book.setWriter(write)
    return book
  }
  return { things, open }
}

it("brings additions, edits and removals to the account's other device", async () => {
  const relay = await testRelay()
  const [phoneBook, laptopBook] = [sharedBook(), sharedBook()]
  const phone = await AccountDevice.named('phone', relay, phoneBook.things)
  const laptop = await phone.device('laptop', relay, { things: laptopBook.things })
  const [onPhone, onLaptop] = [phoneBook.open(phone.client.db), laptopBook.open(laptop.client.db)]
  const settled = (check: () => unknown) =>
    until(async () => {
      // Both devices are flushed before each check, because a change has to leave one and arrive
      // at the other.
      for (const { client } of [phone, laptop]) await client.service.collections.flush()
      await check()
    })

  await onPhone.addToContacts(USER, boris)
  await settled(async () => expect(await onLaptop.isContact(USER, BORIS)).toBe(true))
  // The name must arrive as the last known one. A nickname here would hide the person's later
  // changes of name.
  expect(await onLaptop.getNickname(USER, BORIS)).toBeNull()
  await onLaptop.updateContact(USER, BORIS, { nickname: 'Bob', note: 'climbs' })
  await settled(async () =>
    expect(await onPhone.getContact(USER, BORIS)).toMatchObject({
      nickname: 'Bob',
      note: 'climbs',
    }),
  )
  await onLaptop.updateContact(USER, BORIS, { nickname: '' })
  await settled(async () => expect(await onPhone.getNickname(USER, BORIS)).toBeNull())
  await onPhone.removeFromContacts(USER, BORIS)
  await settled(async () => expect(await onLaptop.isContact(USER, BORIS)).toBe(false))
})

it('publishes what was changed while the keys were locked, although the page was closed', async () => {
  const VERA = 'did:kiv:avatar-vera'
  const relay = await testRelay()
  const [phoneBook, laptopBook] = [sharedBook(), sharedBook()]
  const phone = await AccountDevice.named('phone', relay, phoneBook.things)
  const laptop = await phone.device('laptop', relay, { things: laptopBook.things })
  const [onPhone, onLaptop] = [phoneBook.open(phone.client.db), laptopBook.open(laptop.client.db)]
  const anna = { ...boris, avatarDid: 'did:kiv:avatar-anna', currentName: 'Anna' }
  for (const person of [boris, anna]) await onPhone.addToContacts(USER, person)
  // Both people must have reached the laptop first. Otherwise the removal below could pass without
  // ever being published.
  await until(async () => expect(await onLaptop.getContacts(USER)).toHaveLength(2))

  // From here on the phone cannot write to the account, so the edit, the removal and the addition
  // are stored only in its own database.
  vi.spyOn(phone.account, 'canWrite').mockResolvedValue(false)
  await onPhone.updateContact(USER, BORIS, { nickname: 'Bob' })
  await onPhone.removeFromContacts(USER, anna.avatarDid)
  await onPhone.addToContacts(USER, { ...boris, avatarDid: VERA, currentName: 'Vera' })
  // A second connection to the same database has the stored rows and noted changes, but nothing
  // that the first book kept in memory.
  const reopened = new ChatDatabase(phone.client.db.name)
  onTestFinished(() => reopened.close())
  // The new book has to be in place before the restart, so that it receives the writer and the
  // snapshots that follow.
  const restarted = phoneBook.open(reopened)
  await phone.restart()
  for (const book of [restarted, onLaptop])
    await until(async () => {
      const people = await book.getContacts(USER)
      // Maps every contact in the book, so the removed person must be absent, and the added one
      // present without a nickname.
      const nicknames = new Map(people.map(({ avatarDid, nickname }) => [avatarDid, nickname]))
      expect(nicknames).toEqual(
        new Map([
          [BORIS, 'Bob'],
          [VERA, undefined],
        ]),
      )
    })
})
