/*
 * Lets several devices of one user exchange chat and block lists through an account held in
 * memory. A test usually stores rows on one device, publishes them by following the account or by
 * an explicit announcement, and then looks at what another device has adopted. Values that are
 * already listed are handled before `follow` resolves, so they can be checked at once, while those
 * that arrive later are awaited with `until`.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { PersonalRecordStore } from '@/collections/personal/record-store'
import { newChatRow } from '@/storage/new-chat-row'
import { SharedAccount } from '@test/support/fakes/account'
import { testPorts } from '@test/support/fakes/chat-ports'
import { ChatDevice } from '@test/support/chat/chat'
import { testContext } from '@test/support/chat/test-context'
import type { ChatContext } from '../chat-context'
import { type AccountPort, chatPorts } from '../ports'
import { followChatMembershipPull } from './account-watch'
import { blockedByChat, isPersonBlockedIn, setBlocked, setPersonBlocked } from './blocks'
import { parseChatMembershipRecord } from './chat-record'
import { announceChatMembership, dropChatMembership, unblockJoinedChat } from './chat-list-sync'
import { until } from '@test/support/until'

// Assembly is replaced by a function that does nothing, and the rest of the module stays real. An
// adopted chat therefore keeps `assemblyMissing: 'genesis'`, which tests below rely on.
vi.mock('../membership/assembly', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  ensureChatAssembled: vi.fn(async () => {}),
}))

/**
 * Two identities of the same user. Each has its own storage chat and its own lists, so a record of
 * one must not affect the other.
 */
const ANNA = { id: 'anna', did: 'did:kiv:anna', name: 'Anna' }
const WORK = { id: 'work', did: 'did:kiv:work', name: 'Anna at work' }
const BORIS = 'did:kiv:boris'
const TEA = 'dev:tea:1'

let account: SharedAccount

// Mocks are restored first, or the restoring would also undo the console spies set right after.
// The new account keeps the records of one test out of the next.
beforeEach(() => {
  vi.restoreAllMocks()
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  account = new SharedAccount()
})

interface TestDevice {
  context: ChatContext
  port: ReturnType<SharedAccount['device']>
  subscribe: ReturnType<typeof vi.fn>
}

/** Creates a device for a user who has two identities. */
async function newDevice(): Promise<TestDevice> {
  // Database, state and keys belong to this device alone. Devices made in the same test share just
  // `account`, so whatever passes between them has to go through its records.
  const { db, state, chatKeys } = new ChatDevice()
  // A watch looks up its identity by DID in this table and ends if there is none, so both have to
  // be stored before anything is followed.
  await db.avatars.bulkPut([ANNA, WORK] as never[])
  const port = account.device()
  const subscribe = vi.fn()
  const context = testContext(
    {
      db,
      state,
      ports: chatPorts.create(testPorts(ANNA, { account: port })),
    },
    { chatKeys },
  )
  vi.spyOn(context.wsAdapter, 'subscribe').mockImplementation(subscribe)
  return { context, port, subscribe }
}

/**
 * Writes the row straight to the database, without joining or announcing. The account learns of
 * the chat when the device follows its list or announces the chat explicitly.
 */
const enter = ({ context }: TestDevice, id: string, rest: object = {}) =>
  context.db.chats.put(
    newChatRow(id, {
      name: 'Tea',
      createdAt: new Date(5000),
      lastActivity: new Date(),
      participantAvatarId: ANNA.id,
      ...rest,
    }),
  )

/**
 * Resolves after the values already listed have been read and the unlisted chats announced. If a
 * watch for this DID is already running on the context, the call starts nothing new.
 */
const follow = ({ context }: TestDevice, { did } = ANNA) => followChatMembershipPull(context, did)
const chatsOf = ({ context }: TestDevice) => context.db.chats.toArray()
/**
 * Looks through the whole shared account, whichever identity owns the records.
 */
const listed = (name = 'chats') =>
  [...account.values.values()].filter(({ place }) => place.name === name).map(({ key }) => key)

/**
 * Adapts a device's port to the store that the block functions expect. The clock is fixed, so each
 * block made through it is dated 7.
 */
