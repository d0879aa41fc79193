/*
 * Runs several simulated devices of one account against a test relay and checks that they end up
 * with the same contacts, blocks, folders, settings, pools and profile. A typical case changes
 * something on one device, then polls until the result shows on the others, since records travel
 * asynchronously. The cases differ in what stands in the way: an account file being merged, a
 * device that is cut off, lost chat keys, or a clock that runs ten minutes fast. The clock cases
 * switch on per-device clocks before they create a device, and run the fast device's work through
 * `byClock`.
 */
import { expect, it, vi } from 'vitest'
import { AccountDevice } from '@test/support/chat/account-device'
import { ChatClient } from '@test/support/chat/chat-client'
import { untilQuiet } from '@test/support/chat/group'
import { testRelay } from '@test/support/relay/relay-client'
import { byClock, clockAhead, useDeviceClocks } from '@test/support/device-clock'
import { until } from '@test/support/until'
import { AccountRecords } from '@/collections/personal/account-records'
import type { ContactDetails } from '@/contacts/contacts-service'
import { ensureLocalUser } from '@/storage/user/local-user'
import type { SyncCoordinator } from '@/sync/coordinator'
import { AccountStorage } from './account-storage'
import { blockedByPerson } from './blocks'
import { chatRecordKey } from './chat-record'

// Vitest hoists `vi.mock` above the imports, so each of these factories loads the clock helper
// itself rather than relying on the static import, which may not be initialised yet when the
// factory runs.
vi.mock(import('@/base/steady-now'), async () =>
  (await import('@test/support/device-clock')).mockSteadyNow(),
)
vi.mock(import('@/protocol/time'), async (original) =>
  (await import('@test/support/device-clock')).mockTime(original),
)
vi.mock(import('@/storage/messages/relay-clock'), async (original) =>
  (await import('@test/support/device-clock')).mockRelayClock(original),
)

const BORIS = { avatarDid: 'did:kiv:avatar-boris', currentName: 'Boris' }
const VERA = { avatarDid: 'did:kiv:avatar-vera', currentName: 'Vera' }

/**
 * The laptop is made from the phone, so both belong to one account. The function returns only when
 * each device lists two device records, so a test starts with devices that know of each other. The
 * options apply to the laptop alone, which is how the clock tests make just that one fast.
 */
async function twoDevices(options: Parameters<AccountDevice['device']>[2] = {}) {
  const relay = await testRelay()
  const phone = await AccountDevice.named('phone', relay)
  const laptop = await phone.device('laptop', relay, options)
  /** Waits until the check passes on both devices, sending their batch windows meanwhile. */
  const onBoth = (check: (device: AccountDevice) => unknown) =>
    until(async () => {
      // Both devices flush before either is checked, and again on each attempt, because a change
      // still held in one device's batch could not have reached the other.
      for (const { client } of [phone, laptop]) await client.service.collections.flush()
      // A failed check on either device fails the whole attempt, so both have to hold the expected
      // state in the same round, not one after the other.
      for (const device of [phone, laptop]) await check(device)
    })
  await onBoth(async (device) => expect(await device.values('devices')).toHaveLength(2))
  return { relay, phone, laptop, onBoth }
}

/** Creates a second storage chat, as the account may have used once. */
async function anotherStorageChat({ client }: AccountDevice): Promise<string> {
  // The pool slug is the part of the chat id before the first colon, so an id like `main:abc`
  // gives `main`. The new chat therefore lands in the same pool as the current storage chat, which
  // must already exist here.
  const [poolSlug = ''] = (await ensureLocalUser(client.db)).syncChatId!.split(':')
  const storage = { chatName: 'Sync', encryptionMode: 'basic', inviteMode: 'open' } as const
  return client.create({ ...storage, poolSlug, isSystem: true })
}

const user = ({ client }: AccountDevice) => client.avatar.id
/**
 * Sorted, so that expectations don't depend on the order of storage. It reads the last known name
 * and not the nickname, which is why Boris is still listed as Boris after he is nicknamed Bob.
 */
const people = async (device: AccountDevice) =>
  (await device.contacts.getContacts(user(device))).map(({ lastKnownName }) => lastKnownName).sort()
