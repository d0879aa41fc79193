/*
 * Tests how two or more devices of one user stay in step through a relay: settings, pools, blocks,
 * hot keys, leaving and joining chats, and unread counts. Most tests start from `twoDevices` or
 * `twoDevicesAndBoris`, cut a device off or drop its envelopes, act on both sides, reconnect, and
 * wait with `both` or `settled` until the databases agree. Boris stands for the other members and
 * shows what they see. Where something must not happen, a test first sleeps long enough for it to
 * happen.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { switchIdentity } from '@test/support/fakes/chat-ports'
import { DEVELOPMENT_POOL } from '@dev/relay/pool'
import type { Relay } from '@dev/relay/relay'
import { AccountDevice } from '@test/support/chat/account-device'
import { ChatClient } from '@test/support/chat/chat-client'
import { untilJoined } from '@test/support/chat/group'
import { invite, rejoin } from '@test/support/chat/joining'
import { updateAvatar } from '@test/support/chat/update-avatar'
import { filesOf, randomFile, untilRow } from '@test/support/files/file-members'
import { testRelay } from '@test/support/relay/relay-client'
import { makeIdentity } from '@test/support/identity'
import { until } from '@test/support/until'
import { moveDate, useVirtualTime } from '@test/support/virtual-time'
import { sleep } from '@/base/sleep'
import { followLanguage, reissueLanguageJoins } from '@/account/identity/languages'
import { languageChange } from '@/account/identity/profile-changes'
import {
  type FolderRecord,
  type FolderSource,
  publishFolderChange,
  sharedFolders,
} from '@/collections/personal/shared-folders'
import { joinChatWithInvite } from '@/invites/join'
import { chatIsLeft } from '@/storage/log/events'
import type { ChatRow, SeatRow } from '@/storage/schema'
import { READ_ON_SCREEN } from '@/storage/messages/read-cursors'
import { ensureLocalUser } from '@/storage/user/local-user'
import { LEAVING_GRACE_MS } from '@/sync/participation'
import { isShared } from '../signals/is-shared'
import { presenceMode } from '../signals/presence-mode'
import { leaveAgain } from '../send/leaving'
import { announceMissedProfile, announceMissedProfiles } from '../send/seat/announce-missed-profile'
import { announceChatMembership, unblockJoinedChat } from './chat-list-sync'

// Some tests sleep for minutes, which is practical only in virtual time. As the clock does not
// advance while a device is at work, changes that must differ in time need a sleep between them.
beforeEach(useVirtualTime)

/**
 * An identity port with no current identity and with fixed settings, so that a test decides what
 * the device believes its own settings to be. Each call returns a copy.
 */
const identityWith = (settings: object) => ({
  current: () => null,
  onChanged: () => () => {},
  settings: () => ({ ...settings }),
})

/** Waits until the check passes, sending the devices' batch windows meanwhile. */
const settled = (devices: AccountDevice[], check: () => unknown) =>
  until(async () => {
    // Flushing is part of each attempt, because what arrives between two attempts can make a
    // device queue further records.
    for (const { client } of devices) await client.service.collections.flush()
    await check()
  })

/**
 * Returns only when both devices list two device records. By then each has published its own and
 * received the other's, so a test does not act in the middle of the first exchange.
 */
async function twoDevices(laptopOptions: Parameters<AccountDevice['device']>[2] = {}) {
  const relay = await testRelay()
  const phone = await AccountDevice.named('phone', relay)
  const laptop = await phone.device('laptop', relay, laptopOptions)
  const both = (check: () => unknown) => settled([phone, laptop], check)
  await both(async () => {
    for (const device of [phone, laptop]) expect(await device.values('devices')).toHaveLength(2)
  })
  return { relay, phone, laptop, both }
}

/** Sets up two devices of one user, who is in a chat with Boris. */
async function twoDevicesAndBoris(creation?: Parameters<ChatClient['create']>[0]) {
  const devices = await twoDevices()
  const { relay, phone, laptop, both } = devices
  const boris = await ChatClient.named('boris', relay)
  const chat = await phone.client.create(creation)
  await phone.client.admit(boris, chat)
  // Phone and laptop share one DID, so two members means the user and Boris. The wait ensures that
  // the laptop knows the chat and both seats before a test goes on.
  await both(async () => expect(await laptop.client.members(chat)).toHaveLength(2))
  return { ...devices, boris, chat }
}

// The phone joins and leaves, but the laptop returns. The laptop therefore has to find the inviter
// in what it has synced, without having handled the invite itself.
it('names the same inviter on the device on which the user comes back to a chat', async () => {
  const { relay, phone, laptop, both } = await twoDevices()
  const boris = await ChatClient.named('boris', relay)
  const chat = await boris.create({ encryptionMode: 'basic', inviteMode: 'open' })
  await boris.admit(phone.client, chat)
  await both(async () => expect(await laptop.client.members(chat)).toHaveLength(2))
  await phone.client.service.leaveChat(chat)
  await both(async () => expect(await laptop.client.members(chat)).toHaveLength(1))
  expect(await laptop.client.service.returnToChat(chat)).toBeUndefined()

  // Lists the inviter of each of the user's membership periods. Leaving and returning gives two
  // periods, and both have to name Boris on all three clients.
  const invitersOn = async ({ db, service }: ChatClient) =>
    (await service.state.membershipPeriods.getPeriods(chat, db))
      .filter((period) => period.did === phone.client.did)
      .map(({ inviterDid }) => inviterDid)
  await both(async () => {
    for (const client of [boris, phone.client, laptop.client])
      expect(await invitersOn(client)).toEqual([boris.did, boris.did])
  })
})

it('syncs chats, pins, read marks, reading positions, used stickers, folders, settings and pools', async () => {
  // Keeps the latest call to the folder listener, which receives the folders and their source. The
  // checks below read both from here.
  let seen: [FolderRecord[], FolderSource] | undefined
  const { relay, phone, laptop, both } = await twoDevices({
    things: () => [sharedFolders(async (...args) => void (seen = args))],
  })
  const chat = await phone.client.create()
  const { db } = laptop.client
  await both(async () => expect(await db.chats.get(chat)).toMatchObject({ name: 'Tea' }))
  // Milliseconds are turned into microseconds, plus 999 for the last one within the millisecond: 5
  // ms would give 5999. A position rounded to milliseconds on the way would not match.
  const readAt = Date.now() * 1000 + 999
  const folder = { id: 'work', name: 'Work', order: 1, conditions: [] }
  await phone.command('chat.pin', { chat, pinned: true })
  await phone.command('pool.add', { name: 'Club', slug: 'club', serverUrl: relay.url, key: 'k' })
  await phone.client.service.state.readCursors.advanceCursor(chat, readAt, 'last')
  await phone.changeSettings({ enterToSend: false, fontSize: 'huge' })
  phone.personal.writeReadingSpot('msg:1', { y: 'message', i: '1' }, 300)
  phone.personal.writeStickerHit('phone', 'cat.webp', 'cats', 3, readAt)
  publishFolderChange('work', folder, phone.records)
  // No folder 'old' ever existed on either device. Its removal still has to travel, which is why
  // the check looks at `removedIds` and not at the folders.
  publishFolderChange('old', null, phone.records)

  await both(async () => {
    expect(await laptop.values('pinned')).toMatchObject([{ key: `chat:${chat}` }])
    expect(await db.getReadCursor(chat, laptop.client.did)).toMatchObject({ lastReadTs: readAt })
    expect(await laptop.settings()).toMatchObject({ enterToSend: false })
    expect(await db.getPoolBySlug('club')).toMatchObject({ poolKey: 'k' })
    expect(laptop.personal.readingSpot('msg:1')).toBe(300)
    expect(laptop.personal.stickerHits()).toMatchObject([{ file: 'cat.webp', score: 3 }])
    expect(seen?.[0]).toEqual([folder])
    expect(seen?.[1].removedIds.has('old')).toBe(true)
  })
  // The font size was changed in the same call as `enterToSend`, which has arrived by now. It is
  // left to each device, so the laptop must not have taken it over.
  expect((await laptop.settings()).fontSize).not.toBe('huge')
  expect(JSON.stringify(await laptop.values('pools'))).not.toContain('vpriv')
})

it('renames a pool on all devices, also if one is set up from an old account file', async () => {
  const { relay, phone, laptop, both } = await twoDevices()
  const club = { name: 'Club', slug: 'club', serverUrl: relay.url, key: 'k' }
  const added = await phone.command('pool.add', club)
  const { pool = '' } = added.ok ? added.value : {}
  const { db } = laptop.client
  await both(async () => expect(await db.getPool(pool)).toMatchObject({ name: 'Club' }))
  // Keeps the pool's row as it was before the rename, to play the part of the old account file.
  const oldPool = await db.getPool(pool)
  await laptop.command('pool.update', { pool, name: 'Tea club' })

  const tablet = await phone.device('tablet', relay, {
    // The row is put in place before the tablet starts. The tablet thus begins with the name
    // 'Club', and must take 'Tea club' from the account without spreading the old name to the
    // others.
    prepare: (client) => client.db.pools.put(oldPool!),
  })
  await settled([phone, laptop, tablet], async () => {
    for (const { client } of [phone, laptop, tablet])
      expect(await client.db.getPool(pool)).toMatchObject({ name: 'Tea club' })
  })
})

