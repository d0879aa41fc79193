/*
 * Follows outgoing messages from `sendMessage` to the relay, using `relay.sent` as the record of
 * what left the device. The first cases look at the envelope itself: that it is built once, and
 * for whom its key is wrapped. The later ones hold messages back, for instance through a missing
 * key, an unassembled chat, a lost seat or full storage, and then remove the obstacle. Sending
 * mostly resumes in the background after that, so those checks poll, while the absence of sent
 * envelopes is checked at once.
 */
import { expect, test, vi } from 'vitest'
import { Writer } from '@test/support/chat/writer'
import { putHotKey } from '@/keys/sealed/sealed-keys'
import { generateHotKeyPair } from '@/keys/crypto/did-crypto'
import { readWrappedKeys } from '@/protocol/events/envelope'
import { storageFull } from '@/storage/cleanup/quota'
import { until } from '@test/support/until'
import type { OwnIdentity } from '../ports'

test('lists a new message immediately and reuses one envelope for concurrent send attempts', async () => {
  const anna = await Writer.named('anna')
  const chat = await anna.chat('basic')
  const { service, relay, db } = anna
  // Not awaited on purpose: the message must be in the list as pending as soon as the call returns
  // its promise.
  const sending = service.sendMessage('Чаю?', chat)
  const [listed] = service.state.messageListRegistry.get(chat)!.items
  expect(listed).toMatchObject({ content: 'Чаю?', status: 'pending' })
  // Starts a second attempt while the first is still running. A third follows once both are done.
  const again = service.trySendMessage(listed!)
  const id = await sending
  await again
  await service.trySendMessage(listed!)

  const [row, ...others] = await db.rawEvents.toArray()
  expect(others).toEqual([])
  expect(row).toMatchObject({ id, envelopeType: 'M', streamType: 'messages', materialized: true })
  // Repeated sends are allowed, but each must match the envelope in the log exactly. An attempt
  // that produced a different one would add a second text to the set.
  const texts = relay.sent.map((envelope) => JSON.stringify(envelope))
  expect(new Set(texts)).toEqual(new Set([row!.envelope]))
  await until(async () =>
    expect(await db.messagesView.get(id)).toMatchObject({ encryptionLevel: 'basic' }),
  )
})

test('stores a message written before the services have started', async () => {
  const anna = await Writer.named('anna')
  const chat = await anna.chat('basic')
  // Guards the premise of the test, which would prove nothing if the services were already
  // running.
  expect(anna.service.servicesUp).toBe(false)
  const id = await anna.service.sendMessage('Чаю?', chat)
  await until(async () =>
    expect(await anna.db.messagesView.get(id)).toMatchObject({ content: 'Чаю?' }),
  )
})

test('encrypts end-to-end only for active members, using their current keys', async () => {
  const [anna, boris, vera] = await Promise.all(
    ['anna', 'boris', 'vera'].map((n) => Writer.named(n)),
  )
  const chat = await anna!.chat('enhanced')
  await anna!.seat(chat, boris!)
  await anna!.seat(chat, vera!, { isActive: false })
  // Counts how often the seats are read. Two messages in a row must share one read, so the
  // recipients are cached after the first.
  const read = vi.spyOn(anna!.db, 'getActiveIntroductions')
  const say = async (text: string) => {
    await anna!.service.sendMessage(text, chat)
    return anna!.relay.sent.at(-1)!
  }
  const first = await say('one')
  await say('two')
  expect(read).toHaveBeenCalledTimes(1)
  expect(await anna!.opened(first)).toMatchObject({ m: 'one' })
  expect(await anna!.opened(first, boris!)).toMatchObject({ m: 'one' })
  // Vera has a seat, but an inactive one, so the key is not wrapped for her and the text stays out
  // of her reach.
  expect(await anna!.opened(first, vera!)).not.toHaveProperty('m')

  // Boris rotates his hot key and deletes the old one.
  const { db, keys } = boris!.service
  const next = await generateHotKeyPair(boris!.avatar.id)
  await db.hotKeys.clear()
  await putHotKey(db, next, keys.keyStore)
  await db.avatars.update(boris!.avatar.id, { currentHotKeyId: next.id })
  // Seating Boris again brings his new key to Anna. The cached recipients must be dropped as well,
  // or the next message would be wrapped for the key he has deleted.
  await anna!.seat(chat, boris!)
  expect(await anna!.opened(await say('three'), boris!)).toMatchObject({ m: 'three' })
})

