/*
 * Runs several chat clients against one test relay and checks that what one of them does shows up
 * in the state and databases of the others. The first test follows a chat through messages,
 * signals and a removal; the second switches one client to another identity and sends the same
 * signals again. Effects that cross the relay are wrapped in until, because they arrive some time
 * after the sending call returns.
 */
import { expect, it } from 'vitest'
import { switchIdentity } from '@test/support/fakes/chat-ports'
import { ChatClient } from '@test/support/chat/chat-client'
import { makeIdentity } from '@test/support/identity'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'

const stateOf = ({ service }: ChatClient) => service.state

const textsAt = async (client: ChatClient, chat: string) =>
  (await client.messages(chat)).map(({ text }) => text)

it("tracks members, messages and signals from a chat's creation to a member's removal", async () => {
  const relay = await testRelay()
  const all = await Promise.all(
    ['anna', 'boris', 'vera'].map((name) => ChatClient.named(name, relay)),
  )
  const [anna, boris, vera] = all as [ChatClient, ChatClient, ChatClient]
  const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
  // Admits the guests one after the other, which matches the order anna, boris, vera that the
  // membership periods are expected to have at the end.
  for (const guest of [boris, vera]) await anna.admit(guest, chat)
  for (const each of all) await until(async () => expect(await each.members(chat)).toHaveLength(3))

  const tea = await anna.say(chat, 'Tea?')
  await boris.say(chat, 'With lemon')
  for (const each of all)
    await until(async () => expect(await textsAt(each, chat)).toEqual(['Tea?', 'With lemon']))
  // Checked once and without waiting, since by now every client, anna included, shows both
  // messages.
  expect(stateOf(anna).localOps.getPendingCount()).toBe(0)

  // Boris reads, reacts and types.
  const { readReceiptService, reactionService } = boris.service
  await boris.service.markChatAsRead(chat)
  await readReceiptService.sendSeen([tea], chat)
  await reactionService.addReaction(chat, tea, '🫖')
  stateOf(boris).activityService.sendActivity(chat, 'typing')
  // The three signals travel separately, so the whole block is tried again until all of them have
  // reached Anna.
  await until(async () => {
    const { receiptCache, activityService } = stateOf(anna)
    expect(receiptCache.getStatus(tea).readers).toMatchObject([{ did: boris.did }])
    expect(activityService.getActivities(chat)).toMatchObject([
      { senderDid: boris.did, senderName: 'boris', activity: 'typing' },
    ])
    expect(await anna.db.getReactionsForChat(chat)).toMatchObject([
      { emoji: '🫖', senderDid: boris.did },
    ])
  })
  // Needs no waiting: Boris reads his own cache after addReaction has finished. Passing his did is
  // what makes the reaction count as his.
  expect(stateOf(boris).reactionCache.getReactions(tea, boris.did)).toMatchObject([
    { senders: [{ did: boris.did, name: 'boris' }], isMine: true },
  ])
  expect(await boris.db.chats.get(chat)).toMatchObject({ unreadCount: 0 })
  expect(await boris.db.getReceiptsForChat(chat)).toMatchObject([{ senderName: 'boris' }])

  // Vera is removed. Her earlier message stays.
  await vera.say(chat, 'Me too')
  // Vera's message must have reached everyone before she is removed. Boris then goes from three
  // texts to four with the last one, which shows that hers was kept.
  for (const each of all) await until(async () => expect(await textsAt(each, chat)).toHaveLength(3))
  await anna.service.removeParticipant(chat, vera.did)
  await until(() =>
    expect(stateOf(boris).membershipCache.isFormerMember(chat, vera.did)).toBe(true),
  )
  await anna.say(chat, 'Only us')
  await until(async () => expect(await textsAt(boris, chat)).toHaveLength(4))
  const stays = await stateOf(boris).membershipPeriods.getPeriods(chat, boris.db)
  expect(stays.map(({ did, leftReason }) => [did, leftReason])).toEqual([
    [anna.did, undefined],
    [boris.did, undefined],
    [vera.did, 'removed'],
  ])
})

it('sends signals as the current identity after a switch', async () => {
  const relay = await testRelay()
  const anna = await ChatClient.named('anna', relay)
  const boris = await ChatClient.named('boris', relay)
  const { service } = boris
  const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
  await anna.admit(boris, chat)
  const tea = await anna.say(chat, 'Tea?')
  await until(async () => expect(await boris.messages(chat)).toHaveLength(1))
  // Runs once for each identity, with the same message and emoji, so that only the sender differs.
  const signal = async () => {
    await service.readReceiptService.sendSeen([tea], chat)
    await service.reactionService.addReaction(chat, tea, '🫖')
    await service.markChatAsRead(chat)
  }
  await signal()

  // The new identity lives in Boris's database and key store, so one client holds both.
  const bob = await makeIdentity(boris.db, 'bob', service.keys.keyStore)
  // The invitation comes before the switch, while the client still acts as Boris, who is already a
  // member.
  expect(await service.inviteOwnAvatar(chat, bob.id)).toMatchObject({ ok: true })
  await switchIdentity(service, bob)
  await service.ensureIntroduced(bob, chat)
  // Boris has read the chat, yet the position is 0 after the switch, because the new identity
  // starts with its own cursor.
  expect(stateOf(boris).readCursors.position(chat)).toBe(0)
  await signal()
  stateOf(boris).activityService.sendActivity(chat, 'typing')
  // Sorted on both sides, as the order of arrival does not matter. The exact comparison also fails
  // on a duplicate row.
  const both = [boris.did, bob.did].sort()
  const senders = (rows: readonly { senderDid: string }[]) =>
    rows.map(({ senderDid }) => senderDid).sort()
  await until(async () => {
    expect(senders(await anna.db.getReceiptsForChat(chat))).toEqual(both)
    expect(senders(await anna.db.getReactionsForChat(chat))).toEqual(both)
    // Typing was sent only after the switch, so only bob may appear.
    expect(senders(stateOf(anna).activityService.getActivities(chat))).toEqual([bob.did])
  })
  // Both cursors remain stored, one for each identity.
  const cursors = await boris.db.readCursors.toArray()
  expect(cursors.map(({ avatarDid }) => avatarDid).sort()).toEqual(both)
})
