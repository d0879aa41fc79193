/*
 * Runs the chats view of LocalClient against a real ChatDatabase and checks the rows it delivers.
 * Each test seeds tables, starts a watch and then changes data or calls a listener of the source.
 * Delivery is asynchronous, so a test first waits for an expected state and then reads further
 * details from the latest list. The tests cover order, row contents, duplicates of direct chats,
 * reuse of unchanged rows, and behaviour under slow or failing reads.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { until } from '@test/support/until'
import { sleep } from '@/base/sleep'
import { ChatDatabase } from '@/storage/database'
import { newChatRow } from '@/storage/new-chat-row'
import type { ChatRow as ChatRecord, SeatRow } from '@/storage/schema'
import type { ChatRow } from '../../contract/types'
import { LocalClient } from '../local-client'
import type { ChatsSource } from '../deps'

const ME = 'did:kiv:avatar-me'
/**
 * Long enough to be shortened in a title: the first 12 and the last 8 characters remain.
 */
const BORIS = 'did:kiv:avatar-boris-2NEpo7TZRRrL'

let db: ChatDatabase
const stops: (() => void)[] = []
beforeEach(() => {
  // A random name gives each test a database of its own, so rows from one cannot appear in
  // another.
  db = new ChatDatabase(`chats-${Math.random()}`)
})
afterEach(() => {
  // splice empties the shared array while its watchers are stopped, so the next test does not stop
  // them again.
  for (const stop of stops.splice(0)) stop()
})

const chat = (id: string, more: Partial<ChatRecord> = {}): ChatRecord =>
  newChatRow(id, { name: id, type: 'group', createdAt: new Date(1), ...more })

/**
 * The id joins chat and DID with a space. Tests rebuild the same string to update a seat, so the
 * format must stay in step with them.
 */
const seat = (chatId: string, avatarDid: string, more: Partial<SeatRow> = {}): SeatRow => ({
  id: `${chatId} ${avatarDid}`,
  chatId,
  avatarId: avatarDid,
  avatarDid,
  hotPublicKey: '',
  isActive: true,
  introducedAt: new Date(1),
  ...more,
})

/**
 * The key must be "chat:" plus the chat id, and chatId must equal the syncChatId of the local user
 * for the pin to belong to the list.
 */
const pin = (id: string, t: number) => ({
  id: `pin ${id}`,
  chatId: 'storage',
  owner: ME,
  name: 'pinned',
  key: `chat:${id}`,
  state: { t },
  pointer: undefined,
  ts: t,
  author: 'me',
  recordId: 'r',
})

const nickname = (avatarDid: string, name: string) =>
  db.contacts.put({
    id: avatarDid,
    localUserId: 'me',
    avatarDid,
    nickname: name,
    group: 'other',
    lastKnownName: '',
    publicKeys: [],
    addedAt: new Date(1),
    commonChats: [],
  })

/**
 * Keeps every delivered list, so that tests can count deliveries and compare row objects between
 * them. The source can be overridden piece by piece through the parameter.
 */
function watch(more: Partial<ChatsSource> = {}) {
  const lists: ChatRow[][] = []
  const source: ChatsSource = { db, localUserId: () => 'me', myDid: () => ME, ...more }
  const stop = new LocalClient({ chats: source }).watch('chats', {}, (rows) => lists.push(rows))
  stops.push(stop)
  // Looks only at the latest list and gives undefined before the first delivery, which lets a
  // waiting check fail and be tried again.
  const row = (id: string) => lists.at(-1)?.find((each) => each.id === id)
  const expectSoon = (check: () => void) => until(check)
  return { lists, stop, row, expectSoon }
}