it('deletes a pool on all devices, except where a chat needs it, and adds it again', async () => {
  const { relay, phone, laptop, both } = await twoDevices()
  const club = { name: 'Club', slug: 'club', serverUrl: relay.url, key: 'k' }
  const tennis = { ...club, name: 'Tennis', slug: 'tennis' }
  // The expression narrows the list to the two pools under test, since the devices also have
  // others, such as the development pool.
  const slugsOn = async ({ client }: AccountDevice) =>
    (await client.db.getAllPools())
      .map(({ slug }) => slug)
      .filter((slug) => /club|tennis/.test(slug))
  for (const pool of [club, tennis]) await phone.command('pool.add', pool)
  await both(async () => expect(await slugsOn(laptop)).toHaveLength(2))
  // Copies a chat of the laptop to an ID that begins with the slug 'tennis'. Only the laptop then
  // has a chat in that pool, so only there does the pool have to survive its removal.
  const chat = (await laptop.client.db.chats.toCollection().first())!
  await laptop.client.db.chats.put({ ...chat, id: 'tennis:tea:1' })

  // The vault pool is left alone, and the phone is asked to remove each of the others. The
  // development pool is among them, but `slugsOn` does not look at it.
  for (const { id, type } of await phone.client.db.getAllPools())
    if (type !== 'vault') await phone.command('pool.remove', { pool: id })
  await both(async () => expect(await slugsOn(laptop)).toEqual(['tennis']))
  expect(await slugsOn(phone)).toEqual([])
  // The pool is added after its own removal has been shared. The later addition has to win on the
  // laptop too, where that removal was already applied.
  await phone.command('pool.add', club)
  await both(async () => expect(await slugsOn(laptop)).toContain('club'))
  expect(await slugsOn(phone)).toEqual(['club'])
})

/** Sets up two devices that also have a pool "club" on a second relay. */
async function twoRelays() {
  const { relay, phone, laptop, both } = await twoDevices()
  // The second relay serves the development pool as well as 'club'. That pool can therefore be
  // moved here by changing its address, and the devices have a place to meet without the first
  // relay.
  const next = await testRelay({ pools: [{ slug: 'club', key: 'k' }, DEVELOPMENT_POOL] })
  const club = { name: 'Club', slug: 'club', key: 'k', serverUrl: next.url }
  await phone.command('pool.add', club)
  await both(async () => expect(await laptop.client.db.getPoolBySlug('club')).toBeDefined())
  // The returned `pool` is the development pool on the first relay, the one that tests delete or
  // move. 'club' is already on the second relay.
  const pool = (await phone.client.db.getPoolBySlug('dev'))!.id
  return { relay, next, phone, laptop, both, pool, club }
}

// The laptop itself has removed the pool, so seeing the member there proves more than a synced
// list: the laptop can only get the chat's events if it has the pool again.
it('brings a deleted pool back to a device if the user joins a chat of it on another one', async () => {
  const { phone, laptop, both, club } = await twoRelays()
  const poolOn = ({ client }: AccountDevice) => client.db.getPoolBySlug(club.slug)
  await laptop.command('pool.remove', { pool: (await poolOn(laptop))!.id })
  await both(async () => expect(await poolOn(phone)).toBeUndefined())

  await phone.command('pool.add', club)
  const chat = await phone.client.create({ poolSlug: club.slug })
  await both(async () => expect(await laptop.client.members(chat)).toHaveLength(1))
})

describe("when the pool on whose relay the account's devices meet is deleted or moved", () => {
  /** Creates a chat on each device, and waits until the other one has it too. */
  async function expectToMeet(devices: AccountDevice[]) {
    // The chats are created at the same time, so that neither device can wait for the other one's.
    // They are in 'club', whose relay keeps running in each of these tests.
    const chats = await Promise.all(
      devices.map(({ client }) => client.create({ poolSlug: 'club' })),
    )
    await settled(devices, async () => {
      // `bulkGet` returns undefined for an ID that it does not find, so each device must have a
      // row for each of the chats.
      for (const { client } of devices)
        expect(await client.db.chats.bulkGet(chats)).not.toContain(undefined)
    })
  }

  it.each([
    ['deleted', 'pool.remove'],
    ['moved', 'pool.update'],
  ] as const)('they still meet once it is %s, also without the old relay', async (_, command) => {
    const { relay, next, phone, laptop, pool } = await twoRelays()
    // One set of arguments serves both commands: the address is what `pool.update` moves the pool
    // to.
    await phone.command(command, { pool, serverUrl: next.url })
    await expectToMeet([phone, laptop])
    // The old relay may only stop once the laptop's mailbox has the new address as well. If it
    // stopped earlier, the laptop might not have learned of the move.
    await settled([phone, laptop], async () => {
      const [mailbox] = await laptop.client.db.pools.where('name').equals('Vault').toArray()
      expect(mailbox).toMatchObject({ serverUrl: next.url })
    })
    await relay.stop()
    await expectToMeet([phone, laptop])
  })

  // Here the first relay is already gone when the pool is removed, so the laptop cannot hear of
  // the removal there. Both devices have to arrive at the second relay on their own.
  it('they find each other at the relay that is left, if the old one was gone before', async () => {
    const { relay, phone, laptop, pool } = await twoRelays()
    await relay.stop()
    await phone.command('pool.remove', { pool })
    await expectToMeet([phone, laptop])
  })

  it('a device that was off meanwhile finds the other one, and follows it', async () => {
    const { relay, phone, laptop, pool } = await twoRelays()
    // The laptop goes off before the removal and knows nothing of it when it restarts.
    laptop.client.fuse.blow()
    await relay.stop()
    await phone.command('pool.remove', { pool })
    // The old relay is back while the devices restart and find each other. It is stopped again
    // after the first meeting, and the second one shows that the laptop has followed the phone and
    // no longer needs it.
    await relay.start()
    const devices = [await phone.restart(), await laptop.restart()]
    await expectToMeet(devices)
    await relay.stop()
    await expectToMeet(devices)
  })
})

/** The storage chat is then found only once the page runs, as after an import. */
const forgetStorageChat = ({ db }: ChatClient) =>
  db.localUsers.toCollection().modify((user) => {
    delete user.syncChatId
  })

it('hides whoever may be hidden until a new device has read the settings, for a minute at most', async () => {
  const relay = await testRelay()
  const phone = await AccountDevice.named('phone', relay)
  await phone.changeSettings({ presenceMode: 'hidden' })
  await settled([phone], async () => expect(await phone.values('settings')).toHaveLength(1))

  const laptop = await phone.device('laptop', relay, { prepare: forgetStorageChat })
  // Collects the mode seen at each attempt, and not just the last one. If the laptop had shown the
  // user for a moment before the settings came, 'full' would remain in the set.
  const modes = new Set<string>()
  await until(async () => {
    const { account } = laptop
    const settings = await laptop.settings()
    // The mode is added before the settings are checked, because the attempts in which that check
    // still fails are the ones that matter here.
    modes.add(presenceMode({ account, identity: identityWith(settings) }))
    expect(settings).toMatchObject({ presenceMode: 'hidden' })
  })
  expect([...modes]).toEqual(['hidden'])

  // The settings can arrive before the exchange that brought them has ended.
  await until(() => expect(laptop.account.isCaughtUp()).toBe(true))
  // A device that finds no other one online. Otherwise, another exchange could end after this.
  await disconnect(relay, 'phone', phone)
  await laptop.client.db.localUsers.toCollection().modify({ caughtUpChatId: '' })
  // From a backup that was made before the user chose to hide.
  const identity = identityWith({ presenceMode: 'full', shareReadReceipts: true })
  const ports = { account: laptop.account, identity }
  const mode = () => presenceMode(ports)
  await until(() => expect(mode()).toBe('hidden'))
  // Undefined means that the answer is not known yet, although the identity's own settings say
  // true. It differs from a choice of the user either way.
  expect(isShared(ports, 'shareReadReceipts')).toBeUndefined()
  // After a minute without word from another device, the laptop goes by its own settings, which
  // say 'full' and true.
  await sleep(60_000)
  expect(mode()).toBe('full')
  expect(isShared(ports, 'shareReadReceipts')).toBe(true)
})

// The phone is cut off before the laptop starts, so no exchange can take place. The laptop hides
// the user at first, but gives up after 15 seconds, and not only after the full minute that the
// previous test allows.
it('shows the user soon on a new device if no other one is there to send the settings', async () => {
  const relay = await testRelay()
  const phone = await AccountDevice.named('phone', relay)
  await disconnect(relay, 'phone', phone)
  const laptop = await phone.device('laptop', relay, { prepare: forgetStorageChat })
  // No settings at all, so the values at the end are the defaults: presence is shown in full and
  // read receipts are shared.
  const ports = { account: laptop.account, identity: identityWith({}) }
  await until(() => expect(presenceMode(ports)).toBe('hidden'))
  await sleep(15_000)
  expect(presenceMode(ports)).toBe('full')
  expect(isShared(ports, 'shareReadReceipts')).toBe(true)
})

it("publishes a fresh device's old settings only where the account has none", async () => {
  const relay = await testRelay()
  const phone = await AccountDevice.named('phone', relay)
  await phone.changeSettings({ language: 'en' })
  await settled([phone], async () => expect(await phone.values('settings')).toHaveLength(1))
  const laptop = await phone.device('laptop', relay, {
    // Both settings get the stamp 1, far older than the phone's. 'ru' has to yield to the phone's
    // 'en', while 'bell' has no counterpart in the account and so reaches both devices.
    prepare: ({ db }) =>
      db.localUsers.toCollection().modify({
        settings: { language: 'ru', ringtone: 'bell' },
        settingsStamps: { language: 1, ringtone: 1 },
      }),
  })
  await settled([phone, laptop], async () => {
    for (const device of [phone, laptop])
      expect(await device.settings()).toMatchObject({ language: 'en', ringtone: 'bell' })
  })
})

it("keeps a newer setting when a device returns with an older one that the account's records lack", async () => {
  const { phone, laptop, both } = await twoDevices()
  await laptop.changeSettings({ themeKey: 'light' })
  // The stamp of 'light' is read before the theme changes again. Merged into the phone with it,
  // the value counts there as exactly as old as on the laptop, and older than 'dark'.
  const { settingsStamps } = await ensureLocalUser(laptop.client.db)
  // The laptop's record still waits to be sent, but a snapshot of the account has brought the value.
  await phone.client.db.mergeLocalUserSettings(
    (await ensureLocalUser(phone.client.db)).id,
    { themeKey: 'light' },
    settingsStamps!,
  )
  await laptop.changeSettings({ themeKey: 'dark' })

  // Binding again makes the phone publish 'light', which its records lack. The laptop's 'dark'
  // arrives afterwards and has to win by its later stamp, on both devices.
  phone.personal.unbind()
  phone.personal.bind()
  await until(async () => expect(await phone.values('settings')).toHaveLength(1))
  await both(async () => {
    for (const device of [phone, laptop])
      expect(await device.settings()).toMatchObject({ themeKey: 'dark' })
  })
})

