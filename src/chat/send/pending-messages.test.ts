/*
 * Follows messages that cannot leave at once: the peer has not joined, the connection is down, the
 * keys are locked, or the tab that wrote them is gone. Tabs of one person share a database, while
 * each has its own connection and its own memory of pending work, so several tests write in one
 * tab and send from another. Deletions and edits made in the meantime must take effect before
 * anything leaves. Assertions look at the database, at the reader's view and at the frames that
 * reach the relay, because a text can leak without staying visible.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { groupOf, untilAllRead } from '@test/support/chat/group'
import { invite, join } from '@test/support/chat/joining'
import { randomFile } from '@test/support/files/file-members'
import { MemoryStorage } from '@test/support/memory-storage'
import { loseTab } from '@test/support/lose-tab'
import { testRelay } from '@test/support/relay/relay-client'
import { Writer } from '@test/support/chat/writer'
import { until } from '@test/support/until'
import { KeyStore } from '@/keys/sealed/key-store'

/** Creates two people and a direct chat that only Anna has joined. */
async function startDirectChat() {
  const relay = await testRelay()
  const anna = await ChatClient.named('anna', relay)
  const boris = await ChatClient.named('boris', relay)
  const chat = await anna.create({ chatType: 'direct', targetDid: boris.did })
  return { relay, anna, boris, chat }
}

test('sends held direct messages when the peer joins, except those deleted meanwhile', async () => {
  const { anna, boris, chat } = await startDirectChat()
  await anna.say(chat, 'Are you there?')
  const unsent = await anna.say(chat, 'oops')
  await anna.service.deleteMessage(unsent)
  const { db, service } = anna
  // Nothing is logged while the chat waits. A message that nobody has received can be dropped
  // without an event for its deletion.
  expect(await db.eventsOfTypes(chat, ['M', 'D'])).toEqual([])

  // Boris's seat changes the counts in the text that `chatSendability` builds, and that difference
  // is what makes a parked chat try its messages again.
  await anna.admit(boris, chat)
  await until(async () => {
    const seen = await boris.messages(chat)
    expect(seen).toMatchObject([{ from: anna.did, text: 'Are you there?' }])
    expect(await anna.messages(chat)).toEqual(seen)
  })
  await boris.say(chat, 'Now I am')
  await until(async () => expect(await anna.messages(chat)).toHaveLength(2))
  for (const person of [anna, boris]) {
    const texts = await person.db.messagesView.where({ chatId: chat, type: 'text' }).toArray()
    // The level is set when the message is built, long before a held one can leave, so the held
    // text must carry it just like the reply.
    for (const { encryptionLevel } of texts) expect(encryptionLevel).toBe('enhanced')
  }
  expect(service.state.localOps.heldCount(chat)).toBe(0)
  // Checked again after sending, since a deletion that was merely postponed would turn up in the
  // log now.
  expect(await db.eventsOfTypes(chat, ['D'])).toEqual([])
})

test('sends files with a held direct message that the peer can open', async () => {
  const { anna, boris, chat } = await startDirectChat()
  await anna.service.sendFile(randomFile(1000), { chatId: chat })
  await anna.admit(boris, chat)
  const filesOf = ({ db }: ChatClient) => db.fileMetadata.where({ chatId: chat }).primaryKeys()
  await until(async () => expect(await boris.messages(chat)).toHaveLength(1))
  // Rows with the same `chatId` come in the order of their primary keys, so the two lists can be
  // compared without sorting.
  await until(async () => expect(await filesOf(boris)).toEqual(await filesOf(anna)))
  expect(await anna.db.eventsOfTypes(chat, ['FA'])).toHaveLength(2)
})