test('sorts pinned chats first by pin time, then the others by activity and title', async () => {
  const at = (ms: number) => ({ lastActivity: new Date(ms) })
  // The same id that pin() writes its rows under.
  await db.localUsers.put({ id: 'u', syncChatId: 'storage' } as never)
  await db.chats.bulkPut([
    chat('b', at(5)),
    chat('a', at(5)),
    chat('newest', at(9)),
    chat('pinned at 5', at(2)),
    chat('pinned at 9'),
    // A chat without its genesis has no messages yet, so its activity time is ignored.
    chat('unfounded', { ...at(99), assemblyMissing: 'genesis' }),
  ])
  await db.collectionValues.bulkPut([pin('pinned at 5', 5), pin('pinned at 9', 9)])
  const { lists, row, expectSoon } = watch()
  const order = () => lists.at(-1)?.map(({ id }) => id)
  // Pins come first, 9 before 5. Then activity 9 beats 5, and the tie between a and b is settled
  // by title. The unfounded chat counts as activity 0 despite its 99, so it comes last.
  await expectSoon(() =>
    expect(order()).toEqual(['pinned at 9', 'pinned at 5', 'newest', 'a', 'b', 'unfounded']),
  )
  expect(row('unfounded')).not.toHaveProperty('lastActivity')

  // Pin time 10 beats 9 and 5, which takes b from the unpinned chats to the top.
  await db.collectionValues.put(pin('b', 10))
  await db.chats.delete('newest')
  await expectSoon(() =>
    expect(order()).toEqual(['b', 'pinned at 9', 'pinned at 5', 'a', 'unfounded']),
  )
})

