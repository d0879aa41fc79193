/*
 * Each test lets one client build up a chat's history while the relay withholds it from another,
 * then checks that both end up with the same members or timeline. In most tests a rule on the
 * relay drops envelopes for the client under test, and the rows of Anna's log are handed to it in
 * a chosen order. They go in either as live transports through `ingestTransport` or as history
 * through `sync`. The rule has to be in place before the events that should be missed happen, and
 * events are picked from the sorted log by type and position, so the setup steps must finish one
 * after the other.
 */
import { expect, it, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { groupOf } from '@test/support/chat/group'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import type { TransportEnvelope } from '@/protocol/types'
import type { RawEventRow } from '@/storage/schema'

const OPEN = { encryptionMode: 'basic', inviteMode: 'open' } as const

/**
 * Polls, because members change only after events have travelled through the relay and been
 * applied. Many tests also use it as a barrier before the next action, so that events are written
 * in a known order.
 */
const hasMembers = (client: ChatClient, chat: string, count: number) =>
  until(async () => expect(await client.members(chat)).toHaveLength(count))

/**
 * Type and id together make the comparison strict: two clients agree only if they show the same
 * events, joins and departures included, in the same order.
 */
const linesOf = async ({ db }: ChatClient, chat: string) =>
  (await db.getChatMessages(chat)).map(({ id, type }) => `${type} ${id}`)

/** Hands a client events from another one's log, as a history response would. */
async function sync({ db, service }: ChatClient, chat: string, rows: readonly RawEventRow[]) {
  // The rows are made to look as if they had just come in: the sender's own `isOwn` flag is left
  // out, and `materialized` is false, or the other client's progress would count as done here.
  // Only what `logRawEventsIfAbsent` returns is passed on to be handled.
  const received: RawEventRow[] = []
  for (const { isOwn: _, ...row } of rows)
    received.push({ ...row, materialized: false, syncedAt: new Date() })
  await service.handleSyncedEvents(chat, await db.logRawEventsIfAbsent(received))
}

it('shows messages that arrive before their key, their sender’s join and the inviter’s join', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'gleb'], OPEN)
  const [anna, gleb] = all
  const boris = await ChatClient.named('boris', relay)
  const vera = await ChatClient.named('vera', relay)
  // Remembers what the log held before Gleb is cut off. Whatever has another id at the end is what
  // he missed.
  const known = new Set(await anna.db.rawEvents.toCollection().primaryKeys())

  relay.rule({ client: 'gleb', type: 'envelope' }, 'drop')
  await anna.admit(boris, chat)
  await boris.admit(vera, chat)
  await vera.say(chat, 'one')
  await until(async () => expect(await anna.messages(chat)).toHaveLength(1))
  await anna.service.rotateChatKey(chat, 'test')
  const version = async ({ service }: ChatClient) =>
    (await service.keys.chatKeys.getCurrentMetaKey(chat))?.version
  // Vera must hold the rotated key before she writes again. Otherwise "two" could go out under the
  // earlier key and would not depend on the rotation that reaches Gleb after it.
  await until(async () => expect(await version(vera)).toBe(await version(anna)))
  await vera.say(chat, 'two')
  await until(async () => expect(await anna.messages(chat)).toHaveLength(2))

  const rows = await anna.db.rawEvents.where({ chatId: chat }).sortBy('timestamp')
  // Newest first, so each event comes before the one it depends on: "two", the key rotation,
  // "one", Vera's join, Boris's join. The next check pins this order, since the test would prove
  // little if the log held anything else.
  const missed = rows.reverse().filter(({ id }) => !known.has(id))
  expect(missed.map(({ envelopeType }) => envelopeType)).toEqual(['M', 'CK', 'M', 'J', 'J'])
  for (const { envelope } of missed)
    await gleb.service.ingestTransport(JSON.parse(envelope) as TransportEnvelope, 'live')
  await until(async () => expect(await gleb.messages(chat)).toEqual(await anna.messages(chat)))
  expect(await gleb.members(chat)).toEqual(await anna.members(chat))
  // Equal messages alone would not show whether something is still held back, so the quarantine
  // has to be empty as well.
  expect(await gleb.service.quarantine.size()).toBe(0)
})

