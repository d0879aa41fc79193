/*
 * Checks that chat membership depends on the times of the events and not on the order in which
 * they arrive. The first test seals a short history with fixed times, feeds it to a new reader in
 * several orders, and compares the derived periods, the member list and the exit lines. The second
 * plays one such case through a relay: a member rejoins without having heard that the chat was
 * closed, and loses and regains the right to post as the missing events arrive.
 */
import { expect, it } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { groupOf } from '@test/support/chat/group'
import { HostileMember, inject } from '@test/support/chat/hostile'
import { invite, openInvitation, rejoin } from '@test/support/chat/joining'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'
import { sleep } from '@/base/sleep'
import * as build from '@/protocol/events/builders'
import { nowMicroseconds } from '@/protocol/time'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import { readOwnStanding } from './read-own-standing'

/**
 * Puts each item first in turn and permutes the others behind it, so three items give six orders.
 * Items are taken out by index, so equal ones would not be merged.
 */
const permutations = <Item>(items: readonly Item[]): Item[][] =>
  items.length < 2
    ? [[...items]]
    : items.flatMap((item, at) =>
        permutations(items.toSpliced(at, 1)).map((others) => [item, ...others]),
      )

/** Events of a chat in order of time, with the seconds in which Vera is a member. */
const STORIES = [
  { story: 'close join invite', stays: [[3]] },
  { story: 'invite join leave close join', stays: [[2, 3]] },
  { story: 'close invite join remove join', stays: [[3, 4]] },
  { story: 'join remove close invite join', stays: [[1, 2], [5]] },
  { story: 'invite join close leave join open join', stays: [[2, 4], [7]] },
  { story: 'invite join remove remove', stays: [[2, 3]] },
  { story: 'invite join remove leave', stays: [[2, 3]] },
  { story: 'join remove leave join', stays: [[1, 2], [4]] },
  { story: 'join remove remove join', stays: [[1, 2], [4]] },
  {
    story: 'join remove join remove',
    stays: [
      [1, 2],
      [3, 4],
    ],
  },
  { story: 'join remove join remove join', stays: [[1, 2], [3, 4], [5]] },
]

it.each(STORIES)('$story: Vera is a member in any order of arrival', async ({ story, stays }) => {
  const [anna, vera] = [await ChatClient.named('anna'), await ChatClient.named('vera')]
  const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
  const link = await invite(anna.service, anna.avatar, chat)
  await openInvitation(vera.service, vera.avatar, link)
  const { hotKeys, coldKeys } = vera.service.keys
  const key = (await hotKeys.publicKey(vera.avatar.id))!
  const didProof = await coldKeys.proveOwnership(vera.avatar.id, vera.did, key)
  const { inviteToken } = link
  // Each event is built once. A story that names it twice seals the same event again with another
  // time.
  const events: Record<string, [ChatClient, ProtocolEvent]> = {
    join: [vera, build.buildJoinEnvelope(vera.did, key, 'vera', { didProof, inviteToken })],
    leave: [vera, build.buildLeaveEnvelope(vera.did)],
    invite: [anna, build.buildInviteEnvelope(anna.did, vera.did)],
    remove: [anna, build.buildRemoveEnvelope(anna.did, vera.did)],
    close: [anna, build.buildAccessChangeEnvelope(anna.did, 'closed')],
    open: [anna, build.buildAccessChangeEnvelope(anna.did, 'open')],
  }
  const start = nowMicroseconds()
  const envelopes: TransportEnvelope[] = []
  for (const [at, name] of story.split(' ').entries()) {
    const [author, event] = events[name]!
    // The first event is at second 1, so the numbers in `stays` are positions in the story. In
    // `close join invite` the join at 2 is refused at first and counts from the invite at 3.
    const ts = start + (at + 1) * 1_000_000
    envelopes.push(await new HostileMember(author, chat).seal(event, { ts }))
  }

  // Only the last three events are shuffled, which gives six orders per story. Any earlier ones
  // are passed in order of time.
  for (const last of permutations(envelopes.slice(-3))) {
    // A new reader for each order, so that nothing learned from the previous one can help.
    const boris = await ChatClient.named('boris')
    await openInvitation(boris.service, boris.avatar, link)
    await inject(boris, ...envelopes.slice(0, -3), ...last)
    // Names the order for the failure messages. `indexOf` finds the position because the
    // permutations hold the same envelope objects.
    const order = last.map((envelope) => story.split(' ')[envelopes.indexOf(envelope)]).join(' ')
    // `until` ends at the first pass, so the pause lowers the risk of accepting a state that is
    // right only for a moment.
    await sleep(50)
    await until(async () => {
      const periods = await boris.service.state.membershipPeriods.getPeriods(chat, boris.db)
      const seconds = periods
        .filter(({ did }) => did === vera.did)
        .map(({ from, to }) => [from, to].flatMap((at) => (at ? (at - start) / 1e6 : [])))
      // A stay that has not ended has no `to` and yields a single number. In `invite join close
      // leave join open join` the result is [2, 4] and [7]: opening the chat at 6 does not revive
      // the join refused at 5.
      expect(
        seconds.map((stay) => stay.map(Math.floor)),
        order,
      ).toEqual(stays)
      const isMember = (await boris.members(chat)).some(({ did }) => did === vera.did)
      // A last stay with one number is still open, so Vera must be a member now.
      expect(isMember, order).toBe(stays.at(-1)!.length === 1)
      const lines = await boris.db.messagesView.where({ chatId: chat }).toArray()
      const exits = lines.filter(({ type }) => ['leave', 'participant_removed'].includes(type))
      // One line per finished stay: `invite join remove remove` must show one exit, not two.
      expect(exits, order).toHaveLength(stays.filter((stay) => stay.length === 2).length)
    })
  }
})

it('tells somebody who comes back by an old link that the chat was closed meanwhile', async () => {
  useVirtualTime()
  const relay = await testRelay()
  const closed = { encryptionMode: 'basic', inviteMode: 'closed' } as const
  const { chat, all } = await groupOf(relay, ['anna', 'vera'], closed)
  const [anna, vera] = all
  await anna.service.setChatInviteMode(chat, 'open')
  await until(async () => expect((await vera.db.chats.get(chat))?.inviteMode).toBe('open'))
  const link = await invite(anna.service, anna.avatar, chat)
  await vera.service.leaveChat(chat)
  await until(async () => expect(await anna.members(chat)).toHaveLength(1))
  // From here on Vera does not learn of changes, so her client still believes that the chat is
  // open when she rejoins.
  const resume = relay.rule({ client: 'vera', type: 'envelope' }, 'drop')
  await anna.service.setChatInviteMode(chat, 'closed')
  await rejoin(vera.service, vera.avatar, link)
  const standing = () => readOwnStanding(vera, chat, vera.did)
  // Her client judges the join by the mode it knows and counts her as a member.
  await until(async () => expect(await standing()).toMatchObject({ kind: 'member' }))

  resume()
  // With the closing known, her join turns out to be later than it, and she may only read.
  await until(async () =>
    expect(await standing()).toMatchObject({ kind: 'reader', mayPost: false }),
  )
  expect(await anna.members(chat)).toHaveLength(1)
  // The invite makes the waiting join valid, as in the story `close join invite`. Vera does not
  // join again.
  await anna.service.announceInvitee(chat, { inviteeDid: vera.did })
  await until(async () => expect(await standing()).toMatchObject({ kind: 'member', mayPost: true }))
  for (const each of all) await until(async () => expect(await each.members(chat)).toHaveLength(2))
})