test('builds the rows of group, direct, sticker pack and left chats', async () => {
  // The creator is the own identity, so the other participant is Boris unless a chat overrides one
  // of the two DIDs.
  const direct = { type: 'direct', creatorDid: ME, targetDid: BORIS }
  // Leaving at 1000 ms fixes both dates checked below. The missing genesis is there to show that a
  // left chat does not report it.
  const departed = { participation: { state: 'departed', since: 1000 }, assemblyMissing: 'genesis' }
  await db.chats.bulkPut([
    chat('tea:1', { avatar: 'data:', promises: { readReceipts: false, reactions: true } }),
    chat('pack', { name: 'SP: Cats', createdAt: new Date(0) }),
    chat('person', { name: 'SP: Boris', type: 'direct' }),
    chat('restored', { createdAt: new Date(0), lacksHistory: true }),
    chat('restored unused', {
      createdAt: new Date(0),
      lacksHistory: true,
      foundedAt: new Date(5000),
      lastActivity: new Date(5800),
    }),
    chat('restored from an old file', {
      createdAt: new Date(0),
      lacksHistory: true,
      foundedAt: new Date(5000),
      lastActivity: new Date(5800),
      restoredAt: 100_000,
    }),
    ...['me', BORIS].map((sender) =>
      chat(`restored, last message by ${sender}`, {
        createdAt: new Date(0),
        lacksHistory: true,
        participantAvatarId: 'me',
        lastMessageId: 'm',
        lastMessageSenderId: sender,
      }),
    ),
    chat('second device', {
      restoredAt: 7,
      activeUntil: 6,
      lacksHistory: true,
      lastMessageId: 'm',
    }),
    chat('second device, complete', { restoredAt: 7 }),
    chat('erased before', {
      refetchedUntilMs: 8,
      lacksHistory: true,
      retention: { forever: true },
    }),
    chat('erasing', { refetchedUntilMs: 8, lacksHistory: true, retention: { horizonDays: 30 } }),
    chat('joined', { lacksHistory: true }),
    chat('joining', { lacksHistory: true }),
    chat('accepted', { type: 'direct', createdBy: BORIS, creatorDid: BORIS, lacksHistory: true }),
    chat('restored request', { ...direct, createdAt: new Date(0), lacksHistory: true }),
    chat('unknown person', { ...direct, name: '' }),
    chat('known by name', direct),
    chat('left', { ...direct, ...departed } as never),
    chat('named elsewhere', { ...direct, targetDid: 'did:vera' }),
    chat('of others', { ...direct, creatorDid: 'did:vera' }),
  ])
  await db.chatIntroductions.bulkPut([
    seat('tea:1', 'did:vera', { avatarName: 'Vera', hotPublicKey: 'hot' }),
    seat('joined', ME),
    seat('left', ME, { avatarName: 'Me', roles: ['creator'] }),
    seat('left', BORIS, { avatarName: 'Boris' }),
    seat('of others', 'did:vera', { avatarName: 'Vera', roles: ['creator'] }),
    // Invited by her DID
    seat('named elsewhere', 'did:vera', { avatarName: 'did:vera' }),
  ])
  await db.chatIntroductions.update(`left ${BORIS}`, { isActive: false })
  // The answer is true for one chat only. Waiting for it first matters, as the assertions below
  // read the latest list without waiting.
  const { row, expectSoon } = watch({ returnable: async (id) => id === 'left' })
  await expectSoon(() => expect(row('left')).toMatchObject({ returnable: true }))
  // The whole row is compared to catch unexpected fields. A promise is passed on only when it is
  // false, so reactions: true leaves no trace.
  expect(row('tea:1')).toEqual({
    id: 'tea:1',
    chatId: 'tea:1',
    title: 'tea:1',
    name: 'tea:1',
    type: 'group',
    avatar: 'data:',
    createdAt: new Date(1),
    lastActivity: new Date(1),
    lastMessagePreview: '',
    unreadCount: 0,
    mutedUntil: 0,
    isPinned: false,
    isStickerPack: false,
    readReceipts: false,
  })
  expect(row('pack')).toMatchObject({ isStickerPack: true })
  expect(row('person')).toMatchObject({ isStickerPack: false })
  // A creation date of 0 means the chat has no date of its own yet, so the field is left out.
  expect(row('pack')).not.toHaveProperty('createdAt')
  expect(row('restored')).toMatchObject({ isRestoring: true })
  // Activity 800 ms after the founding counts as part of creating the chat, so no messages are
  // expected to arrive.
  expect(row('restored unused')).not.toHaveProperty('isRestoring')
  // The same 800 ms prove nothing here: the copy is 95,000 ms younger than the chat, beyond the
  // 60,000 ms within which a chat counts as new.
  expect(row('restored from an old file')).toMatchObject({ isRestoring: true, restoredAt: 100_000 })
  // The sender equals participantAvatarId, so this last message does not count as one that has
  // arrived. In the next case the sender is a DID, and it does.
  expect(row('restored, last message by me')).toMatchObject({ isRestoring: true })
  expect(row(`restored, last message by ${BORIS}`)).not.toHaveProperty('isRestoring')
  expect(row('second device')).toMatchObject({ restoredAt: 7, activeUntil: 6 })
  expect(row('second device, complete')).not.toHaveProperty('restoredAt')
  // refetchedUntilMs takes the place of restoredAt. The rule keeps messages forever, so older ones
  // may still come; under the 30-day horizon of the next case they may have been erased.
  expect(row('erased before')).toMatchObject({ restoredAt: 8 })
  expect(row('erasing')).not.toHaveProperty('restoredAt')
  // It has a creation date, so it is not restoring. Its own seat is known and it has no peer, so
  // it does not await messages either.
  expect(row('joined')).not.toHaveProperty('isRestoring')
  expect(row('joined')).not.toHaveProperty('awaitsMessages')
  // Differs from the joined chat only in having no seat of the user.
  expect(row('joining')).toMatchObject({ awaitsMessages: true })
  expect(row('accepted')).toMatchObject({ awaitsMessages: true })
  expect(row('restored request')).toMatchObject({ awaitsMessages: true })
  // With neither a name nor a seat for Boris, the title falls back to his shortened DID.
  expect(row('unknown person')).toMatchObject({ title: 'did:kiv:avat...o7TZRRrL', peer: BORIS })
  // titleOf prefers a shortened DID to the record's name, so this name must have come from
  // directTitleOf.
  expect(row('known by name')).toMatchObject({ title: 'known by name', peer: BORIS })
  // The seat in this chat holds only her DID as a name, so Vera is taken from her seats in other
  // chats.
  expect(row('named elsewhere')).toMatchObject({ title: 'Vera', name: 'Vera' })
  expect(row('of others')).toMatchObject({ title: 'of others' })
  // Neither DID of this chat is an own one, so there is no other side to name.
  expect(row('of others')).not.toHaveProperty('peer')
  // 1,000 ms plus seven days, which is 604,800,000 ms, gives the purge date.
  expect(row('left')).toMatchObject({ leftAt: new Date(1000), purgeAt: new Date(604_801_000) })
  expect(row('left')).toMatchObject({ isErased: true })
  expect(row('left')).not.toHaveProperty('assemblyMissing')

  const left = row('left')
  await nickname('did:vera', 'Verochka')
  await expectSoon(() => expect(row('named elsewhere')).toMatchObject({ title: 'Verochka' }))
  // toBe compares identity: a nickname for Vera must not make a new object for a chat with Boris.
  expect(row('left')).toBe(left)
})