const accessBy = (port: AccountPort, { did } = ANNA): PersonalRecordStore => ({
  where: async () => ({ chat: SharedAccount.storageOf({ did }), owner: did }),
  value: (chat, owner, key) => port.value({ chat, owner, name: 'blocked' }, key),
  write: (chat, { owner, name, key, body }) => port.write({ chat, owner, name }, key, body),
  nowMicros: () => 7,
})

it('lists a chat that came with an account file, which has no date of its own', async () => {
  const [phone, laptop] = [await newDevice(), await newDevice()]
  // A record whose time is 0 is rejected by the parser, as the last test shows, so this creation
  // date cannot be passed on as it is.
  await enter(phone, TEA, { createdAt: new Date(0) })
  await announceChatMembership(phone.context, TEA)
  await follow(laptop)
  expect(await chatsOf(laptop)).toMatchObject([{ id: TEA }])
})

it('names a chat on the other devices while its genesis is missing, but not a direct one after the user', async () => {
  const [phone, laptop] = [await newDevice(), await newDevice()]
  const classHint = { form: 'direct', encryption: 'basic', invite: 'closed' }
  await enter(phone, TEA, { assemblyMissing: 'genesis' })
  // A direct chat can be recognised by its type or, as in the next row, by its class hint. Here
  // its name is the user's own, which would be misleading on another device, so an empty one is
  // expected there.
  await enter(phone, 'dev:direct:1', { name: ANNA.name, type: 'direct' })
  await enter(phone, 'dev:direct:2', { name: ANNA.name, classHint })
  await follow(phone)
  await follow(laptop)
  expect((await chatsOf(laptop)).map(({ id, name }) => [id, name])).toEqual([
    ['dev:direct:1', ''],
    ['dev:direct:2', ''],
    [TEA, 'Tea'],
  ])
})

it('tells the other devices the class by which a chat without its genesis lets the user write', async () => {
  const [phone, laptop] = [await newDevice(), await newDevice()]
  const classHint = { form: 'group', encryption: 'basic', invite: 'open' }
  // The laptop already has one of the chats from a snapshot.
  await enter(laptop, 'dev:tea:2', { assemblyMissing: 'genesis' })
  // The laptop follows before the phone announces, so the records reach its listener one by one.
  // One of them creates a row, and the other has to add the hint to a row that exists.
  await follow(laptop)
  for (const id of [TEA, 'dev:tea:2']) {
    await enter(phone, id, { assemblyMissing: 'genesis', classHint })
    await announceChatMembership(phone.context, id)
  }
  await until(async () =>
    expect(await chatsOf(laptop)).toMatchObject([{ classHint }, { classHint }]),
  )
})

it('copies a chat and all its keys from one device to another', async () => {
  const [phone, laptop] = [await newDevice(), await newDevice()]
  const chatClass = { type: 'group', encryptionMode: 'basic', inviteMode: 'open' }
  await enter(phone, TEA, chatClass)
  const keys = phone.context.keys.chatKeys
  await keys.generateDualKeys(TEA)
  await keys.commitEpoch(TEA, await keys.prepareEpoch(TEA))
  await follow(phone)
  await follow(laptop)
  // The creation date survives the copy, and the phone's type and modes arrive as a class hint,
  // since the genesis itself is not part of what was copied.
  expect(await chatsOf(laptop)).toMatchObject([
    {
      id: TEA,
      createdAt: new Date(5000),
      participantAvatarId: ANNA.id,
      assemblyMissing: 'genesis',
      classHint: { form: 'group', encryption: 'basic', invite: 'open' },
    },
  ])
  expect(laptop.subscribe).toHaveBeenCalledExactlyOnceWith(TEA)
  const held = async ({ context }: TestDevice) => {
    const chain = await context.keys.chatKeys.getChatKeyChain(TEA)
    return chain.map(({ id }) => id).sort()
  }
  expect(await held(laptop)).toEqual(await held(phone))
  // The first generation gives two keys and the committed epoch two more, hence 4. The rotation
  // below adds another two, hence 6.
  expect(await held(laptop)).toHaveLength(4)

  // A key rotation in a chat that both devices already have is synced too.
  const wake = vi.spyOn(laptop.context.seatWaits, 'wake')
  await keys.commitEpoch(TEA, await keys.prepareEpoch(TEA))
  await announceChatMembership(phone.context, TEA)
  await until(async () => expect(await held(laptop)).toHaveLength(6))
  // Whatever could not be decrypted without the key is retried.
  await until(() => expect(wake).toHaveBeenCalledWith(TEA))
  // The second record for the same chat brought keys to the existing row and did not create
  // another one.
  expect(await chatsOf(laptop)).toHaveLength(1)
})

