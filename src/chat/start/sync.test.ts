/*
 * Runs several complete chat clients against a test relay and checks that their messages and
 * member lists converge through sync. A typical case builds a chat, makes a client miss something
 * by cutting its connection or setting a relay rule, then polls until the clients agree. Other
 * cases check the limits of sync: who gets answers, which identity speaks, and how old a stored
 * message may be. The order of steps matters: a rule has to stay in force until the relay has
 * handled the frames it is meant for, and a frame position is noted before the action whose
 * traffic is examined.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { switchIdentity } from '@test/support/fakes/chat-ports'
import type { Relay } from '@dev/relay/relay'
import { ChatClient } from '@test/support/chat/chat-client'
import { untilQuiet } from '@test/support/chat/group'
import { makeIdentity } from '@test/support/identity'
import { invite, join } from '@test/support/chat/joining'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'
import { sleep } from '@/base/sleep'
import type { ProtocolEvent } from '@/protocol/types'
import { newChatRow } from '@/storage/new-chat-row'
import { readOwnStanding } from '../membership/read-own-standing'

beforeEach(useVirtualTime)

/** Waits until all clients show the same `count` messages. */
const agree = (chat: string, clients: readonly ChatClient[], count: number) =>
  until(async () => {
    // Equal counts could still hide different messages, so the lists are compared in full,
    // including their order.
    const [first, ...others] = await Promise.all(clients.map((client) => client.messages(chat)))
    expect(first).toHaveLength(count)
    for (const list of others) expect(list).toEqual(first)
  })

const DAY = 24 * 3600 * 1000

/**
 * Creates the named clients in a closed chat founded by the first. The relay replays nothing, so
 * history must come from sync.
 */
async function people(relay: Relay, ...names: string[]) {
  const all = await Promise.all(names.map((name) => ChatClient.named(name, relay)))
  const [founder, ...guests] = all as [ChatClient, ...ChatClient[]]
  const chat = await founder.create({ encryptionMode: 'basic', inviteMode: 'closed' })
  await founder.say(chat, 'before you came')
  for (const guest of guests) await founder.admit(guest, chat)
  // The message was sent before any guest was admitted, so a count of 1 at each client shows that
  // sync has already worked once.
  await agree(chat, all, 1)
  return { chat, all }
}

describe('sync of messages missed in an idle chat', () => {
  it('fetches them after a reconnect, even after repeated disconnects', async () => {
    const relay = await testRelay()
    const { chat, all } = await people(relay, 'anna', 'boris', 'vera')
    const [anna, boris, vera] = all as [ChatClient, ChatClient, ChatClient]
    for (let times = 0; times < 3; times++) {
      // Earlier frames already contain a `subscribed` for vera, which would end the wait below
      // before she had reconnected.
      const start = relay.frames.length
      relay.client('vera').cut({ abrupt: true })
      const subscribed = expect.objectContaining({ client: 'vera', type: 'subscribed' })
      await until(() => expect(relay.frames.slice(start)).toContainEqual(subscribed))
      await untilQuiet(relay)
    }
    // Clears the unread count, so that the 2 expected below stands for 'one' and 'two' alone. The
    // total of 3 also includes the message from `people`.
    await vera.service.markChatAsRead(chat)
    relay.client('vera').cut({ abrupt: true, outMs: 1500 })
    await anna.say(chat, 'one')
    await boris.say(chat, 'two')
    await agree(chat, all, 3)
    await until(async () => expect(await vera.db.chats.get(chat)).toMatchObject({ unreadCount: 2 }))
  })

  it('fetches them after failing over to another relay', async () => {
    const relay = await testRelay()
    await testRelay({ beside: relay.url })
    const { chat, all } = await people(relay, 'anna', 'boris')
    const [anna, boris] = all as [ChatClient, ChatClient]
    for (const { service } of all) service.wsAdapter.getPoolRouter().requestPeersFromAll()
    // Boris has to have the other relay in his cache before the first one stops, or he would not
    // know where else to connect.
    await until(async () => expect(await boris.db.getCachedPeers()).toHaveLength(1))
    await boris.service.markChatAsRead(chat)
    // The absence is long enough to span both messages and the stop of the first relay, so 'one'
    // has to reach him through sync on the other relay.
    relay.client('boris').cut({ abrupt: true, outMs: 600_000 })
    await anna.say(chat, 'one')
    await relay.stop()
    await anna.say(chat, 'two')
    await agree(chat, all, 3)
    await until(async () =>
      expect(await boris.db.chats.get(chat)).toMatchObject({ unreadCount: 2 }),
    )
  })
})