// With sync off, the laptop still stores the records that arrive, but applies only the blocks.
// Since the records are there, it can catch up from them when sync is switched on.
it('takes nothing but blocked people while sync is off, and catches up when it is on', async () => {
  const { phone, laptop, both } = await twoDevices()
  await laptop.command('sync.set', { on: false })
  const chat = await phone.client.create()
  await phone.changeSettings({ language: 'ru' })
  await phone.command('block.add', { did: 'did:mallory' })
  await laptop.changeSettings({ ringtone: 'bell' })
  await both(async () => {
    // Sync is off on the laptop only for what comes in: its own ringtone still reaches the phone.
    expect(await phone.settings()).toMatchObject({ ringtone: 'bell' })
    expect(await laptop.values('settings')).toHaveLength(2)
    expect(await laptop.values('chats')).toHaveLength(1)
    expect(laptop.client.db.blockedPeople).toContain('did:mallory')
  })
  // The counts above show that both settings records and the chat's record have arrived. Only then
  // does the unchanged language prove that they were held back.
  expect((await laptop.settings()).language).not.toBe('ru')
  expect(await laptop.client.db.chats.get(chat)).toBeUndefined()

  await laptop.command('sync.set', { on: true })
  await both(async () => {
    expect(await laptop.settings()).toMatchObject({ language: 'ru' })
    expect(await laptop.client.db.chats.get(chat)).toBeDefined()
  })
})

it('brings what a person wrote while they were blocked as soon as they are unblocked', async () => {
  const { phone, boris, chat } = await twoDevicesAndBoris()
  // A frame from a blocked person leaves nothing in the database to wait for, so the test waits
  // for the log line. Without that, the block could be lifted before the message came.
  const dropped = vi.spyOn(console, 'log')
  await phone.command('block.add', { did: boris.did })
  await boris.say(chat, 'Are you there?')
  await until(() =>
    expect(dropped).toHaveBeenCalledWith(expect.stringContaining('Чёрный список: кадр')),
  )
  const unblockedAt = Date.now()
  await phone.command('block.remove', { did: boris.did })
  await until(async () => expect(await phone.client.messages(chat)).toHaveLength(1))
  // The limit of five seconds tells a request made at once from a message that turns up with some
  // later sync.
  expect(Date.now() - unblockedAt).toBeLessThan(5000)
})

it('erases a blocked chat on both devices, and refuses to block the storage chat', async () => {
  const { phone, laptop, both } = await twoDevices()
  const chat = await phone.client.create()
  await both(async () =>
    expect(await laptop.client.db.chats.get(chat)).toMatchObject({ name: 'Tea' }),
  )
  expect(await phone.command('block.add', { chat })).toMatchObject({ ok: true })
  await both(async () => {
    for (const { client } of [phone, laptop])
      expect(await client.db.chats.get(chat)).toBeUndefined()
  })

  // The devices meet in the storage chat, so blocking, erasing and leaving it all have to fail.
  // The command reports this in its result, while the service's methods reject.
  const storage = await phone.storageChat()
  expect(await phone.command('block.add', { chat: storage })).toMatchObject({ ok: false })
  await expect(phone.client.service.purgeChat(storage)).rejects.toThrow()
  await expect(phone.client.service.sendLeaveEvent(storage)).rejects.toThrow()
})

it('blocks a chat even if the page closes while it is being erased', async () => {
  const phone = await AccountDevice.named('phone', await testRelay())
  const { service } = phone.client
  const chat = await phone.client.create()
  // A purge that never ends stands for a page that closes in the middle of it. The command cannot
  // finish either, which is why it is not awaited.
  const purge = vi.spyOn(service, 'purgeChat').mockReturnValue(new Promise(() => {}))
  void phone.command('block.add', { chat })
  await until(() => expect(purge).toHaveBeenCalled())
  const again = await phone.restart()
  // The block was recorded before the purge began, so it survives the restart. The restarted
  // device then has to complete the erasure by itself.
  expect(await again.values('blocked')).toMatchObject([{ key: `chat:${chat}` }])
  await until(async () => expect(await again.client.db.chats.get(chat)).toBeUndefined())
})

it('lists a blocked direct chat under the name that the chat list has shown', async () => {
  const phone = await AccountDevice.named('phone', await testRelay())
  const { db, did } = phone.client
  const chat = 'dev:phone:7UEm22SvzQ58'
  // The row bears the user's own name, 'phone', because here the other person founded the chat.
  // The name for the list has to come from that person's seat, 'Frieda'.
  const founders = { creatorDid: 'did:frieda', targetDid: did }
  const row = { id: chat, type: 'direct', name: 'phone', participation: { state: 'departed' } }
  await db.chats.put({ ...row, ...founders } as ChatRow)
  const seat = { id: 'seat', chatId: chat, avatarDid: 'did:frieda', avatarName: 'Frieda' }
  await db.chatIntroductions.put({ ...seat, isActive: true } as SeatRow)
  expect(await phone.command('block.add', { chat })).toMatchObject({ ok: true })
  expect(await phone.values('blocked')).toMatchObject([{ state: { n: 'Frieda' } }])

  // The user has given this person a nickname, and the next one has never joined.
  const known = { avatarDid: 'did:gleb', currentName: 'Gleb' }
  await phone.contacts.addToContacts(phone.client.avatar.id, known, { nickname: 'Grumpy' })
  // In these two chats the user is the founder and the other person the target. Gleb has a
  // nickname, which goes before his name, while Vera has no seat, so the row's name is used.
  const own = { ...row, creatorDid: did }
  await db.chats.bulkPut([
    { ...own, id: 'dev:gleb:7UEm22SvzQ58', targetDid: 'did:gleb', name: 'Gleb' },
    { ...own, id: 'dev:vera:7UEm22SvzQ58', targetDid: 'did:vera', name: 'Vera B.' },
  ] as ChatRow[])
  for (const each of ['dev:gleb:7UEm22SvzQ58', 'dev:vera:7UEm22SvzQ58'])
    expect(await phone.command('block.add', { chat: each })).toMatchObject({ ok: true })
  // The names are compared as sets, because the order in which the blocks are returned does not
  // matter here.
  const names = (await phone.values('blocked')).map(({ state }) => (state as { n?: string }).n)
  expect(new Set(names)).toEqual(new Set(['Frieda', 'Grumpy', 'Vera B.']))
})

it('blocks a chat for the identity that takes part in it, whichever one is current', async () => {
  const phone = await AccountDevice.named('phone', await testRelay())
  const { service, db } = phone.client
  const chat = await phone.client.create()
  await until(async () => expect(await phone.values('chats')).toHaveLength(1))

  // The new identity has no part in the chat. A block recorded for whichever identity is current
  // would end up with the wrong owner, and the chat would stay on the first one's list.
  const work = await makeIdentity(db, 'work', service.keys.keyStore)
  await switchIdentity(service, work)
  expect(await phone.command('block.add', { chat })).toMatchObject({ ok: true })
  expect(await phone.values('chats')).toEqual([])
  expect(await phone.values('blocked')).toMatchObject([{ key: `chat:${chat}` }])
  // Any identity may be let in again.
  await unblockJoinedChat(service, chat)
  expect(await phone.values('blocked')).toEqual([])
})

/**
 * Two devices hold the same hot key if this gives the same result for both.
 */
const keyOf = ({ client }: AccountDevice) => client.service.keys.hotKeys.publicKey(client.avatar.id)

/** Disconnects a device until the returned function is called. */
async function disconnect(relay: Relay, name: string, { client }: Pick<AccountDevice, 'client'>) {
  // The cut lasts until the second one below. That one has no duration, so the client may connect
  // again right after it. Elsewhere the tests use such a cut on its own to force a new connection,
  // and with it a sync.
  relay.client(name).cut({ outMs: Infinity })
  await until(() => expect(client.service.wsAdapter.isConnected()).toBe(false))
  return () => relay.client(name).cut()
}

/** Changes the hot key on each device, the latest on the last. */
async function rotateInTurn(devices: readonly AccountDevice[]): Promise<void> {
  for (const device of devices) {
    expect(await device.command('profile.key.rotate', {})).toMatchObject({ ok: true })
    // The clock stands still while a device is at work.
    await sleep(1000)
  }
}

it('keeps the language chosen on the phone, although the laptop then makes a chat with the old one', async () => {
  const { phone, laptop, both, chat } = await twoDevicesAndBoris()
  const { id, did } = phone.client.avatar
  // Both devices start with 'ru', chosen one millisecond after the epoch, so that any choice made
  // in the test is later.
  for (const { client } of [phone, laptop])
    await client.db.avatars.update(id, { language: 'ru', languageAt: new Date(1) })
  const languages = () =>
    Promise.all(
      [phone, laptop].map(async ({ client }) => (await client.db.avatars.get(id))?.language),
    )

  const { db, service } = phone.client
  const deps = { db, seats: service.seatAnnouncer() }
  await updateAvatar(deps, id, languageChange('es'))
  // The laptop has not heard of 'es' yet, so its seat in the new chat says 'ru' and is newer than
  // the phone's choice. A device that went by the newest seat would go back to 'ru'.
  const coffee = await laptop.client.create({ chatName: 'Coffee' })
  await both(async () => {
    expect(await db.seatsOf(coffee, did)).toMatchObject([{ language: 'ru' }])
    expect(await laptop.client.db.seatsOf(chat, did)).toMatchObject([{ language: 'es' }])
  })
  // No join has to be sent again for either chat. After the laptop has followed its seats, both
  // devices have 'es', whatever the seat in 'Coffee' says.
  expect(await reissueLanguageJoins(deps, [chat, coffee])).toEqual({ sent: 0, failed: 0 })
  await followLanguage(laptop.client.db, did)
  expect(await languages()).toEqual(['es', 'es'])
})