test('holds what is written to the founder of a direct chat who has left, until they are back', async () => {
  const { anna, boris, chat } = await startDirectChat()
  await anna.admit(boris, chat)
  await boris.service.sendFile(randomFile(1000), { chatId: chat })
  await until(async () => expect(await anna.messages(chat)).toHaveLength(1))

  await anna.service.leaveChat(chat)
  // Boris must have noticed that Anna left. Before that he still counts her seat as active, and
  // his next messages would go out instead of being held.
  await until(async () => expect(await boris.members(chat)).toHaveLength(1))
  await boris.service.sendFile(randomFile(1000), { chatId: chat })
  await boris.say(chat, 'Are you there?')
  expect(await boris.db.pendingSends()).toHaveLength(2)

  await anna.service.returnToChat(chat)
  const filesOf = ({ db }: ChatClient) => db.fileMetadata.where({ chatId: chat }).primaryKeys()
  await until(async () => {
    // An empty object matches any message, so this asks for exactly three messages with the text
    // last. `resend` sends one after the other to keep that order.
    expect(await anna.messages(chat)).toMatchObject([{}, {}, { text: 'Are you there?' }])
    expect(await filesOf(anna)).toEqual(await filesOf(boris))
  })
})

test('never sends the text of messages that were deleted before the connection came back', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'])
  const [anna, boris] = all
  const tab = await anna.tab('tab', relay)
  tab.service.subscribeAndSyncChats([chat])

  relay.client('anna').cut({ outMs: 60_000 })
  relay.client('tab').cut({ outMs: 60_000 })
  // Waits until both tabs know that they are offline; otherwise a message could still go out over
  // the old connection.
  for (const { service } of [anna, tab])
    await until(() => expect(service.wsAdapter.isConnected()).toBe(false))
  const [oops, ouch] = [await anna.say(chat, 'oops'), await anna.say(chat, 'ouch')]
  // The raw event exists, so the message is already built when it is deleted. Dropping just the
  // view would leave an event with the text ready to be sent.
  for (const id of [oops, ouch])
    await until(async () => expect(await anna.db.rawEvents.get(id)).toBeDefined())
  await anna.service.deleteMessage(oops)
  // Deleted in a tab that did not write it, so the deletion has to reach the pending work of the
  // writing tab too.
  await tab.service.deleteMessage(ouch)
  await anna.say(chat, 'Tea?')
  relay.client('anna').cut({ outMs: 0 })
  relay.client('tab').cut({ outMs: 0 })
  await until(async () => expect(await boris.messages(chat)).toMatchObject([{ text: 'Tea?' }]))
  const deleted = [oops, ouch]
  // Stricter than looking at Boris's messages: no frame with either id may have arrived at the
  // relay, even one that a reader would have hidden.
  expect(relay.frames.filter(({ dir, id }) => dir === 'in' && deleted.includes(id!))).toEqual([])
  await until(async () => {
    expect(await anna.db.pendingSends()).toEqual([])
    expect(anna.service.state.unsentChanges.has(oops)).toBe(false)
  })
})

test('lets a guest delete what he wrote before any member could let him in', async () => {
  const relay = await testRelay()
  const creation = { encryptionMode: 'basic', inviteMode: 'open' } as const
  const { chat, all } = await groupOf(relay, ['anna', 'boris'], creation)
  const [anna, boris] = all
  // Only the members know that Boris is one of them.
  const invitation = await invite(boris.service, boris.avatar, chat)
  // With both members offline nobody can let Clara in, so what she writes has to wait although her
  // own connection works.
  for (const name of ['anna', 'boris']) relay.client(name).cut({ outMs: 60_000 })
  for (const { service } of all)
    await until(() => expect(service.wsAdapter.isConnected()).toBe(false))
  const clara = await ChatClient.named('clara', relay)
  await join(clara.service, clara.avatar, invitation)
  const oops = await clara.say(chat, 'oops')
  await until(async () => expect(await clara.db.rawEvents.get(oops)).toBeDefined())
  await clara.say(chat, 'Hello')
  // Deleted after 'Hello' was written, so removing the earlier message must not hold back or lose
  // the later one.
  await clara.service.deleteMessage(oops)
  for (const name of ['anna', 'boris']) relay.client(name).cut({ outMs: 0 })
  await untilAllRead(chat, [anna, boris, clara], ['Hello'])
  // A further message shows that Clara can go on writing after one of hers was dropped from the
  // middle.
  await clara.say(chat, 'Tea?')
  await untilAllRead(chat, [anna, boris, clara], ['Hello', 'Tea?'])
})

