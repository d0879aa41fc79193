/*
 * Checks that clients end up with the same view of a chat however its events reach them. The first
 * test builds a long history in a chat with an old-style genesis, then adds a new member and a
 * second device and compares them with those who were there before. The second test delivers
 * events backwards, to one client as live transport and to another through the sync path. Both
 * take Anna's view as the reference and poll with `until`, because clients process events
 * asynchronously.
 */
import { expect, it, vi } from 'vitest'
import { SharedAccount } from '@test/support/fakes/account'
import { ChatClient } from '@test/support/chat/chat-client'
import { writeUnsentMessages } from '@test/support/chat/unsent-messages'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { rotateOwnHotKey } from '@/keys/identity/hot-key-rotation'
import { genesisBuilder } from '@/protocol/events/genesis'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'

/** Rotates a client's hot key and announces it in its chats. */
async function changeHotKey({ service, avatar, db }: ChatClient): Promise<void> {
  const { coldKeys: cold, hotKeys: hot, avatarKeys, hotKeyPending, keyStore: store } = service.keys
  // Reports the hot key as published without doing anything, so the rotation can go on without a
  // real personal state.
  const personalState = () => ({ publishHotKey: async () => true })
  const deps = { db, cold, hot, store, personalState }
  await rotateOwnHotKey(avatar, service.publishHotKeyRotation, undefined, {
    ...deps,
    publicKeys: avatarKeys,
    pending: hotKeyPending,
  })
}

type Sign = (event: ProtocolEvent) => Promise<string>

/** Creates a legacy chat whose genesis has no invite mode. */
async function foundOldChat(founder: ChatClient): Promise<string> {
  // The original has to be bound before the spy replaces it. Calling `genesisBuilder.create`
  // inside the mock would call the mock again without end.
  const create = genesisBuilder.create.bind(genesisBuilder)
  const openly = vi.spyOn(genesisBuilder, 'create')
  openly.mockImplementation(async (parameters, sign) => {
    // The builder's signature was made with the invite mode in place. Once `im` is dropped, the
    // old `sig` has to go too, and the remaining fields are signed anew.
    const { im: _, sig: __, ...unsigned } = (await create(parameters, sign)).genesis
    const sig = await (sign as Sign)(unsigned as ProtocolEvent)
    // The suffix derives from the signature, so the new signature needs a new suffix, and the chat
    // id has to end in that same suffix.
    const cryptoSuffix = await genesisBuilder.computeCryptoSuffix(sig)
    return { genesis: { ...unsigned, sig }, cryptoSuffix, chatId: `dev:tea:${cryptoSuffix}` }
  })
  const chat = await founder.create({ encryptionMode: 'basic', inviteMode: 'closed' })
  openly.mockRestore()
  return chat
}