it('announces a new name and picture once in a chat that the phone did not know when it changed them', async () => {
  const { relay, phone, laptop, both } = await twoDevices()
  const boris = await ChatClient.named('boris', relay)
  // The phone is offline while the laptop creates the chat, so the profile change below can reach
  // only the chats that the phone knows. It has to be announced in this one later.
  relay.client('phone').cut({ outMs: Infinity })
  const chat = await laptop.client.create()
  await laptop.client.admit(boris, chat)
  const { avatar, db, service } = phone.client
  const change = { name: 'Yara Blau', image: btoa('GIF89a and some pixels') }
  await updateAvatar({ db, seats: service.seatAnnouncer() }, avatar.id, change)
  relay.client('phone').cut()

  await both(async () => {
    const seat = await boris.db.getIntroductionByDid(chat, avatar.did)
    expect(seat?.avatarName).toBe(change.name)
    expect(seat?.avatarImageFile).toBeTruthy()
  })
  // Two more minutes give a repeated announcement time to show. Boris must have two joins: the
  // first one, and one that carries both the name and the picture.
  await sleep(120_000)
  expect(await boris.service.membership.eventsOf(chat, avatar.did, ['J'])).toHaveLength(2)
})

it('announces each name once if both devices chose theirs while their clocks were ahead', async () => {
  const { phone, laptop, boris, chat } = await twoDevicesAndBoris()
  for (const [{ account, client }, name] of [
    [phone, 'Yara'],
    [laptop, 'Yara Blau'],
  ] as const) {
    // Without sync, neither device takes over the other one's name, and each believes that its own
    // is the one to announce.
    await account.setSyncEnabled(false)
    // One hour ahead, in microseconds. Each name is then newer than any join that could announce
    // it, so a device that compared only times would announce it again and again.
    const nameAt = (Date.now() + 3_600_000) * 1000
    await client.db.avatars.update(client.avatar.id, { name, nameAt })
    await announceMissedProfile(client.service, chat)
  }
  await sleep(120_000)
  const joins = await boris.service.membership.eventsOf(chat, phone.client.did, ['J'])
  // One join from when the user entered the chat, and at most one more for each device.
  expect(joins.length).toBeLessThanOrEqual(3)
})

it('compares an adopted picture only once with the one that the members see', async () => {
  const { phone, laptop, both, chat } = await twoDevicesAndBoris()
  const { db, service, avatar } = laptop.client
  const picture = { image: btoa('GIF89a and some pixels') }
  const seats = phone.client.service.seatAnnouncer()
  await updateAvatar({ db: phone.client.db, seats }, avatar.id, picture)
  await both(async () =>
    expect((await db.getIntroductionByDid(chat, avatar.did))?.avatarImageFile).toBeTruthy(),
  )
  // The phone shared the picture after it had announced it.
  await db.avatars.update(avatar.id, { ...picture, imageStamp: Date.now() + 1000 })

  // Stands for one connection: the missed profiles are looked for, and three minutes follow in
  // which delayed work can finish.
  const connect = async () => {
    await announceMissedProfiles(service, [chat])
    await sleep(180_000)
  }
  await connect()
  // The spy is set after the first connection, which may read the picture's file to compare it.
  // The stamp is still ahead at the second one, but the result has to be remembered.
  const reads = vi.spyOn(db.fileMetadata, 'get')
  await connect()
  expect(reads).not.toHaveBeenCalled()
})

it('gives the laptop a hot key that the phone made while offline', async () => {
  const { relay, phone, laptop, both } = await twoDevices()
  // The phone makes the key with nobody to give it to. The laptop can only get it after the phone
  // is back, so the key must not be handed over just once, at the moment of the change.
  const reconnect = await disconnect(relay, 'phone', phone)
  expect(await phone.command('profile.key.rotate', {})).toMatchObject({ ok: true })
  reconnect()
  await both(async () => expect(await keyOf(laptop)).toBe(await keyOf(phone)))
})

it.each(['basic', 'enhanced'] as const)(
  'delivers what the laptop wrote offline after the phone had changed the hot key (%s)',
  async (encryptionMode) => {
    const { relay, phone, laptop, both, boris, chat } = await twoDevicesAndBoris({
      encryptionMode,
      inviteMode: 'open',
    })

    const reconnect = await disconnect(relay, 'laptop', laptop)
    expect(await phone.command('profile.key.rotate', {})).toMatchObject({ ok: true })
    const seats = boris.db.chatIntroductions.where({ avatarDid: phone.client.did })
    // Boris has to know the new key before the laptop comes back, since he then receives a message
    // made with a key that has already been replaced.
    await until(async () =>
      expect(await seats.first()).toMatchObject({ hotPublicKey: await keyOf(phone) }),
    )
    await laptop.client.say(chat, 'Written offline')
    await laptop.changeSettings({ language: 'ru' })
    // Closes the batch while the laptop is offline and still has the old key. The settings record
    // therefore faces the same problem as the message, this time in the storage chat.
    await laptop.client.service.collections.flush()
    reconnect()
    await both(async () => {
      expect(await boris.messages(chat)).toMatchObject([{ text: 'Written offline' }])
      expect(await phone.settings()).toMatchObject({ language: 'ru' })
    })
  },
)

it('tells a member whom the laptop removed offline after the phone had changed the hot key', async () => {
  const { relay, phone, laptop, both, boris, chat } = await twoDevicesAndBoris()
  // The chat's key is changed only if others remain.
  await phone.client.admit(await ChatClient.named('vera', relay), chat)
  await both(async () => expect(await laptop.client.members(chat)).toHaveLength(3))
  const reconnect = await disconnect(relay, 'laptop', laptop)
  expect(await phone.command('profile.key.rotate', {})).toMatchObject({ ok: true })
  // Waits until the change of the chat's key has reached Boris, so that the laptop's removal, made
  // with the older key, comes to him after it.
  await until(async () => expect(await boris.db.eventsOfTypes(chat, ['K'])).toHaveLength(1))
  // The clock stands still while a device is at work, but the removal has to be later than the new key.
  await sleep(5000)
  await laptop.client.service.removeParticipant(chat, boris.did)
  reconnect()
  // Boris is checked too: the person removed has to learn of it, and not only those who remain.
  await both(async () => {
    for (const { db } of [phone.client, boris])
      expect(await db.getIntroductionByDid(chat, boris.did)).toMatchObject({
        leftReason: 'removed',
      })
  })
})

// The laptop is alone with Boris, who already knows the new key. It learns from him that its own
// key is out of date, but only the phone can give it the new one.
it('does not count as sent what the laptop wrote with the old hot key, until the phone hands the new one over', async () => {
  const { relay, phone, laptop, both, boris, chat } = await twoDevicesAndBoris()
  const connectLaptop = await disconnect(relay, 'laptop', laptop)
  expect(await phone.command('profile.key.rotate', {})).toMatchObject({ ok: true })
  const seatOn = ({ db }: ChatClient) => db.getJoinedIntroduction(chat, '', phone.client.did)
  const hotPublicKey = await keyOf(phone)
  await until(async () => expect(await seatOn(boris)).toMatchObject({ hotPublicKey }))
  // With the phone gone, nothing on the relay can supply the new key while the laptop is
  // connected.
  const connectPhone = await disconnect(relay, 'phone', phone)

  await laptop.client.say(chat, 'Hello?')
  connectLaptop()
  await until(async () => expect(await seatOn(laptop.client)).toMatchObject({ hotPublicKey }))
  await sleep(5000)
  // Five seconds after the laptop has heard of the new key, the message must still be pending.
  // Boris does not accept the old key, so marking it as sent would hide that he has not got it.
  expect(await laptop.client.messages(chat)).toMatchObject([{ status: 'pending' }])
  connectPhone()
  await both(async () => {
    expect(await boris.messages(chat)).toMatchObject([{ text: 'Hello?' }])
    // A delivered message has no status at all, so the property must be gone and not just have
    // another value.
    expect((await laptop.client.messages(chat))[0]).not.toHaveProperty('status')
  })
})

it.each(['basic', 'enhanced'] as const)(
  'delivers at once what the laptop wrote after its silent line had lost that the phone changed the hot key (%s)',
  async (encryptionMode) => {
    const { relay, phone, laptop, both, boris, chat } = await twoDevicesAndBoris({
      encryptionMode,
      inviteMode: 'closed',
    })
    // The relay drops what it should send to the laptop, but the connection stays open. The laptop
    // thus has no reason to reconnect and does not notice that it lacks the key change.
    const release = relay.rule({ client: 'laptop', type: 'envelope' }, 'drop')
    expect(await phone.command('profile.key.rotate', {})).toMatchObject({ ok: true })
    await until(async () => expect(await boris.db.eventsOfTypes(chat, ['K'])).toHaveLength(1))
    await sleep(1000)
    // Lifting the rule does not bring back what was dropped. The laptop still has the old key when
    // it writes.
    release()

    const start = Date.now()
    await laptop.client.say(chat, 'Hello?')
    await both(async () => expect(await boris.messages(chat)).toMatchObject([{ text: 'Hello?' }]))
    // Delivery within five seconds means that the laptop learned of the problem from sending this
    // message, and did not wait for a periodic sync.
    expect(Date.now() - start).toBeLessThan(5000)
  },
)

it('shows the phone what the laptop wrote before it learned that the phone had changed the hot key', async () => {
  const { relay, phone, laptop, both, boris, chat } = await twoDevicesAndBoris()

  const reconnect = await disconnect(relay, 'phone', phone)
  expect(await phone.command('profile.key.rotate', {})).toMatchObject({ ok: true })
  // The phone is offline with its new key, so Boris and the laptop still use the old one, and he
  // accepts the message without trouble.
  const id = await laptop.client.say(chat, 'With the old key')
  await until(async () => expect(await boris.messages(chat)).toHaveLength(1))
  // A sync tells the laptop that Boris has taken the message.
  relay.client('laptop').cut()
  // The laptop now knows that the message was delivered and has no reason to send it again. The
  // phone has to accept it although it was made with a key that the phone has replaced.
  await until(async () =>
    expect(await laptop.client.db.rawEvents.get(id)).toHaveProperty('syncedAt'),
  )
  reconnect()
  await both(async () =>
    expect(await phone.client.messages(chat)).toMatchObject([{ text: 'With the old key' }]),
  )
})