// Two recipients means Anna and Boris. In enhanced mode a text wraps its key for both but a
// deletion does not. In basic mode only the key rotation does.
test.each([
  ['enhanced', 'M', 2],
  ['enhanced', 'D', 0],
  ['basic', 'M', 0],
  ['basic', 'CK', 2],
  ['none', 'M', 0],
] as const)(
  'in "%s" mode, wraps the key of a %s event for %i recipients',
  async (mode, code, readers) => {
    const [anna, boris] = await Promise.all(['anna', 'boris'].map((name) => Writer.named(name)))
    const chat = await anna!.chat(mode)
    await anna!.seat(chat, boris!)
    const type = code === 'CK' ? 'chat_key_rotation' : code === 'D' ? 'message_delete' : 'text'
    const read = vi.spyOn(anna!.db, 'getActiveIntroductions')
    // One record carries the fields needed by all three event types, so only `type` varies between
    // the rows.
    const record = {
      id: 'one',
      chatId: chat,
      senderAvatarId: anna!.avatar.id,
      type,
      content: '',
      targetMessageId: 'two',
      technicalData: { newVersion: 2, keyEpoch: 'key', previousMetaSealed: 'sealed' },
      createdAt: new Date(),
      ts: 0,
      status: 'pending',
    } as const
    const { service } = anna!
    if (code === 'M') service.state.eventStore.emit('MESSAGE_CREATED', chat, record)
    const { transport, rawEvent } = (await service.buildTransportAndRawEvent(record))!
    // The timestamp comes from `createdAt`, converted from milliseconds to microseconds, and not
    // from `ts`, which is zero here.
    expect(rawEvent).toMatchObject({ envelopeType: code, timestamp: +record.createdAt * 1000 })
    if (code === 'CK') expect(transport.pm).toBe('sealed')
    if (mode === 'none') return
    expect(readWrappedKeys(await anna!.opened(transport))).toHaveLength(readers)
    // Seats are read only when there are keys to wrap, so events without recipients cost no
    // lookup.
    expect(read).toHaveBeenCalledTimes(readers ? 1 : 0)
  },
)

test('holds direct messages until the peer has a key, and applies edits and deletions made meanwhile', async () => {
  const [anna, boris] = await Promise.all(['anna', 'boris'].map((name) => Writer.named(name)))
  const { service, db } = anna!
  const targetDid = boris!.avatar.did
  const chat = await anna!.chat('enhanced', { type: 'direct', targetDid })
  await anna!.seat(chat, boris!, { hotPublicKey: '' })
  const ids: string[] = []
  for (const text of ['one', 'two', 'three']) ids.push(await service.sendMessage(text, chat))
  // Neither original has been sent yet. The edit therefore replaces the text of the held message,
  // which later goes out as an ordinary 'M TWO', and the deleted one is not sent at all.
  await service.editMessage(ids[1]!, 'TWO')
  await service.deleteMessage(ids[2]!)
  expect(anna!.relay.sent).toEqual([])

  // This changes only the seat's key, not the number of seats.
  await anna!.seat(chat, boris!)
  await until(async () => expect(await anna!.sent()).toEqual(['M one', 'M TWO']))
  // The envelopes keep the ids that `sendMessage` returned, in the order of writing.
  expect(anna!.relay.sent.map(({ id }) => id)).toEqual(ids.slice(0, 2))
  expect(service.blockedChats.size).toBe(0)
  expect(service.state.localOps.heldCount(chat)).toBe(0)
  // The deleted message stays in the local database, marked as deleted.
  expect(await db.messagesView.get(ids[2]!)).toMatchObject({ isDeleted: true })
})

test('holds messages in an end-to-end encrypted chat until it is assembled', async () => {
  const anna = await Writer.named('anna')
  const chat = await anna.chat('enhanced', { assemblyMissing: 'genesis' })
  const { service, db } = anna
  const waiting = [await service.sendMessage('one', chat), await service.sendMessage('two', chat)]
  expect(service.state.localOps.heldCount(chat)).toBe(2)
  // Deleting a held message releases it at once, so the count falls from two to one.
  await service.deleteMessage(waiting[1]!)
  expect(service.state.localOps.heldCount(chat)).toBe(1)
  // Nothing asks for a retry here: changing the chat row must be enough to set the sending off.
  await db.chats.update(chat, { assemblyMissing: undefined })
  await until(async () => expect(await anna.sent()).toEqual(['M one']))
  expect(service.state.localOps.heldCount(chat)).toBe(0)
})