it('shows a post that arrives before its author has become a co-author', async () => {
  const relay = await testRelay()
  const channel = { ...OPEN, chatType: 'channel' } as const
  const { chat, all } = await groupOf(relay, ['anna', 'gleb', 'boris'], channel)
  const [anna, gleb, boris] = all
  const resume = relay.rule({ client: 'gleb', type: 'envelope' }, 'drop')
  await anna.service.announceInvitee(chat, { inviteeDid: boris.did, role: 'admin' })
  // Boris may post only once the invitation that makes him an admin has reached him, so the test
  // waits for it in his own log.
  await until(async () => expect(await boris.db.eventsOfTypes(chat, ['I'])).toHaveLength(1))
  await boris.say(chat, 'News')
  await until(async () => expect(await anna.messages(chat)).toHaveLength(1))
  resume()
  // The spy must be set before the events are handed over. It still calls the real method, so the
  // sync that the early post asks for does take place.
  const requestSync = vi.spyOn(gleb.service.sync!, 'requestSync')
  for (const type of ['M', 'I']) {
    const [event] = await anna.db.eventsOfTypes(chat, [type])
    await gleb.service.ingestTransport(JSON.parse(event!.envelope) as TransportEnvelope, 'live')
  }
  expect(requestSync).toHaveBeenCalledWith(chat)
  await until(async () => expect(await gleb.messages(chat)).toMatchObject([{ text: 'News' }]))
})

it('keeps a member removed when the removal arrives before their earlier rejoin', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'gleb', 'boris'], OPEN)
  const [anna, gleb, boris] = all
  relay.rule({ client: 'gleb', type: 'envelope' }, 'drop')
  await boris.service.leaveChat(chat)
  await hasMembers(anna, chat, 2)
  await anna.admit(boris, chat)
  await hasMembers(anna, chat, 3)
  await anna.service.removeParticipant(chat, boris.did)

  const events = await anna.db.rawEvents.where({ chatId: chat }).sortBy('timestamp')
  // Boris's first join is in the log too, from when the group was made. Searching from the end
  // picks his rejoin.
  const last = (type: string) => events.findLast(({ envelopeType }) => envelopeType === type)!
  for (const { envelope } of [last('L'), last('R'), last('J')])
    await gleb.service.ingestTransport(JSON.parse(envelope) as TransportEnvelope, 'live')
  // Gleb counts two members as soon as the leave is applied, so the count alone could pass before
  // the rejoin has been dealt with. Waiting for its mark in the log makes the count below
  // meaningful.
  await until(async () =>
    expect(await gleb.db.rawEvents.get(last('J').id)).toMatchObject({ materialized: true }),
  )
  await hasMembers(gleb, chat, 2)
})

it.each(['live', 'history'])(
  'tells of a removal and a return that arrive newest first (%s)',
  async (road) => {
    const relay = await testRelay()
    const { chat, all } = await groupOf(relay, ['anna', 'gleb'], OPEN)
    const [anna, gleb] = all
    const boris = await ChatClient.named('boris', relay)
    relay.rule({ client: 'gleb', type: 'envelope' }, 'drop')
    await anna.admit(boris, chat)
    await hasMembers(anna, chat, 3)
    await anna.service.removeParticipant(chat, boris.did)
    await anna.admit(boris, chat)
    await hasMembers(anna, chat, 3)

    const events = await anna.db.rawEvents.where({ chatId: chat }).sortBy('timestamp')
    // Each event found is cut out of the list, so the second "J" finds the join before the last
    // one. From J, R, CK, J this takes CK, the later J, R and then the earlier J: the rotation,
    // followed by the rest newest first.
    const [rotation, ...missed] = ['CK', 'J', 'R', 'J'].map((type) => {
      const at = events.findLastIndex(({ envelopeType }) => envelopeType === type)
      return events.splice(at, 1)[0]!
    })
    for (const row of [rotation!, ...missed])
      if (road === 'live')
        await gleb.service.ingestTransport(JSON.parse(row.envelope) as TransportEnvelope, 'live')
      else await sync(gleb, chat, [row])
    await until(async () => expect(await linesOf(gleb, chat)).toEqual(await linesOf(anna, chat)))
    await hasMembers(gleb, chat, 3)
  },
)