it.each(['phone', 'laptop'] as const)(
  'agrees on one hot key after both devices changed it while apart, the %s last',
  async (last) => {
    const { relay, phone, laptop, both, boris, chat } = await twoDevicesAndBoris()

    const reconnect = await disconnect(relay, 'phone', phone)
    // The device named last rotates last, and its key must win on both devices and in Boris's
    // chat. Testing both orders shows that the time decides, and not which device reconnects.
    const order = last === 'phone' ? [laptop, phone] : [phone, laptop]
    await rotateInTurn(order)
    const key = await keyOf(order[1]!)
    reconnect()
    const seats = boris.db.chatIntroductions.where({ avatarDid: phone.client.did })
    await both(async () => {
      expect(await seats.first()).toMatchObject({ hotPublicKey: key })
      expect([await keyOf(phone), await keyOf(laptop)]).toEqual([key, key])
    })
    // Each device sends one message after they have agreed. Boris has to get both, which he would
    // not if one device still used a key that he no longer accepts.
    for (const { client } of order) await client.say(chat, 'With one key')
    await both(async () => expect(await boris.messages(chat)).toHaveLength(2))
  },
)

it('agrees on one hot key although the laptop was restarted before the other one reached it', async () => {
  const { relay, phone, laptop, boris, chat } = await twoDevicesAndBoris({
    encryptionMode: 'basic',
    inviteMode: 'open',
  })
  const connectLaptop = await disconnect(relay, 'laptop', laptop)
  await rotateInTurn([phone, laptop])
  const key = await keyOf(laptop)
  const seat = () => boris.db.chatIntroductions.where({ avatarDid: phone.client.did }).first()
  // The phone's key, the earlier of the two, has to be with Boris before the phone goes offline,
  // as the laptop is to hear of it from him.
  await until(async () => expect(await seat()).toMatchObject({ hotPublicKey: await keyOf(phone) }))

  // Boris tells the laptop of the phone's key, but only the phone can hand that key over.
  const connectPhone = await disconnect(relay, 'phone', phone)
  connectLaptop()
  await until(async () => {
    // The two changes are the laptop's own and the one that Boris has passed on. Once both are
    // applied, the laptop knows of a key that it does not have.
    const changes = await laptop.client.db.eventsOfTypes(chat, ['K'])
    expect(changes.filter(({ materialized }) => materialized)).toHaveLength(2)
  })
  // The restart clears whatever the laptop kept only in memory. It still has to know that its own
  // key is the later one, and the phone has to adopt that key.
  const restarted = await laptop.restart()
  connectPhone()
  await settled([phone, restarted], async () => {
    expect(await seat()).toMatchObject({ hotPublicKey: key })
    expect(await keyOf(phone)).toBe(key)
  })
})

it('delivers at once what the laptop wrote with a hot key that it had made while apart', async () => {
  const { relay, phone, laptop, both, boris, chat } = await twoDevicesAndBoris()
  // Boris is away during both rotations, so he gets the changes only when each device is connected
  // along with him.
  const connectBoris = await disconnect(relay, 'boris', { client: boris })
  const connectLaptop = await disconnect(relay, 'laptop', laptop)
  expect(await phone.command('profile.key.rotate', {})).toMatchObject({ ok: true })
  // The phone leaves before the laptop connects. The laptop therefore makes its own key without
  // the phone being there to hand over the first one.
  const connectPhone = await disconnect(relay, 'phone', phone)
  connectLaptop()
  await until(() => expect(laptop.client.service.wsAdapter.isConnected()).toBe(true))
  expect(await laptop.command('profile.key.rotate', {})).toMatchObject({ ok: true })
  const id = await laptop.client.say(chat, 'With my own key')
  await until(async () =>
    expect(await laptop.client.db.messagesView.get(id)).toMatchObject({ status: 'sent' }),
  )

  const connectLaptopAgain = await disconnect(relay, 'laptop', laptop)
  connectPhone()
  connectBoris()
  // Boris has exactly one key change at this point, the phone's, since the laptop is offline
  // again. The message thus comes to him with a key that he has not heard of yet.
  await until(async () => expect(await boris.db.eventsOfTypes(chat, ['K'])).toHaveLength(1))
  connectLaptopAgain()
  await both(async () => {
    for (const client of [boris, phone.client])
      expect(await client.messages(chat)).toMatchObject([{ text: 'With my own key' }])
  })
})

it('shows the laptop what was encrypted for a hot key that it did not have yet', async () => {
  const { relay, phone, laptop, both } = await twoDevices()
  const chat = await phone.client.create({ encryptionMode: 'enhanced' })
  await both(async () => expect(await laptop.client.members(chat)).toHaveLength(1))
  const storage = await phone.storageChat()
  // Only the storage chat is blocked for the laptop. The message can reach it through its own
  // chat, but the hot key that opens it cannot.
  const release = relay.rule({ client: 'laptop', chat: storage, type: 'envelope' }, 'drop')
  expect(await phone.command('profile.key.rotate', {})).toMatchObject({ ok: true })
  const id = await phone.client.say(chat, 'For the new key')
  // The stored event shows that the message is on the laptop before the key is. The laptop has to
  // decrypt it later, without receiving it a second time.
  await until(async () => expect(await laptop.client.db.rawEvents.get(id)).toBeDefined())
  release()
  // Envelopes that the relay dropped are fetched only by a new sync, hence the reconnection.
  relay.client('laptop').cut()
  await both(async () =>
    expect(await laptop.client.messages(chat)).toMatchObject([{ text: 'For the new key' }]),
  )
})

it('shows the laptop what was encrypted for a hot key that it had not even heard of', async () => {
  const { relay, phone, laptop, both, boris, chat } = await twoDevicesAndBoris()
  const { db } = laptop.client
  const storage = await phone.storageChat()
  // There are two separate rules, so that the chat can be opened first. Its key change has been
  // dropped by then, and the laptop gets a message for a key that nothing has told it about.
  const [releaseChat, releaseStorage] = [chat, storage].map((each) =>
    relay.rule({ client: 'laptop', chat: each, type: 'envelope' }, 'drop'),
  )
  expect(await phone.command('profile.key.rotate', {})).toMatchObject({ ok: true })
  await until(async () => expect(await boris.db.eventsOfTypes(chat, ['K'])).toHaveLength(1))
  releaseChat!()
  const id = await boris.say(chat, 'For the new key')
  await boris.service.reactionService.addReaction(chat, id, '🍵')
  // Waits for both the message and the reaction, so that each of them is stored undecrypted before
  // the storage chat is opened.
  await until(async () => expect(await db.eventsOfTypes(chat, ['M', 'RC'])).toHaveLength(2))
  releaseStorage!()
  relay.client('laptop').cut()
  await both(async () => {
    expect(await laptop.client.messages(chat)).toMatchObject([{ text: 'For the new key' }])
    expect(await db.getReactionsForChat(chat)).toHaveLength(1)
  })
})

// With 11 minutes, the message is old enough to be shown as undecrypted while its key is absent.
// With 0 minutes it is held back. With the account file, the key is there from the start, so that
// state is not checked.
it.each([
  ['account file', 11],
  ['phone', 11],
  ['phone', 0],
] as const)(
  'shows a new device what was encrypted for an earlier hot key, which comes from the %s, after %i minutes',
  async (source, minutes) => {
    const { relay, phone, boris, chat } = await twoDevicesAndBoris()
    await boris.say(chat, 'For the earlier key')
    const fileId = await filesOf(boris).sendFile(chat, randomFile(100))
    await untilRow(phone.client, fileId)
    expect(await phone.command('profile.key.rotate', {})).toMatchObject({ ok: true })
    await sleep(minutes * 60_000)

    const file = await phone.exportFile()
    const storage = await phone.storageChat()
    // Keeps the phone from handing over the earlier key until the test allows it. In the account
    // file case, the rule stays for the whole test, so the key can only come from the file.
    const release = relay.rule({ client: 'tablet', chat: storage, type: 'envelope' }, 'drop')
    const tablet = await phone.device('tablet', relay, {
      async prepare({ db, avatar }) {
        // Deletes all hot keys but the current one before the tablet starts. The message and the
        // file, both encrypted for the earlier key, cannot be opened with what is left.
        const { currentHotKeyId } = (await db.avatars.get(avatar.id))!
        await db.hotKeys.where('id').notEqual(currentHotKeyId).delete()
      },
    })
    // Older files have no hot keys among their records.
    await tablet.importFile(source === 'phone' ? { ...file, records: [] } : file)
    const { db, service, avatar } = tablet.client
    await service.connectForSync(avatar.id)
    // Compares the chat's whole list of texts, so a call without arguments requires that nothing
    // is shown yet.
    const expectTexts = (...expected: object[]) =>
      settled([phone, tablet], async () => {
        const texts = db.messagesView.where('[chatId+type]').equals([chat, 'text'])
        expect(await texts.toArray()).toMatchObject(expected)
      })
    if (source === 'phone') {
      // Both the message and the announcement of the file have to be stored before the check
      // below, or an empty list would only mean that they had not come.
      await until(async () => expect(await db.eventsOfTypes(chat, ['M', 'FA'])).toHaveLength(2))
      // A recent message is not shown yet, because the key for it may be on its way.
      await expectTexts(...(minutes ? [{ undecrypted: true }] : []))
      release()
      relay.client('tablet').cut()
    }
    await expectTexts({ content: 'For the earlier key' })
    await untilRow(tablet.client, fileId)
    // Receiving an earlier key must not make it the current one: the tablet still has to use the
    // same key as the phone.
    expect(await keyOf(tablet)).toBe(await keyOf(phone))
  },
)

it('lets the laptop write with the hot key that the phone rotated to', async () => {
  // Unlike the tests above, both devices stay online here. The laptop writes only once it holds
  // the new key, in the chat and in the storage chat.
  const { phone, laptop, both, boris, chat } = await twoDevicesAndBoris()

  expect(await phone.command('profile.key.rotate', {})).toMatchObject({ ok: true })
  await both(async () => expect(await keyOf(laptop)).toBe(await keyOf(phone)))
  await laptop.client.say(chat, 'With the new key')
  await laptop.changeSettings({ language: 'ru' })
  await both(async () => {
    expect(JSON.stringify(await boris.messages(chat))).toContain('With the new key')
    expect(await phone.settings()).toMatchObject({ language: 'ru' })
  })
})