it('says which chats carry a sticker pack, so that no list shows them before their genesis arrives', async () => {
  const [phone, laptop] = [await newDevice(), await newDevice()]
  // A pack is recognised by its metadata or by the prefix of its name. The direct chat below has
  // the same prefix but must not be hidden, since there the name is that of a person.
  const packs = {
    'dev:installed:1': { metadata: { isStickerPack: true } },
    'dev:made:1': { name: 'SP: Cats' },
  }
  const chats = { ...packs, 'dev:peer:1': { name: 'SP: Mallory', type: 'direct' } }
  for (const [id, row] of Object.entries(chats)) await enter(phone, id, row)
  await follow(phone)
  await follow(laptop)
  const hidden = (await chatsOf(laptop)).filter(({ metadata }) => metadata)
  // Matching arrays also compares their lengths, so the direct chat would fail the test if it had
  // received metadata.
  expect(hidden).toMatchObject(
    Object.keys(packs).map((id) => ({ id, metadata: { isStickerPack: true } })),
  )
})

it('announces only the chats that the identity is a member of, each once', async () => {
  const phone = await newDevice()
  await enter(phone, TEA)
  // This chat belongs to the other identity, the next one is being left, and the last is the
  // storage chat that holds the list itself. Each is skipped for its own reason, which leaves one
  // chat to announce.
  await enter(phone, 'dev:office:1', { participantAvatarId: WORK.id })
  await enter(phone, 'dev:left:1', { participation: { state: 'leaving' } })
  await enter(phone, SharedAccount.storageOf(ANNA))
  const write = vi.spyOn(phone.port, 'write')
  await follow(phone)
  expect(listed()).toEqual([`chat:${TEA}`])

  // Watches are kept by context object, so a copy gets a new watch, as after a restart, over the
  // same database and account. The chat is already listed by then, and the number of writes stays
  // at 1.
  const restarted = { ...phone, context: { ...phone.context } }
  await follow(restarted)
  expect(write).toHaveBeenCalledTimes(1)
  await dropChatMembership(phone.context, TEA)
  expect(listed()).toEqual([])
})

it('takes a chat off the list that the user leaves while it is being announced', async () => {
  const phone = await newDevice()
  await enter(phone, TEA)
  await phone.context.keys.chatKeys.generateDualKeys(TEA)
  // Not awaited here, so that the chat is dropped while the announcement is under way. Awaiting it
  // afterwards gives a late write the chance to show up in the list.
  const announced = announceChatMembership(phone.context, TEA)
  await dropChatMembership(phone.context, TEA)
  await announced
  expect(listed()).toEqual([])
})

it('does not create a chat from a record whose keys belong to another chat', async () => {
  const [phone, laptop] = [await newDevice(), await newDevice()]
  const { chatKeys } = phone.context.keys
  const { metaKey } = await chatKeys.generateDualKeys('dev:other:1')
  // A real, readable key, but one made for `dev:other:1`. It is put into the record of another
  // chat directly, since announcing would export that chat's own keys.
  const m = await chatKeys.exportChatKey(metaKey, { purpose: 'participation' })
  const place = { chat: SharedAccount.storageOf(ANNA), owner: ANNA.did, name: 'chats' }
  account.put(place, `chat:${TEA}`, { p: 'dev', jt: 5, ks: [{ v: 1, m }] })
  await follow(laptop)
  // `follow` waits for the adoption of the listed values, so the empty table is the outcome and
  // not a look taken too early.
  expect(await chatsOf(laptop)).toEqual([])
})