test.each(['locked', 'not here yet'])(
  'holds messages while our hot key is %s and sends them once it is available',
  async (why) => {
    const anna = await Writer.named('anna', { password: 'secret' })
    const chat = await anna.chat('basic')
    const { keyStore, hotKeyPending } = anna.service.keys
    // Two different obstacles to using our own key: the key store is locked, or the chat is listed
    // as waiting for the key to arrive.
    if (why === 'locked') keyStore.lockKeyStore()
    else hotKeyPending.replace([chat])
    await anna.service.sendMessage('one', chat)
    await anna.service.sendMessage('two', chat)
    expect(anna.relay.sent).toEqual([])

    // Unlocking needs the password together with the sealed key from the stored row.
    const { sealed } = (await anna.db.hotKeys.toCollection().first())!
    if (why === 'locked') await keyStore.unlockKeyStore('secret', sealed)
    else hotKeyPending.replace([])
    await until(async () => expect(await anna.sent()).toEqual(['M one', 'M two']))
  },
)

test('signs a held message as its author even after switching identity', async () => {
  const anna = await Writer.named('anna')
  const { service, avatar, relay } = anna
  const chat = await anna.chat('enhanced', { assemblyMissing: 'genesis' })
  await service.sendMessage('from Anna', chat)
  const work = await anna.addIdentity('work')
  // Switches the identity while Anna's message is still held. It must be signed by the sender
  // recorded when it was written, not by whoever is current when it leaves.
  service.ports.identity.current = () => work
  await anna.db.chats.update(chat, { assemblyMissing: undefined })
  await until(() => expect(relay.sent).toHaveLength(1))
  expect(await anna.isSignedBy(avatar, relay.sent[0]!)).toBe(true)
})

test('attributes a message written before the services start to the current identity', async () => {
  // The port reads this variable on each call, so the chat is set up with no identity and the
  // later assignment takes effect without a restart.
  let onScreen: OwnIdentity | null = null
  const identity = { current: () => onScreen, settings: () => ({}) }
  const anna = await Writer.named('anna', { ports: { identity } })
  const { service, avatar, relay } = anna
  const chat = await anna.chat('basic')
  onScreen = avatar
  const id = await service.sendMessage('Tea?', chat)
  expect(service.state.messageListRegistry.findMessage(id)?.senderAvatarId).toBe(avatar.id)
  expect(await anna.isSignedBy(avatar, relay.sent[0]!)).toBe(true)
})

test('reports full storage, and keeps a pending message unsent while its sender has no seat', async () => {
  const anna = await Writer.named('anna')
  const { service, db, relay } = anna
  const chat = await anna.chat('basic')
  // Browsers report exhausted storage with an error of this name.
  const quota = Object.assign(new Error('full'), { name: 'QuotaExceededError' })
  const full = vi.spyOn(db, 'addRawEvent').mockRejectedValue(quota)
  await service.sendMessage('one', chat)
  // `sendMessage` does not reject when the log is full. The problem is reported through the shared
  // `storageFull` signal, which a later successful write clears.
  expect(storageFull.value?.site).toBe('own-log')
  full.mockRestore()

  // Remembers the entry that blocks the chat now, so that the wait below can tell when the lost
  // seat has replaced it with another.
  const parked = service.blockedChats.get(chat)
  await anna.seat(chat, anna, { isActive: false })
  service.permissions.clearCache()
  // Wait until the watcher has seen the lost seat. Restoring it sooner would look like no change.
  await until(() => expect([undefined, parked]).not.toContain(service.blockedChats.get(chat)))
  const [waiting] = service.state.localOps.getMessagesForRetry()
  // Even an explicit retry must refuse while the seat is inactive.
  expect(await service.trySendMessage(waiting!)).toBe(false)
  expect(relay.sent).toEqual([])
  await anna.seat(chat, anna)
  await until(() => expect(relay.sent).toHaveLength(1))
  expect(storageFull.value).toBeNull()
})

test('sends what it could not log on a full device once the device has storage again', async () => {
  const anna = await Writer.named('anna')
  const chat = await anna.chat('basic')
  const quota = Object.assign(new Error('full'), { name: 'QuotaExceededError' })
  const full = vi.spyOn(anna.db, 'addRawEvent').mockRejectedValue(quota)
  await anna.service.sendMessage('one', chat)
  // A message that could not be logged is not sent either, so the log entry has to come first.
  expect(anna.relay.sent).toEqual([])
  full.mockRestore()
  // The second message is logged normally, and the first must follow without being sent again by
  // hand, which makes two envelopes.
  await anna.service.sendMessage('two', chat)
  await until(() => expect(anna.relay.sent).toHaveLength(2))
})