it('keeps a rejoined member active when their earlier leave event arrives last', async () => {
  const relay = await testRelay()
  const all = await Promise.all(['anna', 'boris'].map((name) => ChatClient.named(name, relay)))
  const [anna, boris] = all as [ChatClient, ChatClient]
  const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
  await anna.admit(boris, chat)
  for (const each of all) await until(async () => expect(await each.members(chat)).toHaveLength(2))
  const stop = relay.rule({ client: 'anna', type: 'envelope' }, 'drop')
  await boris.service.leaveChat(chat)
  const leave = await boris.db.firstEventOfType(chat, 'L')
  // The ack shows that the relay has handled the leave event while the rule was in force. Lifting
  // the rule sooner could let the event through to anna.
  await relay.seen({ client: 'boris', type: 'ack', id: leave!.id })
  stop()

  const { inviteToken, inviterDid } = await invite(anna.service, anna.avatar, chat)
  await boris.db.reviveChat(chat, { participantAvatarId: boris.avatar.id })
  await boris.db.chats.update(chat, { inviteToken, inviterDid })
  await boris.service.ensureIntroduced(boris.avatar, chat)
  await boris.say(chat, 'here I am again')
  // Nothing was said before boris left, so the count is 1. Anna has his new message at this point,
  // which puts the rejoin before the late leave event.
  await agree(chat, all, 1)
  await boris.service.opening.requestSync(chat, { byHand: true })
  // Anna now holds the old leave event as well. If membership followed the order of arrival, boris
  // would drop out here and the checks below would fail.
  await until(async () => expect(await anna.db.rawEvents.get(leave!.id)).toBeDefined())
  await boris.say(chat, 'did you miss me?')
  await agree(chat, all, 2)
  for (const each of all) await until(async () => expect(await each.members(chat)).toHaveLength(2))
})

it('shows newcomers whom a member had invited before she was removed', async () => {
  const relay = await testRelay()
  const { chat, all } = await people(relay, 'anna', 'boris')
  const [anna, boris] = all as [ChatClient, ChatClient]
  const [vera, olga] = [
    await ChatClient.named('vera', relay),
    await ChatClient.named('olga', relay),
  ]
  await boris.admit(vera, chat)
  await agree(chat, [anna, vera], 1)
  await vera.say(chat, 'Boris brought me')
  await agree(chat, [anna, vera], 2)
  await anna.service.removeParticipant(chat, boris.did)
  await anna.admit(olga, chat)
  // Olga builds her view from history after boris has been removed. If his invitation were judged
  // by his present standing, vera would be missing, and her message with her, leaving 1 instead of
  // 2.
  await agree(chat, [anna, vera, olga], 2)
  expect(await olga.members(chat)).toEqual(await anna.members(chat))
})

it('shows newcomers whom a channel’s co-author had invited and removed before he lost that right', async () => {
  const relay = await testRelay()
  const named = (name: string) => ChatClient.named(name, relay)
  const [anna, boris, clara] = [await named('anna'), await named('boris'), await named('clara')]
  const [vera, olga] = [await named('vera'), await named('olga')]
  const creation = { chatType: 'channel', encryptionMode: 'basic', inviteMode: 'closed' } as const
  const chat = await anna.create(creation)
  const membersAre = (...expected: string[]) =>
    until(async () => {
      const members = await Promise.all([anna, boris].map((client) => client.members(chat)))
      // The names are sorted before the comparison, so callers must pass them in alphabetical
      // order.
      for (const list of members) expect(list.map(({ name }) => name).sort()).toEqual(expected)
    })
  const giveRole = async (role: string) => {
    await anna.service.announceInvitee(chat, { inviteeDid: boris.did, role })
    // The right is read from boris's own database, because he must have learned of a new role
    // before he acts on it.
    const mayPost = async () => (await readOwnStanding(boris, chat, boris.did)).mayPost
    await until(async () => expect(await mayPost()).toBe(role === 'admin'))
  }

  for (const guest of [boris, clara]) await anna.admit(guest, chat)
  await membersAre('anna', 'boris', 'clara')
  await giveRole('admin')
  await boris.admit(vera, chat)
  await membersAre('anna', 'boris', 'clara', 'vera')
  await boris.service.removeParticipant(chat, clara.did)
  await membersAre('anna', 'boris', 'vera')
  await giveRole('member')
  // Lets the demotion spread first, so that olga joins a chat in which boris is already an
  // ordinary member again.
  await untilQuiet(relay)
  await anna.admit(olga, chat)
  // Both things that boris did as admin still hold: vera stays in and clara stays out.
  await membersAre('anna', 'boris', 'olga', 'vera')
  await until(async () => expect(await olga.members(chat)).toEqual(await anna.members(chat)))
})