test('tells in which channels the user may only read', async () => {
  const channel = { type: 'channel', creatorDid: BORIS } as const
  // The second channel has no seat at all; being its creator is enough to be allowed to post.
  await db.chats.bulkPut([chat('read', channel), chat('own', { ...channel, creatorDid: ME })])
  await db.chatIntroductions.put(seat('read', ME, { roles: ['viewer'] }))
  const { row, expectSoon } = watch()
  await expectSoon(() => expect(row('read')).toMatchObject({ isReadOnly: true }))
  expect(row('own')).not.toHaveProperty('isReadOnly')
  await db.chatIntroductions.update(`read ${ME}`, { roles: ['admin'] })
  await expectSoon(() => expect(row('read')).not.toHaveProperty('isReadOnly'))
})

test('names the peer of a direct chat that belongs to another own identity', async () => {
  // Links the avatar id in participantAvatarId to a DID, from which the peer is worked out.
  await db.avatars.put({ id: 'work', did: 'did:kiv:work', name: 'Work' } as never)
  const direct = { type: 'direct', participantAvatarId: 'work' } as const
  await db.chats.bulkPut([
    chat('of work', { ...direct, creatorDid: BORIS, targetDid: 'did:kiv:work' }),
    chat('of others', { ...direct, creatorDid: BORIS, targetDid: ME }),
  ])
  await db.chatIntroductions.put(seat('of work', BORIS, { avatarName: 'Boris' }))
  const { row, expectSoon } = watch()
  await expectSoon(() => expect(row('of work')).toMatchObject({ title: 'Boris', peer: BORIS }))
  // This chat also belongs to the work identity, but its DIDs are those of Boris and the main
  // identity. The peer must not be guessed from the latter.
  expect(row('of others')).not.toHaveProperty('peer')
})

test('tells which of several direct chats with the same person to use', async () => {
  const direct = { type: 'direct', creatorDid: ME, targetDid: BORIS } as const
  await db.chats.bulkPut([chat('a', direct), chat('b', direct), chat('c', direct)])
  await db.chats.put(chat('of vera', { ...direct, targetDid: 'did:vera' }))
  const { row, expectSoon } = watch()
  const duplicates = () => ['a', 'b', 'c', 'of vera'].map((id) => row(id)?.duplicateOf)
  // Nothing tells the three chats apart yet, so the first one is used and the others point to it.
  // The chat in use has no duplicateOf itself.
  await expectSoon(() => expect(duplicates()).toEqual([undefined, 'a', 'a', undefined]))

  const joined = { hotPublicKey: 'hot' }
  await db.chatIntroductions.bulkPut([seat('b', BORIS, joined), seat('c', BORIS, joined)])
  // Boris now has a seat with a key in b and c, which puts both ahead of a; b wins the tie.
  await expectSoon(() => expect(duplicates()).toEqual(['b', undefined, 'b', undefined]))
  // Somebody has left it, which is no message.
  await db.chats.update('a', { lastMessageId: 'l', lastMessage: { kind: 'system' } })
  await db.chats.update('c', { lastMessageId: 'm' })
  // The message moves the choice to c, although a has a lastMessageId too: its last message is a
  // system one.
  await expectSoon(() => expect(duplicates()).toEqual(['c', 'c', undefined, undefined]))
  await db.chats.update('c', { participation: { state: 'departed', since: 1 } })
  // A chat the user has left is neither chosen nor marked, so the choice returns to b.
  await expectSoon(() => expect(duplicates()).toEqual(['b', undefined, undefined, undefined]))
  await db.chats.update('a', { lastMessageId: 'm', lastMessage: { kind: 'text' } })
  // Now a holds a real message and b has Boris in it, and neither is marked as a duplicate of the
  // other.
  await expectSoon(() => expect(duplicates()).toEqual(Array(4).fill(undefined)))
  // What is dated ahead is no preview before its time.
  const createdAt = new Date(Date.now() + 3_600_000)
  const ahead = { id: 'ahead', chatId: 'a', type: 'text', content: 'Hi', senderAvatarId: BORIS }
  // ts is in microseconds, hence the factor of 1000, and lies one hour ahead.
  await db.messagesView.put({ ...ahead, ts: Number(createdAt) * 1000, createdAt, status: 'sent' })
  await db.chats.update('a', { lastMessageId: undefined, lastMessage: undefined })
  // The wait makes sure the list reflects the removed preview. Otherwise the next line could pass
  // on an older list.
  await expectSoon(() => expect(row('a')?.lastMessageId).toBeUndefined())
  expect(duplicates()).toEqual(Array(4).fill(undefined))
})