it('syncs the full history, including key rotations and removals, to a new device and a new member', async () => {
  const relay = await testRelay()
  const account = new SharedAccount()
  const anna = await ChatClient.named('anna', relay, { account: account.device() })
  const names = ['boris', 'vera', 'gleb', 'dora']
  const others = await Promise.all(names.map((name) => ChatClient.named(name, relay)))
  const [boris, vera, gleb, dora] = others as [ChatClient, ChatClient, ChatClient, ChatClient]
  const chat = await foundOldChat(anna)
  await anna.service.sendClassDeclaration(chat, { im: 'closed' }, [])
  await until(async () => expect(await anna.members(chat)).toHaveLength(1))
  await changeHotKey(anna)

  // Waiting until Anna holds a message before the next step keeps the order of the history fixed.
  const hear = (text: string) =>
    until(async () =>
      expect(await anna.messages(chat)).toContainEqual(expect.objectContaining({ text })),
    )
  for (const guest of [boris, vera, gleb]) {
    await anna.admit(guest, chat)
    await guest.say(chat, `I am ${guest.avatar.name}`)
    await hear(`I am ${guest.avatar.name}`)
  }
  await until(async () => expect(await boris.members(chat)).toHaveLength(4))
  await changeHotKey(boris)
  const second = await boris.say(chat, 'with my new key')
  await hear('with my new key')
  await vera.service.leaveChat(chat)
  await until(async () => expect(await anna.members(chat)).toHaveLength(3))
  await anna.service.removeParticipant(chat, gleb.did)
  // Gleb is already removed, so this message must not show up for the others. Its id is kept
  // because a client may still hold the raw event as pending, which the comparison below has to
  // ignore.
  const unheard = await gleb.say(chat, 'I am still here')
  await boris.service.reactionService.addReaction(chat, second, '🦊')
  const [first] = await boris.messages(chat)
  await boris.service.readReceiptService.sendSeen([first!.id], chat)
  await anna.service.editMessage(await anna.say(chat, 'draft'), 'final')
  await anna.service.deleteMessage(await anna.say(chat, 'secret'))
  await writeUnsentMessages(anna.service, chat, 250)

  await anna.admit(dora, chat)
  const tablet = await anna.device('tablet', relay, { account: account.device() })
  const rotate = vi.spyOn(tablet.service, 'rotateChatKey')
  await boris.say(chat, 'live')
  const all = [anna, boris, dora, tablet]
  const seenBy = async ({ db, messages, members }: ChatClient) => ({
    messages: await messages(chat),
    members: await members(chat),
    reactions: (await db.getReactionsForChat(chat)).map(({ messageId }) => messageId),
    receipts: (await db.readReceiptsView.toArray()).map(({ messageId }) => messageId),
    left: (await db.pendingRawEvents(chat)).filter(({ id }) => id !== unheard),
  })
  // Anna's view is read again on each try, since she may still be receiving events herself. Her
  // reactions, receipts and leftovers are replaced by fixed values, and she is in `all` too, so
  // she is also held to them.
  await until(async () => {
    const expected = {
      ...(await seenBy(anna)),
      reactions: [second],
      receipts: [first!.id],
      left: [],
    }
    // Three greetings, "with my new key", "final", 250 unsent messages and "live" make 256. The
    // deleted "secret" and Gleb's late message do not count. Without this check, clients that all
    // lack the same messages would pass.
    expect(expected.messages).toHaveLength(256)
    for (const client of all) expect(await seenBy(client)).toEqual(expected)
  })
  // The tablet must find the key rotation settled without having called `rotateChatKey` itself
  // since the spy was set.
  expect(await tablet.service.settleKeyRotation(chat)).toBe('rotated')
  expect(rotate).not.toHaveBeenCalled()
})

it.each([
  ['an open channel', 'channel', 'none'],
  ['a basic group', 'group', 'basic'],
  ['an end-to-end encrypted group', 'group', 'enhanced'],
] as const)(
  'applies edits, deletions and reactions that arrive before their message in %s',
  async (_, chatType, encryptionMode) => {
    const relay = await testRelay()
    const names = ['anna', 'boris', 'vera']
    const all = await Promise.all(names.map((name) => ChatClient.named(name, relay)))
    const [anna, boris, vera] = all as [ChatClient, ChatClient, ChatClient]
    const chat = await anna.create({ chatType, encryptionMode, inviteMode: 'open' })
    for (const guest of [boris, vera]) await anna.admit(guest, chat)
    for (const each of all)
      await until(async () => expect(await each.members(chat)).toHaveLength(3))

    const { service, db } = anna
    // Keeps the live envelopes from Boris and Vera, so the events reach them only in the order
    // that the loop below chooses.
    for (const client of ['boris', 'vera']) relay.rule({ client, type: 'envelope' }, 'drop')
    const start = await db.rawEvents.count()
    const [edited, deleted, liked] = [
      await anna.say(chat, 'before'),
      await anna.say(chat, 'secret'),
      await anna.say(chat, 'tea'),
    ]
    await service.editMessage(edited, 'after')
    await service.deleteMessage(deleted)
    await service.reactionService.addReaction(chat, liked, '🫖')
    // Three messages, one edit, one deletion and one reaction make six raw events.
    await until(async () => expect(await db.rawEvents.count()).toBe(start + 6))

    const rows = (await db.rawEvents.where({ chatId: chat }).sortBy('timestamp')).slice(-6)
    // Going from newest to oldest delivers the reaction, the deletion and the edit before "tea",
    // "secret" and "before", so each change has to wait for its message.
    for (const row of rows.reverse()) {
      await boris.service.ingestTransport(JSON.parse(row.envelope) as TransportEnvelope, 'live')
      // Anna's row may already be marked as materialized. Vera has not applied the event, so her
      // copy starts with the flag cleared.
      const copy = { ...row, materialized: false }
      await vera.service.handleSyncedEvents(chat, await vera.db.logRawEventsIfAbsent([copy]))
    }
    const expected = await anna.messages(chat)
    expect(expected.map(({ text }) => text)).toEqual(['after', 'tea'])
    for (const each of [boris, vera]) {
      expect(await each.messages(chat)).toEqual(expected)
      expect(await each.db.getReactionsForChat(chat)).toMatchObject([{ messageId: liked }])
    }
  },
)