/**
 * System folders are dropped by mapping them to an empty array, so a test sees just the folders it
 * made.
 */
const folderNames = async ({ client }: AccountDevice) =>
  (await client.db.chatFolders.toArray()).flatMap(({ isSystem, name }) => (isSystem ? [] : name))

it('keeps contacts, blocks, pins and settings when an older account file is merged', async () => {
  const { phone, laptop, onBoth } = await twoDevices()
  const chat = await phone.client.create()
  await phone.contacts.addToContacts(user(phone), BORIS)
  const { syncChatId } = await ensureLocalUser(phone.client.db)
  // The file is written at this point on purpose: it knows Boris, but not Vera, the language, the
  // block or the pin that follow. It is also exported for a different storage chat than the one in
  // use, whose id was read just before.
  const file = await phone.exportFile(await anotherStorageChat(phone))
  await phone.contacts.addToContacts(user(phone), VERA)
  await phone.changeSettings({ language: 'ru' })
  await phone.command('block.add', { did: 'did:mallory' })
  await phone.command('chat.pin', { chat, pinned: true })
  await onBoth(async (device) => expect(await people(device)).toEqual(['Boris', 'Vera']))

  await laptop.importFile(file)
  // An edit after the merge shows that the two devices still exchange records, not merely that the
  // old ones survived.
  await laptop.contacts.updateContact(user(laptop), BORIS.avatarDid, { nickname: 'Bob' })
  await onBoth(async (device) => {
    expect(await people(device)).toEqual(['Boris', 'Vera'])
    expect(await device.contacts.getNickname(user(device), BORIS.avatarDid)).toBe('Bob')
    expect(await device.settings()).toMatchObject({ language: 'ru' })
    expect(await device.values('pinned')).toHaveLength(1)
    expect(device.client.db.blockedPeople).toContain('did:mallory')
    // The merge must not switch either device to the storage chat that the file was exported for.
    expect(await ensureLocalUser(device.client.db)).toMatchObject({ syncChatId })
  })
})

it('does not bring back a blocked chat when an older account file is merged', async () => {
  const phone = await AccountDevice.named('phone', await testRelay())
  const { db } = phone.client
  const [chat, blocked] = [await phone.client.create(), await phone.client.create()]
  const file = await phone.exportFile()
  await phone.command('block.add', { chat: blocked })
  // Both chats are in the file. This one is deleted straight from the table, without a command, so
  // the import has to bring it back, while the blocked one has to stay away.
  await db.chats.delete(chat)
  await phone.importFile(file)
  expect(await db.chats.get(chat)).toBeDefined()
  expect(await db.chats.get(blocked)).toBeUndefined()
})

it('restores contacts, blocks, folders and settings from an account file if no other device is left', async () => {
  const phone = await AccountDevice.named('phone', await testRelay())
  await phone.contacts.addToContacts(user(phone), BORIS)
  await phone.command('block.add', { did: 'did:mallory' })
  await phone.folders.createFolder({ name: 'Work' })
  await phone.changeSettings({ language: 'ru' })
  // Changes become records asynchronously. Exporting before each of the four collections holds its
  // record could produce a file that lacks some of them.
  await until(async () => {
    for (const name of ['contacts', 'blocked', 'folders', 'settings'])
      expect(await phone.values(name)).toHaveLength(1)
  })
  const file = await phone.exportFile()

  // The phone is out of reach, as it is on another relay.
  const laptop = await phone.device('laptop', await testRelay())
  await laptop.importFile(file)
  await until(async () => {
    expect(await people(laptop)).toEqual(['Boris'])
    expect(await folderNames(laptop)).toEqual(['Work'])
    expect(await laptop.settings()).toMatchObject({ language: 'ru' })
    expect(laptop.client.db.blockedPeople).toContain('did:mallory')
  })
})