it('erases a chat that another device blocked, and adopts it again only once it is joined', async () => {
  const [phone, laptop] = [await newDevice(), await newDevice()]
  await enter(phone, TEA)
  await follow(phone)
  await follow(laptop)
  const access = accessBy(phone.port)
  // The entry reaches the laptop through its listener, which erases the chat in the background.
  // That is why the next line has to wait.
  await setBlocked(access, TEA, true)
  await until(async () => expect(await chatsOf(laptop)).toEqual([]))
  const place = { chat: SharedAccount.storageOf(ANNA), owner: ANNA.did, name: 'blocked' }
  expect(blockedByChat(await phone.port.values(place))).toEqual(new Map([[TEA, 7]]))

  const tablet = await newDevice()
  // This device starts after the block and never had the chat, so here the block must prevent the
  // adoption instead of erasing a row.
  await follow(tablet)
  expect(await chatsOf(tablet)).toEqual([])
  await unblockJoinedChat(tablet.context, TEA)
  expect(listed('blocked')).toEqual([])
})

it('tracks the users blocked by the current identity only', async () => {
  const laptop = await newDevice()
  // The set is taken once and read throughout the test. This works because a watch clears and
  // refills the same set and does not replace it.
  const { blockedPeople } = laptop.context.db
  const access = accessBy(laptop.port)
  await setPersonBlocked(access, BORIS, true)
  await follow(laptop)
  expect([...blockedPeople]).toEqual([BORIS])
  // The listener updates the set before it does anything asynchronous, so the test reads it right
  // after the write, without `until`.
  await setPersonBlocked(access, BORIS, false)
  expect([...blockedPeople]).toEqual([])
  await setPersonBlocked(access, BORIS, true)
  expect(await isPersonBlockedIn(access, BORIS)).toBe(true)

  // Changing the identity stops Anna's watch, which clears the set, and then reads the list of the
  // other identity, which is empty.
  await follow(laptop, WORK)
  expect([...blockedPeople]).toEqual([])
  // `access` still writes to Anna's list. Her listener is gone, and the new one ignores values
  // whose owner or chat differs from its own.
  await setPersonBlocked(access, 'did:kiv:vera', true)
  expect([...blockedPeople]).toEqual([])

  const place = { chat: SharedAccount.storageOf(WORK), owner: WORK.did, name: 'chats' }
  // A record for the current identity is adopted, which shows that the new watch is running and
  // that the set was not empty for lack of one.
  account.put(place, `chat:${TEA}`, { p: 'dev', jt: 5 })
  await until(async () =>
    expect(await chatsOf(laptop)).toMatchObject([{ id: TEA, participantAvatarId: WORK.id }]),
  )
})

it('syncs chats only while cross-device sync is on', async () => {
  const laptop = await newDevice()
  const place = { chat: SharedAccount.storageOf(ANNA), owner: ANNA.did, name: 'chats' }
  const state = { p: 'dev', jt: 5 }
  // Switched off before the first `follow`, so the chat watch returns without subscribing, and the
  // record put below goes unnoticed.
  await laptop.port.setSyncEnabled(false)
  await follow(laptop)
  account.put(place, `chat:${TEA}`, state)
  expect(await chatsOf(laptop)).toEqual([])
  // The switch ends the watches and starts them again. This is needed because a watch that
  // returned early still counts as running, and `follow` alone would skip it.
  await laptop.port.setSyncEnabled(true)
  await until(async () => expect(await chatsOf(laptop)).toHaveLength(1))
  await follow(laptop)
  await laptop.port.setSyncEnabled(false)
  // Put while sync is off for the second time, after a watch has already been active. The record
  // has to be found by reading the list anew when sync returns.
  account.put(place, 'chat:dev:tea:2', state)
  await laptop.port.setSyncEnabled(true)
  await until(async () => expect(await chatsOf(laptop)).toHaveLength(2))
  // The row is stored first.
  await until(() => expect(laptop.subscribe).toHaveBeenCalledTimes(2))
})

// Each row spoils one part of a record that is otherwise accepted: `p: 'dev'` with `jt: 5` under a
// chat's key is adopted in the tests above.
it.each([
  ['no chat', 'chat:', { p: 'dev', jt: 5 }],
  ['another key', 'did:x', { p: 'dev', jt: 5 }],
  ['no pool', 'chat:x', { p: '', jt: 5 }],
  ['no time', 'chat:x', { p: 'dev', jt: 0 }],
  ['no object', 'chat:x', 'dev'],
])('rejects a chat record with %s', (_, key, state) => {
  expect(parseChatMembershipRecord(key, state)).toBeUndefined()
})