it.each(['phone', 'laptop'] as const)(
  'stays out of a chat that the phone left, although the laptop muted it before it knew, the %s being offline',
  async (offline) => {
    // The devices are kept together as an object, so that the one to cut off can be picked by the
    // test's parameter.
    const { relay, both, boris, chat, ...devices } = await twoDevicesAndBoris()
    const { phone, laptop } = devices
    const reconnect = await disconnect(relay, offline, devices[offline])
    expect(await phone.command('chat.leave', { chat })).toMatchObject({ ok: true })
    await sleep(1000)
    // Muting goes through the user's seat, and here it is later than the departure. To the others
    // it can look as if the user had come back, so a device has to leave once more.
    await laptop.client.service.muteViaSeat(chat, Date.now() + 3_600_000)
    reconnect()
    await both(async () => {
      // The phone's departure and the one that was repeated after the muting. The member lists
      // have to show Boris alone on all three clients.
      expect(await boris.db.eventsOfTypes(chat, ['L'])).toHaveLength(2)
      for (const client of [boris, phone.client, laptop.client])
        expect(await client.members(chat)).toMatchObject([{ did: boris.did }])
    })
  },
)

it('stays out of a chat that the phone blocked offline, although the laptop muted it before it knew', async () => {
  const { relay, both, boris, chat, phone, laptop } = await twoDevicesAndBoris()
  const reconnect = await disconnect(relay, 'phone', phone)
  expect(await phone.command('block.add', { chat })).toMatchObject({ ok: true })
  await sleep(1000)
  // The same conflict as with leaving, but a block also erases the chat. The laptop has to give up
  // its seat and lose the chat's row, although its last action in the chat was later than the
  // block.
  await laptop.client.service.muteViaSeat(chat, Date.now() + 3_600_000)
  reconnect()
  await both(async () => {
    expect(await laptop.client.db.chats.get(chat)).toBeUndefined()
    expect(await boris.members(chat)).toMatchObject([{ did: boris.did }])
  })
})

it('leaves a chat again on one device only, although two muted it before they knew that the phone left', async () => {
  const { relay, both, boris, chat, phone, laptop } = await twoDevicesAndBoris()
  const tablet = await phone.device('tablet', relay)
  await both(async () => expect(await tablet.client.members(chat)).toHaveLength(2))
  const reconnect = await disconnect(relay, 'phone', phone)
  expect(await phone.command('chat.leave', { chat })).toMatchObject({ ok: true })
  // Both devices act on the seat after the departure, so each of them has a reason to leave again
  // when it learns of that.
  for (const { client } of [laptop, tablet]) {
    await sleep(1000)
    await client.service.muteViaSeat(chat, Date.now() + 3_600_000)
  }
  reconnect()
  await settled([phone, laptop, tablet], async () => {
    for (const client of [boris, phone.client, laptop.client, tablet.client])
      expect(await client.members(chat)).toMatchObject([{ did: boris.did }])
  })
  // The members are already right by now. The wait gives the other device time to send a departure
  // of its own, which would be the third.
  await sleep(20_000)
  expect(await boris.db.eventsOfTypes(chat, ['L'])).toHaveLength(2)
})

it('leaves a chat again only once, although the laptop has two tabs', async () => {
  const { relay, boris, chat, phone, laptop } = await twoDevicesAndBoris()
  // The second tab is a client of its own for the relay, so each of the two has to be cut off and
  // reconnected by itself.
  const tabs = [laptop.client, await laptop.client.tab('tab', relay)]
  const reconnect = [
    await disconnect(relay, 'laptop', laptop),
    await disconnect(relay, 'tab', { client: tabs[1]! }),
  ]
  expect(await phone.command('chat.leave', { chat })).toMatchObject({ ok: true })
  await sleep(1000)
  await laptop.client.service.muteViaSeat(chat, Date.now() + 3_600_000)
  for (const connect of reconnect) connect()
  await until(async () => expect(await laptop.client.db.eventsOfTypes(chat, ['L'])).toHaveLength(1))
  // Calls both tabs at the same moment to force the race. Boris must still see just two
  // departures: the phone's and one repeated by the laptop.
  await Promise.all(tabs.map(({ service }) => leaveAgain(service, chat)))
  await sleep(20_000)
  expect(await boris.db.eventsOfTypes(chat, ['L'])).toHaveLength(2)
})

it('leaves a chat on both devices that the user was removed from', async () => {
  const { relay, phone, laptop, both } = await twoDevices()
  const boris = await ChatClient.named('boris', relay)
  const chat = await boris.create()
  await boris.admit(phone.client, chat)
  // Puts the chat on the account's list, so that the later departure has something to take off it
  // and the laptop can learn of it.
  await announceChatMembership(phone.client.service, chat)
  await both(async () => expect(await laptop.client.members(chat)).toHaveLength(2))
  await boris.service.removeParticipant(chat, phone.client.did)
  await both(async () => expect(await laptop.client.members(chat)).toHaveLength(1))
  const isLeftOnLaptop = async () => chatIsLeft(await laptop.client.db.chats.get(chat))
  // Being removed ends the membership but is not the same as leaving. The chat stays open on the
  // laptop until the user leaves it.
  expect(await isLeftOnLaptop()).toBe(false)
  expect(await phone.command('chat.leave', { chat })).toMatchObject({ ok: true })
  await both(async () => expect(await isLeftOnLaptop()).toBe(true))
  // The user had no seat any more when they left, so no departure may be sent to the chat. The
  // laptop learns of it from the account alone.
  expect(await boris.db.eventsOfTypes(chat, ['L'])).toEqual([])
})

it.each([
  'was removed',
  'was removed twice',
  'left on the phone',
  'blocked the chat',
  'was removed, then blocked the chat',
])(
  'is back on both devices after opening an invite on the laptop, which did not know yet that the user %s',
  async (how) => {
    const { relay, phone, laptop, both } = await twoDevices()
    const boris = await (await ChatClient.named('boris', relay)).openMailbox(relay)
    const chat = await boris.create({ encryptionMode: 'basic', inviteMode: 'open' })
    await boris.admit(phone.client, chat)
    await both(async () => expect(await laptop.client.members(chat)).toHaveLength(2))
    // From here on, the laptop misses everything that ends the membership. It opens the invite
    // while it still believes that the user is a member.
    const reconnect = await disconnect(relay, 'laptop', laptop)
    if (how === 'left on the phone') await phone.command('chat.leave', { chat })
    else if (how === 'blocked the chat') await phone.command('block.add', { chat })
    else await boris.service.removeParticipant(chat, phone.client.did)
    if (how === 'was removed, then blocked the chat') {
      // The phone has to see the removal before it blocks the chat, so that the two happen in the
      // order that the case names.
      await both(async () => expect(await phone.client.members(chat)).toHaveLength(1))
      await phone.command('block.add', { chat })
    }
    if (how === 'was removed twice') {
      // Gives the user a seat again without the phone taking part, so that there is something to
      // remove a second time.
      await boris.service.announceInvitee(chat, { inviteeDid: phone.client.did })
      // The laptop does not know this key, so it takes no chat key from the invite.
      await boris.rotateHotKey()
      await boris.service.removeParticipant(chat, phone.client.did)
    }
    await both(async () => expect(await boris.members(chat)).toHaveLength(1))
    // Puts a clear distance between the end of the membership and the new join, so that the join
    // counts as the later one.
    await sleep(5000)

    const { keys, inviteToken } = await invite(boris.service, boris.avatar, chat)
    const { metaKey, contentKey: chatKey } = keys!
    const link = { chatId: chat, chatName: 'Tea', createdBy: boris.did, createdAt: new Date() }
    const { service, avatar } = laptop.client
    // The laptop joins while offline. After reconnecting, it receives the older departure or block
    // as news and must not apply it over this join.
    await joinChatWithInvite(service, { ...link, metaKey, chatKey, inviteToken }, avatar)
    const changed: string[] = []
    // Records the names of the fields that change in the chat rows while the laptop catches up.
    // The final state alone would not reveal that the chat was closed and opened again in between.
    laptop.client.db.chats.hook('updating', (changes) => void changed.push(...Object.keys(changes)))
    reconnect()
    await both(async () => {
      for (const { db } of [phone.client, laptop.client])
        expect(chatIsLeft(await db.chats.get(chat))).toBe(false)
      for (const client of [boris, phone.client, laptop.client])
        expect(await client.members(chat)).toHaveLength(2)
    })
    // By then, the laptop would have left the chat again.
    await sleep(20_000)
    expect(await boris.members(chat)).toHaveLength(2)
    // Otherwise the screens would have closed the chat for a moment.
    expect(changed).not.toContain('participation')
  },
)

/** Boris's public channel, which the phone has joined and the laptop has got from the account. */
async function publicChannelOnBoth() {
  const { relay, phone, laptop, both } = await twoDevices()
  const boris = await ChatClient.named('boris', relay)
  const channel = await boris.create({ chatType: 'channel', encryptionMode: 'none' })
  // The phone joins without announcing a seat in the channel. The laptop then cannot see from the
  // channel that the user joined or left, and depends on the account's list.
  vi.spyOn(phone.client.service, 'ensureIntroduced').mockResolvedValue()
  await boris.admit(phone.client, channel)
  await announceChatMembership(phone.client.service, channel)
  const { db } = laptop.client
  await both(async () => expect(await db.chats.get(channel)).toMatchObject({ name: 'Tea' }))
  return { phone, laptop, both, boris, channel }
}

it.each(['open', 'locked'])(
  'leaves a public channel on both devices with %s keys, and comes back on both',
  async (keys) => {
    const { phone, laptop, both, boris, channel } = await publicChannelOnBoth()
    const { db } = laptop.client
    // With locked keys, the phone has nothing to sign the change of the account's list with. The
    // departure has to be kept and shared after the keys are unlocked a second later.
    const unlock = keys === 'locked' ? await phone.client.lockKeys() : undefined
    await phone.command('chat.leave', { chat: channel })
    await sleep(1000)
    await unlock?.()
    await both(async () => expect(chatIsLeft(await db.chats.get(channel))).toBe(true))

    const invite = { chatId: channel, chatName: 'Tea', createdBy: boris.did, createdAt: new Date() }
    // The link contains no keys and no token, as the channel is not encrypted. Coming back must
    // also undo the departure that the laptop has applied.
    await joinChatWithInvite(phone.client.service, invite, phone.client.avatar)
    await both(async () => expect(chatIsLeft(await db.chats.get(channel))).toBe(false))
  },
)