test('reads several direct chats with the same person again only when one of them has changed', async () => {
  const direct = { type: 'direct', creatorDid: ME, targetDid: BORIS } as const
  await db.chats.bulkPut([chat('a', direct), chat('b', direct), chat('tea')])
  const { row, expectSoon } = watch()
  await expectSoon(() => expect(row('b')?.duplicateOf).toBe('a'))

  // Set only after the first list, so that the reads needed to build it are not counted. The spy
  // still calls the real method.
  const reads = vi.spyOn(db.chatIntroductions, 'where')
  await db.chats.update('tea', { name: 'Coffee' })
  await expectSoon(() => expect(row('tea')?.title).toBe('Coffee'))
  expect(reads).not.toHaveBeenCalled()
  expect(row('b')?.duplicateOf).toBe('a')

  // Once b is the only chat with Boris, its mark must disappear.
  await db.chats.delete('a')
  await expectSoon(() => expect(row('b')).not.toHaveProperty('duplicateOf'))
})

test('updates rows when mutes, names or pools change, and reuses the unaffected rows', async () => {
  await db.chats.bulkPut([
    chat('tea:1', {
      lastMessageSenderId: BORIS,
      lastMessageSenderName: 'B.',
      lastMessage: { kind: 'system', system: 'leave', author: 'B.' },
    }),
    chat('tea:2', { type: 'direct', creatorDid: BORIS, targetDid: ME }),
    chat('local:3'),
  ])
  await db.chatIntroductions.bulkPut([seat('tea:1', ME), seat('tea:2', BORIS)])
  // Changed in place later on; the source reads it anew at each call.
  const pools = { slugs: ['tea'], home: 'tea' as string | undefined }
  let poolsChanged = () => {}
  const { lists, row, expectSoon } = watch({
    pools: () => ({ slugs: pools.slugs, ...(pools.home && { home: pools.home }) }),
    onPoolsChanged(listener) {
      poolsChanged = listener
      return () => {}
    },
  })
  // The slug local is not among the pools, and a home is set, so the exemption for a device
  // without one does not apply.
  await expectSoon(() => expect(row('local:3')).toMatchObject({ exchange: 'pool_missing' }))
  const [first] = lists

  await db.chatIntroductions.update(`tea:1 ${ME}`, { mutedUntil: 7 })
  await expectSoon(() => expect(row('tea:1')).toMatchObject({ mutedUntil: 7 }))
  // The same object as in the first list: a mute in one chat leaves the rows of others alone.
  expect(row('local:3')).toBe(first!.find(({ id }) => id === 'local:3'))

  await db.chatIntroductions.update(`tea:2 ${BORIS}`, { avatarName: 'Boris' })
  await expectSoon(() => expect(row('tea:2')).toMatchObject({ title: 'Boris' }))
  await nickname(BORIS, 'Borya')
  // The address book wins over the name that Boris gave in his seat.
  await expectSoon(() => expect(row('tea:2')).toMatchObject({ title: 'Borya', name: 'Borya' }))
  expect(row('tea:1')).toMatchObject({ lastMessageSenderName: 'Borya', mutedUntil: 7 })
  // The nickname is found through lastMessageSenderId and replaces the author inside the system
  // message as well.
  expect(row('tea:1')).toMatchObject({ lastMessage: { system: 'leave', author: 'Borya' } })

  // The list must not be empty, since without any slugs no pool is reported as missing.
  pools.slugs = ['__v1']
  pools.home = undefined
  // Pools are not kept in the database, so the view learns of the change only through this
  // listener.
  poolsChanged()
  await expectSoon(() => expect(row('tea:1')).toMatchObject({ exchange: 'pool_missing' }))
  // Without a home, a local chat is not reported even though its slug is not listed.
  expect(row('local:3')).not.toHaveProperty('exchange')
  pools.slugs = ['tea']
  poolsChanged()
  await expectSoon(() => expect(row('tea:1')).not.toHaveProperty('exchange'))
})