it("passes on the records of a lost phone's account file that the other devices lack", async () => {
  const { relay, phone, laptop } = await twoDevices()
  const tablet = await phone.device('tablet', relay)
  await until(async () => expect(await tablet.values('devices')).toHaveLength(3))
  // An infinite outage keeps the phone away for the rest of the test, so the contact added next
  // can reach the others only through the file.
  relay.client('phone').cut({ outMs: Infinity })
  await phone.contacts.addToContacts(user(phone), BORIS)
  await until(async () => expect(await phone.values('contacts')).toHaveLength(1))
  const file = await phone.exportFile()

  // Devices that stay connected compare what they have only after changes of the chat's history.
  for (const { client } of [laptop, tablet]) {
    // Two steps are needed: the stub stops new timers from being armed, and clearing removes one
    // that is already running. The laptop's storage chat id serves for the tablet too, as they
    // share the account.
    const { changeTimers } = client.service.syncCoordinator as SyncCoordinator // the tests use the real one
    vi.spyOn(changeTimers, 'arm').mockReturnValue()
    changeTimers.clear(await laptop.storageChat())
  }
  // Exchanges already under way have to end first. Otherwise one of them, and not the import on
  // the laptop, might explain how Boris gets to the tablet.
  await untilQuiet(relay)
  await laptop.importFile(file)
  await until(async () => expect(await people(tablet)).toEqual(['Boris']))
})

it('moves its records when an account file replaces a storage chat whose keys are lost', async () => {
  const phone = await AccountDevice.named('phone', await testRelay())
  const { db } = phone.client
  const lost = await phone.storageChat()
  await phone.contacts.addToContacts(user(phone), BORIS)
  await phone.changeSettings({ language: 'ru' })
  await phone.command('block.add', { did: 'did:mallory' })
  await until(async () => expect(await phone.values('settings')).toHaveLength(1))

  const file = await phone.exportFile(await anotherStorageChat(phone))
  await db.chatKeys.where({ chatId: lost }).delete()
  // Deleting the rows is not enough, since the key service could still answer with keys it holds
  // in memory.
  phone.client.service.keys.chatKeys.invalidateChat(lost)
  await phone.importFile(file)
  await until(async () => {
    // `AccountStorage` deletes this field only after the records of each identity have been moved,
    // so its absence marks the end of the move. It is equally absent when no move was ever begun,
    // which is why the next check demands a new storage chat as well.
    expect(await ensureLocalUser(db)).not.toHaveProperty('formerSyncChatId')
    expect(await phone.storageChat()).not.toBe(lost)
    // Exactly one record in each collection means that none was lost on the way and none was
    // stored twice.
    for (const name of ['blocked', 'contacts', 'settings'])
      expect(await phone.values(name)).toHaveLength(1)
  })
  expect(db.blockedPeople).toContain('did:mallory')
  expect(await people(phone)).toEqual(['Boris'])
})

it('removes from a device that was away what the other one removed meanwhile', async () => {
  const { relay, phone, laptop, onBoth } = await twoDevices()
  const { id } = await phone.folders.createFolder({ name: 'Work' })
  for (const person of [BORIS, VERA]) await phone.contacts.addToContacts(user(phone), person)
  await phone.changeSettings({ composerFormat: 'md', language: 'ru' })
  await onBoth(async (device) => {
    expect(await people(device)).toHaveLength(2)
    expect(await folderNames(device)).toEqual(['Work'])
    expect(await device.settings()).toMatchObject({ composerFormat: 'md', language: 'ru' })
  })

  laptop.client.fuse.blow()
  await phone.folders.deleteFolder(id)
  await phone.contacts.removeFromContacts(user(phone), BORIS.avatarDid)
  // Setting a value to undefined removes it. The language is left alone, so that the end of the
  // test can tell the removal of one setting from the loss of them all.
  await phone.changeSettings({ composerFormat: undefined })
  // Sends the removals now, so that they have left the phone's batch before the laptop returns.
  await phone.client.service.collections.flush()
  relay.client('laptop').cut()
  // A restart gives a new device object, so the checks below have to use `back` and not `laptop`.
  const back = await laptop.restart()
  await until(async () => {
    expect(await people(back)).toEqual(['Vera'])
    expect(await folderNames(back)).toEqual([])
    expect(await back.settings()).not.toHaveProperty('composerFormat')
    expect(await back.settings()).toMatchObject({ language: 'ru' })
  })
})