test('gives nobody the text or the files of what was deleted before it was sent, not even as history', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'])
  const [anna, boris] = all

  relay.client('anna').cut({ outMs: 60_000 })
  await until(() => expect(anna.service.wsAdapter.isConnected()).toBe(false))
  const oops = await anna.say(chat, 'oops')
  await until(async () => expect(await anna.db.rawEvents.get(oops)).toBeDefined())
  await anna.service.editMessage(oops, 'ouch')
  await anna.service.sendFile(randomFile(1000), { chatId: chat, message: 'look' })
  // The album is looked up by its caption, and its id is then used to wait for the raw event and
  // to delete it.
  const isLook = ({ content }: { content: string }) => content === 'look'
  const album = (await anna.db.messagesView.where({ chatId: chat }).filter(isLook).first())!
  await until(async () => expect(await anna.db.rawEvents.get(album.id)).toBeDefined())
  for (const id of [oops, album.id]) await anna.service.deleteMessage(id)
  await anna.say(chat, 'Tea?')
  relay.client('anna').cut({ outMs: 0 })

  const logOf = async ({ db }: ChatClient) =>
    (await db.eventsOfTypes(chat, ['M', 'E', 'D', 'FA', 'FD'])).map((row) => row.envelopeType)
  // Both deleted messages leave a D, the file an FD, and the one M is 'Tea?'. An E or FA would
  // mean that the edited text or the file's announcement got into the log, from where it could be
  // passed on as history.
  for (const person of [anna, boris])
    await until(async () => expect((await logOf(person)).sort()).toEqual(['D', 'D', 'FD', 'M']))
  expect(await boris.messages(chat)).toMatchObject([{ text: 'Tea?' }])
  await until(() => expect(anna.service.state.unsentChanges.eventIds()).toEqual([]))
})

test('shows nobody the old text of an edited message that is sent again after a reload', async () => {
  // The same storage object serves the page before and after `restart`, so what is kept there
  // outlasts the reload.
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'])
  const [anna, boris] = all
  const shown: string[] = []
  // The hook records the text with which a row is first created. Reading the row later would miss
  // an old text that was shown briefly and then replaced by the edit.
  boris.db.messagesView.hook('creating', (_, { type, content }) => {
    if (type === 'text') shown.push(content)
  })

  relay.client('anna').cut({ outMs: 60_000 })
  await until(() => expect(anna.service.wsAdapter.isConnected()).toBe(false))
  const id = await anna.say(chat, 'Tee?')
  // The event with the old text is built before the edit, so the restarted page finds an outdated
  // version that it must not send as it stands.
  await until(async () => expect(await anna.db.rawEvents.get(id)).toBeDefined())
  await anna.service.editMessage(id, 'Tea?')
  relay.client('anna').cut({ outMs: 0 })
  await anna.restart()
  await until(() => expect(shown).toEqual(['Tea?']))
})

test('sends held messages with the edits and deletions made in another tab', async () => {
  const { relay, anna, boris, chat } = await startDirectChat()
  const [draft, oops] = [await anna.say(chat, 'draft'), await anna.say(chat, 'oops')]
  await until(async () => expect(await anna.db.pendingSends()).toHaveLength(2))
  const tab = await anna.tab('anna, once more', relay)
  tab.service.subscribeAndSyncChats([chat])
  const pool = tab.service.wsAdapter.getPoolRouter().getPoolIdForChat(chat)!
  // Makes the second tab load the pending messages while they still read 'draft' and 'oops'. The
  // edit and the deletion that follow must therefore correct copies it already holds.
  await tab.service.resendPendingForPool(pool)
  await anna.service.editMessage(draft, 'final')
  await anna.service.deleteMessage(oops)
  await until(async () => {
    expect(await anna.db.messagesView.get(draft)).toMatchObject({ content: 'final' })
    expect(await anna.db.messagesView.get(oops)).toMatchObject({ isDeleted: true })
  })

  // Close the first tab.
  anna.service.disconnect()
  // Ends the first tab's own pending work, so that whatever Boris receives has to come from the
  // second tab.
  anna.service.state.localOps.destroy()
  await tab.admit(boris, chat)
  await until(async () => expect(await boris.messages(chat)).toMatchObject([{ text: 'final' }]))
  // The edit is merged into the message before it leaves: one M with 'final', no E, and nothing at
  // all for 'oops'.
  expect(await anna.db.eventsOfTypes(chat, ['M', 'E', 'D'])).toHaveLength(1)
})