test('delivers the final state of a rapidly changing chat while a slow returnable check is pending', async () => {
  await db.chats.bulkPut([
    ...Array.from({ length: 50 }, (_, at) => chat(`chat ${at}`)),
    chat('left', { participation: { state: 'departed', since: 1 } }),
  ])
  const returnable = vi.fn(async () => {
    await sleep(150)
    return true
  })
  const { lists, stop, row, expectSoon } = watch({ returnable })
  let unreadCount = 0
  // Changes come about every 10 ms while a check takes 150 ms. The loop ends only if lists arrive
  // in between, so a view that waited for quiet would never leave it.
  while (lists.length < 3) {
    await db.chats.update('chat 7', { unreadCount: ++unreadCount })
    await sleep(10)
  }
  await expectSoon(() => expect(row('chat 7')).toMatchObject({ unreadCount }))
  expect(row('left')).toMatchObject({ returnable: true })

  let answer: (() => void) | undefined
  // The check now hangs until the test answers it, which lets the watch be stopped in the middle
  // of a build.
  returnable.mockImplementation(() => new Promise((resolve) => (answer = () => resolve(true))))
  await db.chats.update('chat 7', { unreadCount: 0 })
  // Proves that the build has reached the check before the watch is stopped.
  await expectSoon(() => expect(answer).toBeDefined())
  const { length } = lists
  stop()
  answer?.()
  // Gives a late list time to arrive, so that the unchanged count means something.
  await sleep(50)
  expect(lists).toHaveLength(length)
})

test('rebuilds the list after an identity switch and after a failed read', async () => {
  await db.chats.put(chat('tea:1'))
  // Both identities have a seat in the chat, and the different mutes reveal whose seat a row was
  // built from.
  await db.chatIntroductions.bulkPut([
    seat('tea:1', ME, { mutedUntil: 1 }),
    seat('tea:1', BORIS, { mutedUntil: 2 }),
  ])
  let me = ME
  let identityChanged = () => {}
  const { row, expectSoon } = watch({
    myDid: () => me,
    onIdentityChanged(listener) {
      identityChanged = listener
      return () => {}
    },
  })
  await expectSoon(() => expect(row('tea:1')).toMatchObject({ mutedUntil: 1 }))
  // Must change before the listener is called, as the rebuild asks myDid again.
  me = BORIS
  identityChanged()
  await expectSoon(() => expect(row('tea:1')).toMatchObject({ mutedUntil: 2 }))

  const failed = vi.spyOn(console, 'error').mockImplementation(() => {})
  // Fails a single read, so the build after the next change meets a working table.
  vi.spyOn(db.chats, 'bulkGet').mockRejectedValueOnce(new Error('closed'))
  await db.chats.update('tea:1', { unreadCount: 5 })
  await expectSoon(() => expect(failed).toHaveBeenCalled())
  // A change outside the chat itself. The unread count of 5 must still arrive, so the failed build
  // may not count that chat as already read.
  await db.contacts.clear()
  await expectSoon(() => expect(row('tea:1')).toMatchObject({ unreadCount: 5 }))
  // Exactly one failure is logged, which shows that the second build succeeded.
  expect(failed.mock.calls).toEqual([
    ['[LocalClient] Вид chats не пересчитался:', new Error('closed')],
  ])
})