it("keeps each detail of a contact that was changed while the account's devices were apart", async () => {
  const { relay, phone, laptop, onBoth } = await twoDevices()
  await phone.contacts.addToContacts(user(phone), BORIS, { note: 'climbs' })
  const detailsOn = async (device: AccountDevice) => {
    const contact = await device.contacts.getContact(user(device), BORIS.avatarDid)
    // The defaults come before the spread, so a contact without a nickname or note compares as an
    // empty string, while stored values replace them.
    return { nickname: '', note: '', ...contact }
  }
  const bothHave = (details: ContactDetails) =>
    onBoth(async (device) => expect(await detailsOn(device)).toMatchObject(details))
  /** Saves the whole form, with one field edited. */
  const edit = async (device: AccountDevice, change: ContactDetails) => {
    // The unedited fields are sent along with whatever this device last knew. While the devices
    // are apart those values are stale, so the merge has to tell which field was really changed.
    const { nickname, note, group } = await detailsOn(device)
    const details = { nickname, note, group, ...change }
    await device.contacts.updateContact(user(device), BORIS.avatarDid, details)
  }
  await bothHave({ note: 'climbs' })

  // The first round edits different fields, and both edits must survive. In the second, the laptop
  // empties the note, so an empty string has to count as a change and replace the phone's longer
  // note. In the third, both edit the nickname, and the laptop's `Bobby` wins because it is saved
  // last.
  for (const [onPhone, onLaptop] of [
    [{ note: 'is allergic to wool' }, { group: 'work' }],
    [{ nickname: 'Bob' }, { note: '' }],
    [{ nickname: '' }, { nickname: 'Bobby' }],
  ] as const) {
    relay.client('laptop').cut({ outMs: Infinity })
    // Without this wait the connection might still be up, and the phone's edit could reach the
    // laptop before its own edit is made.
    await until(() => expect(laptop.client.service.wsAdapter.isConnected()).toBe(false))
    await edit(phone, onPhone)
    await edit(laptop, onLaptop)
    relay.client('laptop').cut()
    // The laptop's change is spread last, matching the order of the edits above, so it decides
    // where both touched the same field.
    await bothHave({ ...onPhone, ...onLaptop })
  }
  // The devices do not go on correcting each other.
  await untilQuiet(relay)
  await bothHave({ nickname: 'Bobby', note: '', group: 'work' })
})

it('follows the last change although one clock is ten minutes fast', async () => {
  useDeviceClocks()
  const clock = clockAhead(600_000)
  const { phone, laptop, onBoth } = await twoDevices({ clock })
  // Only work passed through here runs by the fast clock. Calls made directly on the phone run by
  // the ordinary one.
  const onLaptop = <Result>(work: () => Result) => byClock(clock, work)
  // The laptop goes first, so that its own clock puts these values ten minutes later than the
  // phone's changes that follow.
  const { id } = await onLaptop(() => laptop.folders.createFolder({ name: 'Work' }))
  await onLaptop(() => laptop.contacts.addToContacts(user(laptop), BORIS))
  await onLaptop(() => laptop.changeSettings({ language: 'es-AR' }))
  await onBoth(async (device) => {
    expect(await people(device)).toEqual(['Boris'])
    expect(await folderNames(device)).toEqual(['Work'])
    expect(await device.settings()).toMatchObject({ language: 'es-AR' })
  })

  // Each change comes minutes before the time that the laptop gave its own.
  for (const [language, name] of [
    ['en', 'Office'],
    ['ru', 'Garden'],
  ] as const) {
    await phone.changeSettings({ language })
    await phone.folders.updateFolder(id, { name })
    await phone.contacts.updateContact(user(phone), BORIS.avatarDid, { nickname: name })
    await onBoth(async (device) => {
      expect(await device.settings()).toMatchObject({ language })
      expect(await folderNames(device)).toEqual([name])
      expect(await device.contacts.getNickname(user(device), BORIS.avatarDid)).toBe(name)
    })
  }
  // Removals have to win over the laptop's seemingly later values just as edits do.
  await phone.contacts.removeFromContacts(user(phone), BORIS.avatarDid)
  await phone.changeSettings({ language: undefined })
  await onBoth(async (device) => {
    expect(await people(device)).toEqual([])
    expect(await device.settings()).not.toHaveProperty('language')
  })
})