describe('history of a closed chat', () => {
  /**
   * Returns the clients that sent sync requests ('q') or responses ('r') from frame index `start`
   * on.
   */
  const senders = (relay: Relay, cl: 'q' | 'r', start: number) =>
    relay.frames
      .slice(start)
      .filter(({ dir, text }) => dir === 'in' && text.includes(`"cl":"${cl}"`))
      .map(({ client }) => client)

  function ignoreSyncFrames(receiver: ChatClient, sender: ChatClient) {
    // The handler is bound before the spy replaces it, since the wrapper still passes on the
    // events of all other senders.
    const sync = receiver.service.sync!
    const handle = sync.handleSyncEnvelope.bind(sync)
    return vi.spyOn(sync, 'handleSyncEnvelope').mockImplementation(async (chatId, event) => {
      if (event.S !== sender.did) await handle(chatId, event)
    })
  }

  it('is served to members and those who left, but not to strangers or removed members', async () => {
    const relay = await testRelay()
    const { chat, all } = await people(relay, 'anna', 'boris', 'vera')
    const [anna, boris, vera] = all as [ChatClient, ChatClient, ChatClient]
    await anna.service.removeParticipant(chat, vera.did)
    await until(async () => expect(await boris.members(chat)).toHaveLength(2))

    // A stranger who obtained the chat keys and the removed member both request history.
    const stranger = await ChatClient.named('stranger', relay)
    const { keys, classHint } = await invite(anna.service, anna.avatar, chat)
    // With the keys in hand, the stranger differs from a member only in not being on the member
    // list, so that is what has to decide whether an answer is sent.
    await stranger.service.keys.chatKeys.importDualKeys(chat, keys!.metaKey, keys!.contentKey)
    await stranger.db.chats.put(newChatRow(chat, { classHint }))
    // A response to another member would look the same at the relay.
    const spies = [ignoreSyncFrames(anna, boris), ignoreSyncFrames(boris, anna)]
    // Traffic caused by the removal has to die down first, or its responses would be counted from
    // `start` on.
    await untilQuiet(relay)
    const start = relay.frames.length
    stranger.service.subscribeAndSyncChats([chat])
    await vera.service.opening.requestSync(chat, { byHand: true })
    await until(() =>
      expect(senders(relay, 'q', start)).toEqual(expect.arrayContaining(['stranger', 'vera'])),
    )
    // The requests have been sent by now. An answer needs time to turn up before its absence means
    // anything.
    await sleep(3000)
    // No member responds to them. The removed member may still respond to the stranger.
    expect(senders(relay, 'r', start).filter((name) => name !== 'vera')).toEqual([])
    // Anna ignores boris's sync frames while the spies are in place, so she could not answer his
    // request below.
    for (const spy of spies) spy.mockRestore()

    // Unlike vera, boris goes of his own accord, and his later request must still be answered.
    await boris.service.leaveChat(chat)
    await until(async () => expect(await anna.members(chat)).toHaveLength(1))
    const later = relay.frames.length
    await boris.service.opening.requestSync(chat, { byHand: true })
    await until(() => expect(senders(relay, 'r', later)).toContain('anna'))
  })
})