it('leaves a public channel also on a device that is restarted as soon as it has learned of that', async () => {
  const { phone, laptop, both, boris, channel } = await publicChannelOnBoth()
  await phone.command('chat.leave', { chat: channel })
  // The record is gone from the laptop's list, but the channel itself is not left yet. Restarting
  // in this gap loses any timer that was running.
  await both(async () => expect(await laptop.values('chats')).toHaveLength(0))
  const restarted = await laptop.restart()
  const isLeftOn = async ({ client }: AccountDevice) =>
    chatIsLeft(await client.db.chats.get(channel))
  // Confirms that the restart did come before the departure was applied. Otherwise the next line
  // would not test that the laptop makes up for it.
  expect(await isLeftOn(restarted)).toBe(false)
  await settled([phone, restarted], async () => expect(await isLeftOn(restarted)).toBe(true))

  // Joined again with locked keys, the channel gets onto the account's list once they are unlocked.
  const { client } = restarted
  await client.lockKeys()
  const link = { chatId: channel, chatName: 'Tea', createdBy: boris.did, createdAt: new Date() }
  await joinChatWithInvite(client.service, link, client.avatar)
  const again = await restarted.restart()
  // Unlocking after another restart shows that the pending join is stored and not just remembered.
  // It has to bring the channel back on the phone too.
  await again.client.service.keys.coldKeys.unlock!(client.avatar.id, 'tulip')
  await settled([phone, again], async () => expect(await isLeftOn(phone)).toBe(false))
  // The earlier absence from the list must not make the device leave again once it has rejoined.
  await sleep(20_000)
  expect(await isLeftOn(again)).toBe(false)
})

it('uninstalls a sticker pack on both devices, unless the user soon installs it again', async () => {
  const { relay, phone, laptop, both } = await twoDevices()
  const { service, avatar } = await ChatClient.named('boris', relay)
  const { packChatId: pack } = await service.stickers!.createPack({
    name: 'Cats',
    stickers: [{ webpBlob: new Blob(['cat']), thumbBase64: '', width: 1, height: 1 }],
    poolSlug: 'dev',
    creatorAvatarId: avatar.id,
  })
  const invite = await service.stickers!.buildPackInvite(pack)
  const install = () => phone.client.service.stickers!.installPackFromInvite(invite!)
  const hasPack = ({ client }: AccountDevice) => client.service.stickers!.hasPack(pack)
  // Ends when the pack is off the laptop's list of chats. The laptop may still have the pack
  // itself at that point, which both halves of the test rely on.
  const uninstall = async () => {
    await both(async () => expect(await hasPack(laptop)).toBe(true))
    await phone.command('chat.leave', { chat: pack })
    await both(async () => expect(await laptop.values('chats')).toHaveLength(0))
  }
  await install()
  await uninstall()
  // Seven seconds after the uninstallation, the pack comes back. The laptop must then drop its
  // plan to delete it, and 20 more seconds show that it does.
  await sleep(7000)
  await install()
  await sleep(20_000)
  expect([await hasPack(phone), await hasPack(laptop)]).toEqual([true, true])

  await uninstall()
  const restarted = await laptop.restart()
  // The pack is still there right after the restart, so it is the restarted device that has to
  // finish the uninstallation.
  expect(await hasPack(restarted)).toBe(true)
  await settled([phone, restarted], async () => expect(await hasPack(restarted)).toBe(false))
  expect(await hasPack(phone)).toBe(false)
})

it.each(['this', 'an older'])(
  'comes back on both devices to a chat that was left over a week ago with %s version',
  async (version) => {
    const { relay, phone, laptop, both } = await twoDevices()
    const boris = await ChatClient.named('boris', relay)
    const chat = await boris.create()
    await boris.admit(phone.client, chat)
    await untilJoined(chat, [boris, phone.client])
    await boris.say(chat, 'Before')
    await both(async () => expect(await laptop.client.messages(chat)).toHaveLength(1))
    await phone.command('chat.leave', { chat })
    const { db } = laptop.client
    await both(async () => expect(chatIsLeft(await db.chats.get(chat))).toBe(true))
    // Moves the date past the period in which a departure still counts as recent. Both devices
    // then regard the chat as departed, which is more final than having just left.
    moveDate(LEAVING_GRACE_MS)
    for (const { client } of [phone, laptop])
      expect(await client.service.evaluateParticipation(chat)).toBe('departed')
    // Reduces the stored state to the two fields that an older version wrote. The laptop has to
    // come back to the chat without whatever else is stored there now.
    if (version === 'an older') {
      const { participation } = (await db.chats.get(chat))!
      await db.chats.update(chat, {
        participation: { state: 'departed', since: participation!.since! },
      })
    }

    const { service, avatar, did } = phone.client
    await rejoin(service, avatar, await invite(boris.service, boris.avatar, chat, did))
    await boris.say(chat, 'Back')
    await both(async () => {
      const texts = (await laptop.client.messages(chat)).map(({ text }) => text)
      // The old message must have survived the departure, and the new one must be readable. The
      // second needs the chat's key from after the return.
      expect(texts).toEqual(['Before', 'Back'])
      expect(await laptop.client.members(chat)).toHaveLength(2)
      expect(chatIsLeft(await db.chats.get(chat))).toBe(false)
    })
  },
)

it('stays out of a chat that was left over a week ago, although the laptop changed its key before it knew', async () => {
  const { relay, phone, laptop, chat } = await twoDevicesAndBoris()
  const connectLaptop = await disconnect(relay, 'laptop', laptop)
  await phone.command('chat.leave', { chat })
  await sleep(1000)
  // The phone's departure becomes final while the laptop is still offline and believes that the
  // user is a member.
  moveDate(LEAVING_GRACE_MS)
  expect(await phone.client.service.evaluateParticipation(chat)).toBe('departed')
  // The key change is later than the departure and comes from the user's own identity. It must not
  // be taken for a sign that the user is back.
  await laptop.client.service.rotateChatKey(chat, 'test')
  await sleep(1000)
  connectLaptop()
  await sleep(60_000)
  for (const { client } of [phone, laptop])
    expect(chatIsLeft(await client.db.chats.get(chat))).toBe(true)
})

it('stays in a chat that the phone left and came back to, although the laptop muted it before it knew', async () => {
  const { relay, phone, laptop, both, boris, chat } = await twoDevicesAndBoris()
  // The laptop learns from the account's list that the phone has left, but not from the chat.
  const release = relay.rule({ client: 'laptop', chat, type: 'envelope' }, 'drop')
  expect(await phone.command('chat.leave', { chat })).toMatchObject({ ok: true })
  await both(async () => expect(await laptop.values('chats')).toEqual([]))
  expect(await phone.command('chat.return', { chat })).toMatchObject({ ok: true })
  await sleep(1000)
  // The laptop has seen the departure but not the return, so the muting looks to it like an action
  // after leaving. It must not leave again on that ground.
  await laptop.client.service.muteViaSeat(chat, Date.now() + 3_600_000)
  release()
  relay.client('laptop').cut()
  await sleep(60_000)
  // The one departure is the phone's own. A second one would mean that the laptop had thrown the
  // user out of the chat that they had returned to.
  expect(await laptop.client.db.eventsOfTypes(chat, ['L'])).toHaveLength(1)
  for (const client of [boris, phone.client, laptop.client])
    expect(await client.members(chat)).toHaveLength(2)
})

it.each(['at once', 'after a reload'])(
  'tells the laptop of a chat that was joined while the keys were locked, which are unlocked %s',
  async (when) => {
    const { relay, laptop, both, ...devices } = await twoDevices()
    // Declared with `let`, because a restart returns a new device object and the old one must not
    // be used after it.
    let { phone } = devices
    const boris = await ChatClient.named('boris', relay)
    const chat = await boris.create({ encryptionMode: 'basic', inviteMode: 'open' })
    const { keys, inviteToken } = await invite(boris.service, boris.avatar, chat)
    const { avatar, service } = phone.client
    await phone.client.lockKeys()

    const { metaKey, contentKey: chatKey } = keys!
    const link = { chatId: chat, chatName: 'Tea', createdBy: boris.did, createdAt: new Date() }
    await joinChatWithInvite(service, { ...link, metaKey, chatKey, inviteToken }, avatar)
    await sleep(1000)
    if (when === 'after a reload') phone = await phone.restart()
    await sleep(5000)
    // While the keys are locked, the phone cannot publish the chat, so the laptop must not know it
    // yet. This shows that it is the unlocking that brings it.
    expect(await laptop.client.db.chats.get(chat)).toBeUndefined()
    // The service is taken from `phone` again and not from the variable above, which would still
    // belong to the page before the reload.
    await phone.client.service.keys.coldKeys.unlock!(avatar.id, 'tulip')
    await both(async () => expect(await laptop.client.db.chats.get(chat)).toBeDefined())
  },
)