test('confirms or resends a closed tab’s pending messages from the remaining tab', async () => {
  const relay = await testRelay()
  const anna = await ChatClient.named('anna', relay)
  const chat = await anna.create()
  const tab = await anna.tab('tab', relay)
  tab.service.subscribeAndSyncChats([chat])
  // The relay still receives what this tab sends, but the tab does not learn of it, so its first
  // message stays unconfirmed. The rule names one client and leaves the other tab's
  // acknowledgements alone.
  relay.rule({ client: 'anna', type: 'ack' }, 'drop')
  const statusOf = async (id: string) => (await anna.db.messagesView.get(id))?.status

  const unconfirmed = await anna.say(chat, 'Tea?')
  await until(async () => expect(await statusOf(unconfirmed)).toBe('sent'))
  anna.service.disconnect()
  const unsent = await anna.say(chat, 'Or coffee?')
  await until(async () => expect(await statusOf(unsent)).toBe('pending'))
  anna.service.state.localOps.destroy()

  // The remaining tab has to connect again, and a pool that becomes ready is the occasion to read
  // pending messages from the shared database and send them.
  relay.client('tab').cut()
  await until(async () => expect(await statusOf(unsent)).toBe('sent'))
})

test.each([
  [
    'the user comes to the remaining tab',
    (page: EventTarget) => page.dispatchEvent(new Event('focus')),
  ],
  ['the remaining tab notices that it has gone', loseTab],
])('sends what a closed tab has left when %s', async (_, happen) => {
  const page = new EventTarget()
  // Replaced before a client exists, so that listeners meant for the window land on `page`, where
  // the test can fire 'focus' itself.
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page))
  onTestFinished(() => void vi.unstubAllGlobals())
  const relay = await testRelay()
  const anna = await ChatClient.named('anna', relay)
  const chat = await anna.create()
  const tab = await anna.tab('tab', relay)
  tab.service.subscribeAndSyncChats([chat])
  // Disconnected before writing, so the message is stored as pending and cannot leave from this
  // tab.
  anna.service.disconnect()
  const left = await anna.say(chat, 'Tea?')
  await until(async () => expect((await anna.db.messagesView.get(left))?.status).toBe('pending'))
  anna.service.state.localOps.destroy()

  happen(page)
  await until(async () => expect((await anna.db.messagesView.get(left))?.status).toBe('sent'))
})

test('sends once, from an unlocked tab, what is written in a tab whose keys are locked', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'])
  const [locked, boris] = all
  const unlock = await locked.lockKeys()
  // A key store of its own lets this tab be unlocked while the first one stays locked.
  const tab = await locked.tab('tab', relay, new KeyStore())
  await tab.service.keys.coldKeys.unlock!(tab.avatar.id, 'tulip')
  tab.service.subscribeAndSyncChats([chat])

  const texts = ['Tea?', 'Or coffee?']
  // The first tab cannot send, so `sendOwnMessage` finds the keys locked and announces 'send' to
  // the unlocked tabs. Writing both texts at once also puts their order to the test.
  const written = await Promise.all(texts.map((text) => locked.say(chat, text)))
  await untilAllRead(chat, [locked, boris], texts)
  await until(async () => expect(await locked.db.pendingSends()).toEqual([]))

  await unlock()
  // Opening the keys makes the first tab retry its blocked chats. It must find that its messages
  // have left and clear them, which is why the frames are counted after this.
  await until(() => expect(locked.service.state.localOps.getPendingCount()).toBe(0))
  const sent = relay.frames.filter(({ dir, id }) => dir === 'in' && written.includes(id!))
  // Comparing the whole list catches a message sent twice as well as a wrong order.
  expect(sent.map(({ id }) => id)).toEqual(written)
})