it('syncs each chat as its own participating identity, never revealing the device’s other identity', async () => {
  const relay = await testRelay()
  const { chat, all } = await people(relay, 'anna', 'boris')
  const [anna, boris] = all as [ChatClient, ChatClient]
  const { service, db } = boris
  const other = await makeIdentity(db, 'other boris', service.keys.keyStore)
  // The same device takes part in the first chat as boris and in this one as `other`, so each chat
  // has exactly one sender that may appear in its sync.
  const second = await anna.create({ encryptionMode: 'basic', inviteMode: 'closed' })
  await anna.say(second, 'hello, other one')
  await join(service, other, await invite(anna.service, anna.avatar, second, other.did))
  await until(async () => expect(await boris.messages(second)).toHaveLength(1))

  const heard: [string, string][] = []
  const sync = anna.service.sync!
  const handleSyncEnvelope = sync.handleSyncEnvelope.bind(sync)
  sync.handleSyncEnvelope = (chatId: string, event: ProtocolEvent) => {
    // Anna's own events are left out. What remains shows under which identity the device spoke in
    // each chat.
    if (event.S !== anna.did) heard.push([chatId, event.S])
    return handleSyncEnvelope(chatId, event)
  }
  // Both chats miss a message in each round, so one of them has to catch up for the identity that
  // is not on screen.
  for (const avatar of [boris.avatar, other]) {
    await switchIdentity(service, avatar)
    relay.client('boris').cut({ abrupt: true, outMs: 1000 })
    for (const id of [chat, second]) await anna.say(id, `while ${avatar.name} is on screen`)
    await until(async () => {
      for (const id of [chat, second])
        expect(await boris.messages(id)).toHaveLength((await anna.messages(id)).length)
    })
  }
  const names = new Map([
    [chat, boris.did],
    [second, other.did],
  ])
  // Without this check the loop below would pass on an empty list.
  expect(heard.length).toBeGreaterThan(0)
  for (const [chatId, sender] of heard) expect(sender).toBe(names.get(chatId))
})

it('recovers envelopes that the relay evicted from other members', async () => {
  const relay = await testRelay()
  const { chat, all } = await people(relay, 'anna', 'boris')
  const [anna, boris] = all as [ChatClient, ChatClient]
  await untilQuiet(relay)
  const stop = relay.rule({ client: 'boris', type: 'envelope', chat }, 'evict')
  for (let each = 0; each < 6; each++) {
    const id = await anna.say(chat, `lost ${each}`)
    // Waiting for each ack keeps the rule in force until the relay has handled all six messages.
    await relay.seen({ client: 'anna', type: 'ack', id })
  }
  stop()
  await anna.say(chat, 'arrives')
  // These two are the message from `people` and 'arrives'. The six in between are still missing
  // when the relay reports the eviction, after which the count must reach 1 + 6 + 1 = 8.
  await until(async () => expect(await boris.messages(chat)).toHaveLength(2))
  relay.client('boris').tellEvicted(3)
  await agree(chat, all, 8)
})

it('stores no messages older than the retention horizon, even if members offer them', async () => {
  const relay = await testRelay()
  const { chat, all } = await people(relay, 'anna', 'boris')
  const [anna, boris] = all as [ChatClient, ChatClient]
  await boris.say(chat, 'a hundred days ago')
  await agree(chat, all, 2)
  const now = Date.now() + 100 * DAY
  // The first two messages are now 100 days old, well beyond the 30-day horizon set below, while
  // 'today' lies within it.
  vi.setSystemTime(now)
  await anna.say(chat, 'today')
  await agree(chat, all, 3)
  vi.setSystemTime(now + 60_000)

  const vera = await ChatClient.named('vera', relay)
  // Holds back envelopes to vera until her horizon is in effect, since old messages that came
  // sooner could be stored before there was a limit to apply.
  const stop = relay.rule({ client: 'vera', type: 'envelope' }, 'drop')
  await anna.admit(vera, chat)
  await vera.db.chats.update(chat, { retention: { horizonDays: 30 } })
  await until(() => expect(vera.db.horizonMsOfChat?.(chat)).toBeGreaterThan(0))
  stop()
  // Anna and boris start a sync too, so that old messages may be offered to vera in exchanges that
  // she did not begin.
  for (const client of [vera, ...all]) {
    await client.service.opening.requestSync(chat, { byHand: true })
    await untilQuiet(relay)
  }
  // The memberships of anna and boris are as old as the refused messages, yet they must survive:
  // the horizon may cut messages but not the member list.
  await until(async () => expect(await vera.members(chat)).toEqual(await anna.members(chat)))
  expect((await vera.messages(chat)).map(({ text }) => text)).toEqual(['today'])
  // The raw log is checked as well, because a message missing from the visible list could still
  // have been stored. Events of other streams, such as membership, are left out of the count.
  const log = await vera.db.rawEvents.where({ chatId: chat }).toArray()
  expect(log.filter(({ streamType }) => streamType === 'messages')).toHaveLength(1)
})