it('keeps an invited guest if the closing of the chat arrives after the inviter’s removal', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'gleb', 'boris'], OPEN)
  const [anna, gleb, boris] = all
  const vera = await ChatClient.named('vera', relay)
  const known = new Set(await anna.db.rawEvents.toCollection().primaryKeys())
  relay.rule({ client: 'gleb', type: 'envelope' }, 'drop')
  await anna.service.setChatInviteMode(chat, 'closed')
  await until(async () => expect((await boris.db.chats.get(chat))?.inviteMode).toBe('closed'))
  await boris.admit(vera, chat)
  // Four joins are those of Anna, Gleb, Boris and Vera. Anna must have Vera's before she removes
  // Boris, so that the removal is the later event.
  await until(async () => expect(await anna.db.eventsOfTypes(chat, ['J'])).toHaveLength(4))
  await anna.service.removeParticipant(chat, boris.did)

  const rows = await anna.db.rawEvents.where({ chatId: chat }).sortBy('timestamp')
  // Closing the chat was the first thing Gleb missed, so it leads the sorted rows. It is handed
  // over last, after Vera's join and the removal of Boris.
  const [closing, ...others] = rows.filter(({ id }) => !known.has(id))
  for (const { envelope } of [...others, closing!])
    await gleb.service.ingestTransport(JSON.parse(envelope) as TransportEnvelope, 'live')
  expect((await gleb.db.chats.get(chat))?.inviteMode).toBe('closed')
  expect(await gleb.members(chat)).toEqual(await anna.members(chat))
})

it('tells of a member’s return that arrives before they have left', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'gleb'], OPEN)
  const [anna, gleb] = all
  const boris = await ChatClient.named('boris', relay)
  relay.rule({ client: 'gleb', type: 'envelope' }, 'drop')
  for (let stay = 1; stay < 3; stay++) {
    await anna.admit(boris, chat)
    await hasMembers(anna, chat, 3)
    await boris.service.leaveChat(chat)
    await hasMembers(anna, chat, 2)
  }
  await anna.service.announceInvitee(chat, { inviteeDid: boris.did })
  await anna.admit(boris, chat)
  await until(async () => expect(await anna.db.eventsOfTypes(chat, ['J'])).toHaveLength(5))

  const events = await anna.db.rawEvents.where({ chatId: chat }).sortBy('timestamp')
  // The last six rows are two full stays, the invite and the final join: J, L, J, L, I, J. The
  // five joins awaited above are one each for Anna and Gleb and three for Boris.
  const [join, leave, secondJoin, secondLeave, invite, lastJoin] = events.slice(-6)
  // The invite reopens the seat, so the second departure no longer changes it.
  for (const { envelope } of [join!, leave!, invite!, secondJoin!, lastJoin!, secondLeave!])
    await gleb.service.ingestTransport(JSON.parse(envelope) as TransportEnvelope, 'live')
  await until(async () => expect(await linesOf(gleb, chat)).toEqual(await linesOf(anna, chat)))
})

it('tells a newcomer of each stay of a member who has left twice', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'], OPEN)
  const [anna, boris] = all
  await boris.service.leaveChat(chat)
  await hasMembers(anna, chat, 1)
  await anna.admit(boris, chat)
  await hasMembers(anna, chat, 2)
  await boris.service.leaveChat(chat)
  await hasMembers(anna, chat, 1)
  await anna.service.announceInvitee(chat, { inviteeDid: boris.did })
  await anna.admit(boris, chat)
  // One join is Anna's and three are Boris's. Vera is admitted only after the last of them, so she
  // was present for none of his stays.
  await until(async () => expect(await anna.db.eventsOfTypes(chat, ['J'])).toHaveLength(4))
  const vera = await ChatClient.named('vera', relay)
  await anna.admit(vera, chat)
  await hasMembers(vera, chat, 3)
  await until(async () => expect(await linesOf(vera, chat)).toEqual(await linesOf(anna, chat)))
})

it('tells of each stay of a member who has left three times, also if the latest one arrives first', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'gleb'], OPEN)
  const [anna, gleb] = all
  const boris = await ChatClient.named('boris', relay)
  relay.rule({ client: 'gleb', type: 'envelope' }, 'drop')
  for (const end of ['leaves', 'is removed', 'leaves']) {
    await anna.admit(boris, chat)
    await hasMembers(anna, chat, 3)
    if (end === 'leaves') await boris.service.leaveChat(chat)
    else await anna.service.removeParticipant(chat, boris.did)
    // As long as Boris does not know that he is out, he sends no new join.
    for (const client of [anna, boris]) await hasMembers(client, chat, 2)
  }
  const rows = await anna.db.rawEvents.where({ chatId: chat }).sortBy('timestamp')
  // Three stays give six rows: J, L, J, R, J, L. The slices below hand over the latest stay first,
  // while each join still precedes its own end.
  const stays = rows.filter(({ envelopeType }) => ['J', 'L', 'R'].includes(envelopeType)).slice(-6)
  const rotation = rows.findLast(({ envelopeType }) => envelopeType === 'CK')!
  for (const some of [[rotation], stays.slice(4), stays.slice(2, 4), stays.slice(0, 2)])
    await sync(gleb, chat, some)
  await until(async () => expect(await linesOf(gleb, chat)).toEqual(await linesOf(anna, chat)))
})