test('counts an edit and a deletion as unsent until a relay accepts them, even after a reload', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  const relay = await testRelay()
  const anna = await ChatClient.named('anna', relay)
  const chat = await anna.create()
  const [draft, oops, kept] = [
    await anna.say(chat, 'draft'),
    await anna.say(chat, 'oops'),
    await anna.say(chat, 'kept'),
  ]
  // The three messages themselves must be accepted first, so that what counts as unsent later can
  // be just the edits and the deletion.
  await until(async () => expect(await anna.db.pendingSends()).toEqual([]))
  // `has` is handed over without its object and also gets the index and the array from `map`, so
  // it must work without `this` and ignore extra arguments.
  const areUnsent = ({ service }: ChatClient) =>
    [draft, oops, kept].map(service.state.unsentChanges.has)

  const acknowledge = relay.rule({ client: 'anna', type: 'ack' }, 'drop')
  await anna.service.editMessage(draft, 'better')
  await anna.service.editMessage(draft, 'final')
  await anna.service.deleteMessage(oops)
  // 'kept' was not changed and serves as the control: a check that called everything unsent would
  // fail on it.
  expect(areUnsent(anna)).toEqual([true, true, false])
  const again = await anna.restart()
  expect(areUnsent(again)).toEqual([true, true, false])
  acknowledge()
  // With acknowledgements let through again, a new connection gives the edits and the deletion
  // another chance to be accepted.
  relay.client('anna').cut()
  await until(() => expect(areUnsent(again)).toEqual([false, false, false]))
})

test('announces a file together with its message if the page was closed before the connection came back', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  const relay = await testRelay()
  const anna = await ChatClient.named('anna', relay)
  const chat = await anna.create()
  relay.client('anna').cut({ outMs: 60_000 })
  await until(() => expect(anna.service.wsAdapter.isConnected()).toBe(false))
  await anna.service.sendFile(randomFile(1000), { chatId: chat })
  await until(async () => expect(await anna.db.pendingSends()).toHaveLength(1))
  relay.client('anna').cut({ outMs: 0 })

  const again = await anna.restart()
  await until(async () => expect(await again.db.pendingSends()).toEqual([]))
  const [announcement] = await again.db.eventsOfTypes(chat, ['FA'])
  // A row in Anna's own log does not prove that the announcement left, so the relay must have seen
  // a frame with its id.
  await relay.seen({ client: 'anna', dir: 'in', id: announcement!.id })
})

test('resends a pool’s pending messages from before a reload, skipping those already queued', async () => {
  const anna = await Writer.named('anna')
  const { service, relay, db } = anna
  const { localOps } = service.state
  const [here, elsewhere] = [await anna.chat('basic'), await anna.chat('none')]
  for (const chat of [here, here, elsewhere]) await service.sendMessage('Tea?', chat)
  // Keeps the first two envelopes and empties the list, so that `relay.sent` afterwards holds
  // nothing but what is sent again.
  const [first, second] = relay.sent.splice(0)
  await until(async () => expect(await db.pendingSends()).toHaveLength(3))
  // Imitates a reload: the pending work in memory is forgotten and then read back from the
  // database.
  localOps.clearPending()
  await localOps.rehydratePending(db)

  const router = service.wsAdapter.getPoolRouter()
  vi.spyOn(router, 'getPoolIdForChat').mockImplementation((chat) => (chat === here ? 'tea' : 'x'))
  // Of three waiting messages, the one in `elsewhere` belongs to pool 'x' and this one counts as
  // under way, which leaves the first. The state must survive the `rehydratePending` call inside
  // `resendPendingForPool`.
  localOps.setEnvelopeState(second!.id, 'queued')
  await service.resendPendingForPool('tea')
  // The envelope must equal the one sent before the reload, so a message that is tried again keeps
  // its id and content.
  expect(relay.sent).toEqual([first])
})