const nameOf = async ({ client }: AccountDevice) =>
  (await client.db.avatars.get(client.avatar.id))?.name

const poolsOf = async ({ client }: AccountDevice) =>
  (await client.db.getAllPools()).map(({ slug }) => slug)

it('deletes a pool on both devices, and keeps one that is added again, although one clock is ten minutes fast', async () => {
  useDeviceClocks()
  const clock = clockAhead(600_000)
  const { relay, phone, laptop, onBoth } = await twoDevices({ clock })
  const club = { name: 'Club', slug: 'club', serverUrl: relay.url, key: 'k' }
  await phone.command('pool.add', club)
  await onBoth(async (device) => expect(await poolsOf(device)).toContain('club'))
  // The id is looked up on the phone but used on the laptop, so this relies on both devices
  // keeping the pool under the same id.
  const { id: pool } = (await phone.client.db.getAllPools()).find(({ slug }) => slug === 'club')!
  await byClock(clock, () => laptop.command('pool.remove', { pool }))
  await onBoth(async (device) => expect(await poolsOf(device)).not.toContain('club'))

  // By the plain clocks this addition comes about ten minutes before the laptop's removal, yet it
  // is the later act and has to stand.
  await phone.command('pool.add', club)
  // The second pool doubles as a signal: once it shows up on the phone, a change made by the
  // laptop after the removal has got through, so the check of `club` is not made too early.
  await byClock(clock, () => laptop.command('pool.add', { ...club, slug: 'tennis' }))
  await onBoth(async (device) => expect(await poolsOf(device)).toContain('tennis'))
  expect(await poolsOf(phone)).toContain('club')

  const tennis = (await phone.client.db.getAllPools()).find(({ slug }) => slug === 'tennis')!
  await phone.command('pool.remove', { pool: tennis.id })
  await onBoth(async (device) => expect(await poolsOf(device)).not.toContain('tennis'))
})

it('deletes a pool on both devices, although one clock is ten minutes fast and cannot be compared with the relay', async () => {
  useDeviceClocks()
  const clock = clockAhead(600_000)
  const { relay, phone, laptop, onBoth } = await twoDevices({ clock })
  // The acknowledgements and pongs to the laptop now carry a zero `t2`, so they give it nothing to
  // compare its clock with.
  for (const type of ['ack', 'pong']) relay.rule({ client: 'laptop', type }, { set: { t2: 0 } })
  // Has to come after the setup, in which the devices have already talked to the relay, so that a
  // measurement made then is not used.
  delete clock.measured
  // The phone removes both pools, but `club` is added by the phone itself and `tennis` by the
  // laptop with its fast clock, so the second removal looks earlier than the addition.
  for (const [slug, device] of Object.entries({ club: phone, tennis: laptop })) {
    const club = { name: 'Club', slug, serverUrl: relay.url, key: 'k' }
    await byClock(device.clock, () => device.command('pool.add', club))
    await onBoth(async (each) => expect(await poolsOf(each)).toContain(slug))
    const { id: pool } = (await phone.client.db.getAllPools()).find((each) => each.slug === slug)!
    await phone.command('pool.remove', { pool })
    await onBoth(async (each) => expect(await poolsOf(each)).not.toContain(slug))
  }
})

it("notes by the relays' clocks when somebody was blocked, although the device's own is ten minutes fast", async () => {
  useDeviceClocks()
  const clock = clockAhead(600_000)
  const { phone, laptop, onBoth } = await twoDevices({ clock })
  await byClock(clock, () => laptop.command('block.add', { did: 'did:mallory' }))
  await onBoth(async (device) => expect(await device.values('blocked')).toHaveLength(1))
  const blockedAt = blockedByPerson(await phone.values('blocked')).get('did:mallory')
  // The block time is in microseconds, hence the factor of 1000. A time taken from the laptop's
  // own clock would be 600,000 ms ahead and fail, while the limit of 300,000 ms leaves room for
  // the time the test takes.
  expect(blockedAt).toBeLessThan((Date.now() + 300_000) * 1000)
})