// The late message arrives before the other device's read mark is shared, or after.
it.each([1000, 8000])(
  'keeps a message unread on all devices that came late, %i ms after a newer one was read',
  async (outMs) => {
    const { relay, phone, laptop, both, boris, chat } = await twoDevicesAndBoris()
    const dora = await ChatClient.named('dora', relay)
    await phone.client.admit(dora, chat)
    const dbs = [phone, laptop].map(({ client }) => client.db)
    const arrived = async (id: string) => {
      for (const db of dbs) expect(await db.messagesView.get(id)).toBeDefined()
    }
    const unread = () => Promise.all(dbs.map(async (db) => (await db.chats.get(chat))?.unreadCount))
    const { readCursors } = phone.client.service.state
    const first = await boris.say(chat, 'Tea?')
    await both(() => arrived(first))
    await readCursors.markChatFullyRead(chat)
    await both(async () => expect(await unread()).toEqual([0, 0]))

    // Boris is out for `outMs`, so his next message is written before Dora's but arrives after it
    // has been read.
    relay.client('boris').cut({ outMs })
    await sleep(100)
    const late = await boris.say(chat, 'At five')
    await sleep(100)
    const seen = await dora.say(chat, 'See you')
    await until(() => arrived(seen))
    const { pos = 0 } = (await phone.client.db.messagesView.get(seen))!
    // The mark goes to the position of Dora's message. Boris's late one lies below it, and a count
    // that only looks above the mark would miss it.
    await readCursors.advanceCursor(chat, pos, READ_ON_SCREEN + pos)
    await until(() => arrived(late))
    await sleep(20_000)
    expect(await unread()).toEqual([1, 1])

    // The user reads on without seeing it on the phone, and then reads it on the laptop.
    const next = await dora.say(chat, 'Or at six')
    await until(() => arrived(next))
    const { pos: to = 0 } = (await phone.client.db.messagesView.get(next))!
    // The empty list says that the user saw none of the late messages while reading on. Boris's
    // message therefore stays unread although the mark moves up once more.
    await readCursors.advanceCursor(chat, to, READ_ON_SCREEN + to, 'local', [])
    const marks = laptop.client.service.state.readCursors
    // The late message has to be kept beside the mark, and the laptop must get both from the
    // phone.
    const kept = { lastReadTs: to, late: [{ id: late }] }
    await both(async () => expect(marks.getCursor(chat)).toMatchObject(kept))
    await both(async () => expect(await unread()).toEqual([1, 1]))
    // Marks the late message as read by moving the mark to the time that `lateMessages` gives.
    // Doing this on the laptop has to clear the count on the phone as well.
    const { readAt } = marks.lateMessages(chat)!
    await marks.advanceCursor(chat, readAt, READ_ON_SCREEN + readAt)
    await both(async () => expect(await unread()).toEqual([0, 0]))
  },
)

it('counts the same on both devices if the user and others wrote on them at once while offline', async () => {
  const { relay, phone, laptop, both, boris, chat } = await twoDevicesAndBoris()
  const clients = [boris, laptop.client, phone.client]
  const names = ['boris', 'laptop', 'phone']
  // All three are cut off at once, so that each writes without seeing the others and the messages
  // interleave only when they meet.
  for (const name of names) relay.client(name).cut({ outMs: Infinity })
  await sleep(1000)
  for (const text of ['Tea?', 'At five']) {
    await boris.say(chat, text)
    for (const { client } of [laptop, phone]) {
      await sleep(10)
      const { pos = 0 } = (await client.db.messagesView.get(await client.say(chat, text)))!
      const { readCursors } = client.service.state
      // Each device marks its own message as read, with no late ones seen. The marks thus lie
      // above messages from Boris that neither device has received yet.
      await readCursors.advanceCursor(chat, pos, READ_ON_SCREEN + pos, 'local', [])
    }
  }
  await boris.say(chat, 'Or at six')
  for (const name of names) relay.client(name).cut()
  await both(async () => {
    // Two from each of the three clients, and one more from Boris, make seven. The user's own four
    // do not count as unread, which leaves Boris's three, although the marks are above two of
    // them.
    for (const client of clients) expect(await client.messages(chat)).toHaveLength(7)
  })
  await sleep(20_000)
  await both(async () => {
    for (const { client } of [phone, laptop])
      expect(await client.db.chats.get(chat)).toMatchObject({ unreadCount: 3 })
  })
})

it('counts what came late here as read once the receipts come that the user has sent elsewhere', async () => {
  const { relay, phone, laptop, both, boris, chat } = await twoDevicesAndBoris()
  const { db, service } = phone.client
  relay.client('phone').cut({ outMs: 10_000 })
  await sleep(100)
  const texts = [await boris.say(chat, 'Tea?'), await boris.say(chat, 'At five')]
  await until(async () =>
    expect(await laptop.client.db.messagesView.bulkGet(texts)).not.toContain(undefined),
  )
  // The laptop is cut off just before it sends the receipts, so they reach the phone only after a
  // minute, long after the messages.
  relay.client('laptop').cut({ outMs: 60_000 })
  await laptop.client.service.readReceiptService.sendSeen(texts, chat)
  // The phone's own message is written after Boris's two, which it has not received. Moving the
  // mark there puts both below it, and they count as late when they come.
  const { pos = 0 } = (await db.messagesView.get(await phone.client.say(chat, 'Hello?')))!
  await service.state.readCursors.advanceCursor(chat, pos, READ_ON_SCREEN + pos)

  const unread = async () => (await db.chats.get(chat))?.unreadCount
  // The count has to reach 2 first, which shows that the messages came without the receipts. The
  // receipts alone then bring it to 0.
  await until(async () => expect(await unread()).toBe(2))
  await both(async () => expect(await unread()).toBe(0))
})

it('counts as read what came late and was read on the phone, although only the first of it was in view', async () => {
  const { relay, phone, laptop, both, boris, chat } = await twoDevicesAndBoris()
  const dbs = [phone, laptop].map(({ client }) => client.db)
  const unread = () => Promise.all(dbs.map(async (db) => (await db.chats.get(chat))?.unreadCount))
  relay.client('boris').cut({ outMs: 5000 })
  await sleep(100)
  const late = [await boris.say(chat, 'Tea?'), await boris.say(chat, 'At five')]
  await sleep(100)
  const seen = await laptop.client.say(chat, 'Hello?')
  const { pos = 0 } = (await laptop.client.db.messagesView.get(seen))!
  const marks = laptop.client.service.state.readCursors
  await marks.advanceCursor(chat, pos, READ_ON_SCREEN + pos)
  // Boris's messages are older than the laptop's own, but come after that was marked as read. Both
  // devices have to agree that two are unread.
  await both(async () => expect(await unread()).toEqual([2, 2]))

  const { readCursors } = phone.client.service.state
  const { readAt } = readCursors.lateMessages(chat)!
  await readCursors.advanceCursor(chat, readAt, READ_ON_SCREEN + readAt)
  // Only the first message gets a receipt, as only that one was in view. The mark has already
  // moved past both, so the single receipt must not leave the second one unread.
  await phone.client.service.readReceiptService.sendSeen(late.slice(0, 1), chat)
  await both(async () => expect(await unread()).toEqual([0, 0]))
})

it('agrees on what is unread after a short look at a chat, which has sent receipts', async () => {
  const { phone, laptop, both, boris, chat } = await twoDevicesAndBoris()
  const texts = [await boris.say(chat, 'Tea?'), await boris.say(chat, 'At five')]
  const unread = () =>
    Promise.all(
      [phone, laptop].map(async ({ client }) => (await client.db.chats.get(chat))?.unreadCount),
    )
  await both(async () => expect(await unread()).toEqual([2, 2]))
  // No read mark is moved here, only a receipt is sent. The count falls from 2 to 1 on both
  // devices, so the receipt for the oldest unread message has to act as a mark.
  await phone.client.service.readReceiptService.sendSeen(texts.slice(0, 1), chat)
  await both(async () => expect(await unread()).toEqual([1, 1]))
})

it('leaves messages unread on all devices above one that was seen on its own', async () => {
  const { phone, laptop, both, boris, chat } = await twoDevicesAndBoris()
  const texts = [await boris.say(chat, 'Tea?'), await boris.say(chat, 'At five')]
  const photo = await boris.say(chat, 'The teapot')
  const dbs = [phone, laptop].map(({ client }) => client.db)
  const unread = () => Promise.all(dbs.map(async (db) => (await db.chats.get(chat))?.unreadCount))
  await both(async () => expect(await unread()).toEqual([3, 3]))
  const { readReceiptService } = phone.client.service
  // The photo is the newest of three and the two below it are unread. If its receipt moved the
  // mark, those two would wrongly count as read.
  await readReceiptService.sendSeen([photo], chat)
  await both(async () => {
    for (const db of dbs) expect(await db.getReceiptsForChat(chat)).toHaveLength(1)
  })
  // Both devices have the receipt by now. The count must stay at 3 even after some time in which a
  // mark could have been shared.
  await sleep(5000)
  expect(await unread()).toEqual([3, 3])
  // With the two older messages seen as well, no gap is left below the photo, and the count drops
  // to 0 without another receipt for it.
  await readReceiptService.sendSeen(texts, chat)
  await both(async () => expect(await unread()).toEqual([0, 0]))
})

it('counts the same on all devices once the user is back in a chat that the laptop had left', async () => {
  const { phone, laptop, both, boris, chat } = await twoDevicesAndBoris()
  const unread = () =>
    Promise.all(
      [phone, laptop].map(async ({ client }) => (await client.db.chats.get(chat))?.unreadCount),
    )
  expect(await laptop.command('chat.leave', { chat })).toMatchObject({ ok: true })
  // Boris has to know of the departure before he writes, so that both messages fall into the time
  // in which the user was away.
  await both(async () => expect(await boris.members(chat)).toHaveLength(1))
  for (const text of ['Tea?', 'At five']) await boris.say(chat, text)
  await sleep(3000)
  // Nothing is counted while the chat is left. After the return, both messages count on the phone
  // too, although it was the laptop that left and came back.
  expect(await unread()).toEqual([0, 0])
  expect(await laptop.command('chat.return', { chat })).toMatchObject({ ok: true })
  await both(async () => expect(await unread()).toEqual([2, 2]))
})

it('counts as read what another device has read just before it was closed', async () => {
  const { phone, laptop, both, boris, chat } = await twoDevicesAndBoris()
  const texts = [await boris.say(chat, 'Tea?'), await boris.say(chat, 'At five')]
  const unread = async () => (await laptop.client.db.chats.get(chat))?.unreadCount
  await both(async () => {
    expect(await phone.client.messages(chat)).toHaveLength(2)
    expect(await unread()).toBe(2)
  })
  const { readReceiptService } = phone.client.service
  await readReceiptService.sendSeen(texts, chat)
  // Boris's copy proves that the receipts have left the phone before it is shut down. Without this
  // wait, they could be lost with it.
  await until(async () => expect(await boris.db.getReceiptsForChat(chat)).toHaveLength(2))
  // Stops the phone before it is made to share its read mark, so the laptop has to work out from
  // the receipts that both messages were read.
  phone.client.fuse.blow()
  await until(async () => expect(await unread()).toBe(0))
})