it('tells once of a member who was removed and left before she knew it, also if her return arrives first', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'gleb'], OPEN)
  const [anna, gleb] = all
  const vera = await ChatClient.named('vera', relay)
  relay.rule({ client: 'gleb', type: 'envelope' }, 'drop')
  await anna.admit(vera, chat)
  for (const client of [anna, vera]) await hasMembers(client, chat, 3)
  // Vera must not learn of her removal, or she would have no reason to leave. Her leave is then
  // read from her own log.
  const resume = relay.rule({ client: 'vera', type: 'envelope' }, 'drop')
  await anna.service.removeParticipant(chat, vera.did)
  await vera.service.leaveChat(chat)
  const leaves = await vera.db.eventsOfTypes(chat, ['L'])
  resume()
  await anna.admit(vera, chat)
  await hasMembers(anna, chat, 3)

  const rows = await anna.db.rawEvents.where({ chatId: chat }).sortBy('timestamp')
  const [rotation, removal] = ['CK', 'R'].map((type) =>
    rows.findLast(({ envelopeType }) => envelopeType === type)!,
  )
  const [join, comeback] = rows.filter(({ envelopeType }) => envelopeType === 'J').slice(-2)
  for (const some of [[rotation!], [comeback!], [join!, removal!, ...leaves]])
    await sync(gleb, chat, some)
  await until(async () => expect(await linesOf(gleb, chat)).toEqual(await linesOf(anna, chat)))
  // The lists would also be equal if both clients told of the leave, so its absence is checked
  // separately.
  expect((await linesOf(gleb, chat)).join()).not.toContain('leave')
})

it('seats whom a member has invited after a return that arrives later', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'gleb', 'boris'], OPEN)
  const [anna, gleb, boris] = all
  await boris.service.leaveChat(chat)
  await hasMembers(gleb, chat, 2)
  relay.rule({ client: 'gleb', type: 'envelope' }, 'drop')
  await anna.admit(boris, chat)
  await hasMembers(anna, chat, 3)
  // No client stands behind this DID. The invite alone takes a seat, which makes four members with
  // Anna, Gleb and Boris.
  await boris.service.announceInvitee(chat, { inviteeDid: 'did:kiv:vera' })
  await hasMembers(anna, chat, 4)

  const rows = await anna.db.rawEvents.where({ chatId: chat }).sortBy('timestamp')
  // The invite comes first, when Boris is still out for Gleb. His return must then seat two
  // people, himself and the invited one, to get from two members to four.
  for (const type of ['I', 'J'])
    await sync(gleb, chat, [rows.findLast(({ envelopeType }) => envelopeType === type)!])
  await hasMembers(gleb, chat, 4)
})

it.each([
  ['second leave', 'first leave', 'return'],
  ['second leave', 'return', 'first leave'],
  ['return', 'second leave', 'first leave'],
])('tells of both stays of a member if %s, %s and %s arrive in this order', async (...order) => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'gleb', 'vera'], OPEN)
  const [anna, gleb, vera] = all
  const boris = await ChatClient.named('boris', relay)
  for (const client of ['gleb', 'vera']) relay.rule({ client, type: 'envelope' }, 'drop')
  for (const text of ['one', 'two']) {
    await anna.admit(boris, chat)
    await hasMembers(anna, chat, 4)
    await boris.say(chat, text)
    await until(async () => expect((await anna.messages(chat)).at(-1)?.text).toBe(text))
    await boris.service.leaveChat(chat)
    for (const client of [anna, boris]) await hasMembers(client, chat, 3)
  }

  const rows = await anna.db.rawEvents.where({ chatId: chat }).sortBy('timestamp')
  // Each round leaves a join, a message and a leave, so the last six rows are J, M, L, J, M, L.
  const [join, one, firstLeave, rejoin, two, secondLeave] = rows.slice(-6)
  const late = new Map([
    ['first leave', firstLeave!],
    ['return', rejoin!],
    ['second leave', secondLeave!],
  ])
  // The first join and both messages come first, so "two" arrives before the return it was written
  // after. Only the other three events change places between the runs. Gleb gets every row live
  // and Vera gets it as history, which tries each order on both roads.
  for (const row of [join!, one!, two!, ...order.map((name) => late.get(name)!)]) {
    await gleb.service.ingestTransport(JSON.parse(row.envelope) as TransportEnvelope, 'live')
    await sync(vera, chat, [row])
  }
  for (const client of [gleb, vera]) {
    await until(async () => expect(await linesOf(client, chat)).toEqual(await linesOf(anna, chat)))
    await hasMembers(client, chat, 3)
  }
})