it('gives an identity its last name on both devices, although one clock is ten minutes fast', async () => {
  useDeviceClocks()
  const clock = clockAhead(600_000)
  const { phone, laptop, onBoth } = await twoDevices({ clock })
  // The order covers a change by the phone after one by the fast laptop, two in a row by the
  // phone, and one by the laptop after the phone. Each name must reach both devices before the
  // next is given, so none of these changes are simultaneous.
  for (const [device, name] of [
    [laptop, 'Anna'],
    [phone, 'Annie'],
    [phone, 'Ann'],
    [laptop, 'Anne'],
  ] as const) {
    await byClock(device.clock, () => device.command('profile.name', { name }))
    await onBoth(async (each) => expect(await nameOf(each)).toBe(name))
  }
})

it('keeps the name, language and picture of an identity when a device that was away mutes a chat', async () => {
  const { relay, phone, laptop, onBoth } = await twoDevices()
  const boris = await ChatClient.named('boris', relay)
  const chat = await phone.client.create()
  await phone.client.admit(boris, chat)
  // The seat is looked up by the phone's DID even in the laptop's and Boris's databases, so all of
  // them are asked about the same member.
  const seatAt = ({ db }: ChatClient) => db.getIntroductionByDid(chat, phone.client.did)
  // The language and picture get the oldest of stamps, so anything chosen later by command counts
  // as newer. They are written directly into both databases, and the name change below then
  // carries them into the chat.
  const old = { language: 'ru', languageAt: new Date(0), image: btoa('GIF89a old'), imageStamp: 1 }
  for (const { client } of [phone, laptop]) await client.db.avatars.update(client.avatar.id, old)
  await phone.command('profile.name', { name: 'Ann' })
  await onBoth(async (device) => {
    expect(await nameOf(device)).toBe('Ann')
    expect(await seatAt(device.client)).toMatchObject({ avatarName: 'Ann', language: 'ru' })
    expect(await device.client.db.fileMetadata.where({ chatId: chat }).count()).toBe(1)
  })

  relay.client('laptop').cut({ outMs: Infinity })
  await until(() => expect(laptop.client.service.wsAdapter.isConnected()).toBe(false))
  await phone.command('profile.image', { image: btoa('GIF89a new') })
  await phone.command('profile.lang', { lang: 'de' })
  await phone.command('profile.name', { name: 'Anna' })
  // Boris is not a device of the account, so what he sees is what was really sent to the chat. His
  // view, including the picture file, becomes the reference for all the checks after the laptop's
  // return.
  const chosen = await until(async () => {
    const { avatarName, language, avatarImageFile } = (await seatAt(boris))!
    expect({ avatarName, language }).toEqual({ avatarName: 'Anna', language: 'de' })
    return { avatarName, language, avatarImageFile }
  })
  const mutedUntil = Date.now() + 3_600_000
  // The laptop still holds the old name, language and picture when it writes to the seat they
  // share. The mute has to arrive without taking those along as if they were new.
  await laptop.client.service.muteViaSeat(chat, mutedUntil)
  relay.client('laptop').cut()
  await onBoth(async (device) => {
    expect(await nameOf(device)).toBe('Anna')
    for (const client of [boris, device.client])
      expect(await seatAt(client)).toMatchObject({ ...chosen, mutedUntil })
  })
})

it('tells the other devices of a chat that is created while the app still starts', async () => {
  const phone = await AccountDevice.named('phone', await testRelay())
  const { service } = phone.client
  const unconnected = new AccountRecords()
  // This storage gets fresh records, no personal state and a listener that does nothing, and its
  // `start` is not called. It therefore knows no storage chat when the chat is created, and the
  // chat's record must be written all the same.
  service.ports.account = new AccountStorage(
    service,
    unconnected,
    () => null,
    () => () => {},
  )
  const chat = await phone.client.create()
  await until(async () =>
    expect((await phone.values('chats')).map(({ key }) => key)).toContain(chatRecordKey(chat)),
  )
})
