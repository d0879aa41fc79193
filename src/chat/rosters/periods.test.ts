/*
 * Checks how join, leave and removal events are folded into membership periods, and what is
 * derived from those periods: the invitation tree, role levels and a user's own leave. Most tests
 * build events by hand with small numbers as times and pass them straight to the pure functions.
 * The direct chat test and the cache tests instead run authors' events through a device, so that
 * the periods are read from its database.
 */
import { beforeEach, describe, expect, it, test, vi } from 'vitest'
import { Author, ChatDevice, dateAt } from '@test/support/chat/chat'
import type { MessageView } from '@/protocol/types'
import { createChatState } from '../chat-state'
import {
  buildMembershipTree,
  foldMembershipPeriods,
  membershipEventFromMessage,
  type MembershipEvent,
  type MembershipTreeNode,
  ownLeaveOf,
  periodAt,
  type RoleGrant,
  roleLevelAt,
  wasMemberAt,
} from './periods'

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
})

type Facts = Partial<MembershipEvent>

/**
 * For joins and leaves the sender is the member concerned. In a removal the sender is the one who
 * removes, and `subject` names the member who goes.
 */
const event = (type: MembershipEvent['type'], ts: number, sender: string, more: Facts = {}) => ({
  id: `${type}-${ts}-${sender}`,
  type,
  ts,
  sender,
  ...more,
})
const genesis = (ts: number, did: string) => event('G', ts, did)
const join = (ts: number, did: string, more?: Facts) => event('J', ts, did, more)
const leave = (ts: number, did: string, more?: Facts) => event('L', ts, did, more)
const removal = (ts: number, by: string, subject: string, more?: Facts) =>
  event('R', ts, by, { subject, ...more })

const bound = { bound: true } as const

/** Folds the events into periods, each as [DID, start, end]. */
const stays = (...events: MembershipEvent[]) =>
  foldMembershipPeriods(events).map(({ did, from, to }) => [did, from, to])

// Binding works like a lock on a period. Once a bound join has been seen, as at 2 in the second
// case, an unbound leave at 3 no longer ends the period, which still starts at 1. After a bound
// removal at 2, the unbound join at 3 is skipped and the new period starts at 4. The last case
// passes its events out of order, so the fold has to go by time and not by position.
test.each<[string, unknown, unknown]>([
  [
    'an unbound exit does not end a bound period',
    stays(join(1, 'b', bound), leave(2, 'b'), removal(3, 'a', 'b')),
    [['b', 1, undefined]],
  ],
  [
    'a later bound join makes the period bound',
    stays(join(1, 'b'), join(2, 'b', bound), leave(3, 'b')),
    [['b', 1, undefined]],
  ],
  [
    'after a bound exit only a bound join counts',
    stays(join(1, 'b'), removal(2, 'a', 'b', bound), join(3, 'b'), join(4, 'b', bound)),
    [
      ['b', 1, 2],
      ['b', 4, undefined],
    ],
  ],
  [
    'after an unbound exit any join counts',
    stays(join(3, 'b'), leave(2, 'b'), join(1, 'b')),
    [
      ['b', 1, 2],
      ['b', 3, undefined],
    ],
  ],
])('membership periods: %s', (_, periods, expected) => expect(periods).toEqual(expected))

// Only the first genesis makes a creator, so "b" stays an ordinary member despite the one at 3.
// Anna's period starts with her join at 1, before the genesis, and still carries the flag. Neither
// an inviter of the creator nor somebody inviting themselves is kept. The join at 5 falls into the
// period open since 4 and only adds the name.
test('a period records the inviter, the creator flag and how it ended', () => {
  const events = [
    join(1, 'a', { inviterDid: 'x', name: 'Anna' }),
    genesis(2, 'a'),
    genesis(3, 'b'),
    join(4, 'b', { inviterDid: 'b' }),
    join(5, 'b', { name: 'Boris' }),
    removal(6, 'a', 'b'),
  ]
  // Reversing the events shows that the result does not depend on their order.
  expect(foldMembershipPeriods(events.toReversed())).toEqual([
    { did: 'a', name: 'Anna', from: 1, isCreator: true },
    {
      did: 'b',
      name: 'Boris',
      from: 4,
      to: 6,
      isCreator: false,
      leftReason: 'removed',
      removedBy: 'a',
    },
  ])
})

test('a period includes its start and excludes its end', () => {
  const periods = foldMembershipPeriods([join(2, 'b'), leave(4, 'b'), join(6, 'b')])
  // The periods are 2 to 4 and 6 onwards, so 4 and 5 fall into the gap while 2 and 6 count.
  const seated = [1, 2, 3, 4, 5, 6, 7].filter((ts) => wasMemberAt(periods, 'b', ts))
  expect(seated).toEqual([2, 3, 6, 7])
  expect(periodAt(periods, undefined, 3)).toBeUndefined()
})

/**
 * Reduces a node to nested lists: the DID first, then one list for each child.
 */
const shape = ({ period, children }: MembershipTreeNode): unknown[] => [
  period.did,
  ...children.map(shape),
]

test('the membership tree lists whom a member invited during each period', () => {
  const periods = foldMembershipPeriods([
    genesis(0, 'a'),
    join(1, 'a'),
    join(2, 'b', { inviterDid: 'a' }),
    join(5, 'd', { inviterDid: 'b' }),
    join(3, 'c', { inviterDid: 'b' }),
    leave(6, 'b'),
    join(7, 'e', { inviterDid: 'b' }),
    join(8, 'b', { inviterDid: 'e' }),
    join(9, 'f', { inviterDid: 'b' }),
    join(10, 'g'),
  ])
  const { root, orphans } = buildMembershipTree(periods)
  // Children are sorted by joining time, so "c" (3) comes before "d" (5) although it was given
  // later.
  expect(shape(root!)).toEqual(['a', ['b', ['c'], ['d']]])
  // At 7 "b" is away, so "e", who names "b" as inviter, has no parent and becomes an orphan. The
  // second stay of "b" hangs below "e", and "f" below that stay. Nobody is named for "g".
  expect(orphans.map(shape)).toEqual([['e', ['b', ['f']]], ['g']])
  expect(buildMembershipTree([])).toEqual({ orphans: [] })
})

test('a creator who has left and come back is not listed as invited by somebody unknown', () => {
  const periods = foldMembershipPeriods([
    genesis(0, 'a'),
    join(1, 'a'),
    leave(2, 'a'),
    join(3, 'a'),
    join(4, 'b', { inviterDid: 'a' }),
  ])
  const { root, orphans } = buildMembershipTree(periods)
  // The creator's second period has no inviter and is placed below the first one. "b" joined at 4,
  // during the second period, and therefore belongs to that one.
  expect(shape(root!)).toEqual(['a', ['a', ['b']]])
  expect(orphans).toEqual([])
})

test('in a direct chat, the creator has invited the other person, who joins without a token', async () => {
  const [anna, boris] = [await Author.named('Anna'), await Author.named('Boris')]
  const { chatId, genesis: founding } = await anna.found({
    chatType: 'direct',
    encryptionMode: 'enhanced',
    inviteMode: 'closed',
    targetDid: boris.did,
  })
  const device = new ChatDevice()
  await device.open(chatId)
  // Boris's join carries no token. Among these events, only the founding one, which names him as
  // target, ties him to Anna.
  await device.takeAll([founding, await anna.join(chatId, 1), await boris.join(chatId, 10)])
  const periods = await device.state.membershipPeriods.getPeriods(chatId, device.db)
  const { root, orphans } = buildMembershipTree(periods)
  expect(root?.period.did).toBe(anna.did)
  expect(root?.children.map(({ period }) => period.did)).toEqual([boris.did])
  expect(orphans).toEqual([])
})

describe('roleLevelAt', () => {
  // "b" has three periods: 10 to 20, 30 to 40, and 50 onwards. This allows grants to fall before,
  // between and within them.
  const periods = foldMembershipPeriods([
    genesis(0, 'a'),
    join(1, 'a'),
    join(2, 'm'),
    join(10, 'b'),
    leave(20, 'b'),
    join(30, 'b'),
    leave(40, 'b'),
    join(50, 'b'),
  ])
  const grant = (ts: number, role: string, by = 'a', subject = 'b'): RoleGrant => ({
    id: `${ts}`,
    ts,
    role,
    by,
    subject,
  })

  // A role lasts for one stay. A grant at 9 gives level 50 at 15, but at 35 "b" is back at 10, the
  // level of a plain member. A grant within a period counts from its own moment on, so 12 already
  // yields 100. In the last case "m" is an admin when promoting "b" at 12, and that promotion
  // survives the demotion of "m" at 13. The grant at 14 fails, because "m" no longer outranks "b".
  test.each<[string, RoleGrant[], Record<number, number | undefined>]>([
    ['nobody granted anything', [], { 5: undefined, 15: 10, 20: undefined, 35: 10 }],
    ['invited before the first period', [grant(9, 'mod')], { 15: 50, 35: 10 }],
    ['invited between two periods', [grant(25, 'mod')], { 15: 10, 35: 50, 55: 10 }],
    ['made an admin during a period', [grant(12, 'admin')], { 11: 10, 12: 100, 15: 100, 35: 10 }],
    [
      'a grant from a member who does not outrank them is ignored',
      [grant(9, 'mod'), grant(12, 'viewer', 'm')],
      { 15: 50 },
    ],
    [
      'a grant counts only if its sender outranked them at the time',
      [
        grant(3, 'admin', 'a', 'm'),
        grant(12, 'mod', 'm'),
        grant(13, 'member', 'a', 'm'),
        grant(14, 'viewer', 'm'),
      ],
      { 15: 50 },
    ],
  ])('role grants: %s', (_, grants, expected) => {
    const times = Object.keys(expected).map(Number)
    // Grants are passed latest first, so the lookup has to order them by time itself.
    const levels = times.map((ts) => [ts, roleLevelAt(periods, grants.toReversed(), 'b', ts)])
    expect(Object.fromEntries(levels)).toEqual(expected)
  })

  test('only the inviter or somebody of a higher rank gives a role before the member joins', () => {
    const invited = foldMembershipPeriods([
      genesis(0, 'a'),
      join(1, 'a'),
      join(2, 'm'),
      join(3, 'n'),
      join(10, 'b', { inviterDid: 'n' }),
    ])
    const levels = ['a', 'm', 'n'].map((by) =>
      roleLevelAt(invited, [grant(9, 'viewer', by)], 'b', 15),
    )
    // The grant at 9 comes before the join at 10. It counts from "a", who is the creator, and from
    // "n", who is the inviter. "m" is a plain member and neither of these, so the default level of
    // 10 remains.
    expect(levels).toEqual([3, 10, 3])
  })

  test("the creator's level cannot be lowered", () => {
    // Not even a grant by the creators themselves has an effect on their level.
    expect(roleLevelAt(periods, [grant(3, 'viewer', 'a', 'a')], 'a', 5)).toBe(1000)
  })
})

test('ownLeaveOf returns the last join and leave in milliseconds', () => {
  const events = [join(1500, 'b'), leave(9999, 'a'), leave(2500, 'b'), leave(2400, 'b')]
  // Event times are in microseconds and are rounded down, so 1500 becomes 1 and 2500 becomes 2.
  // The leave of "a" at 9999 must not be mixed in.
  expect(ownLeaveOf(events, 'b')).toEqual({ leftByOwnLeave: true, leftAt: 2, joinedAt: 1 })
  const returned = [...events, join(3500, 'b')]
  // After the return the last leave is still reported, but it no longer counts as the current
  // state.
  expect(ownLeaveOf(returned, 'b')).toEqual({ leftByOwnLeave: false, leftAt: 2, joinedAt: 3 })
  expect(ownLeaveOf(events, 'c')).toBeUndefined()
})

test('ignores timeline rows of other types or without a member', () => {
  const row = { id: 'id', createdAt: dateAt(0), content: '', status: 'sent' } as MessageView
  const read = (more: Partial<MessageView>) => membershipEventFromMessage({ ...row, ...more })
  expect(read({ type: 'text', senderAvatarId: 'a' })).toBeUndefined()
  // A removal that does not say who was removed gives no event, and neither does a leave without a
  // sender.
  expect(read({ type: 'participant_removed', senderAvatarId: 'a' })).toBeUndefined()
  expect(read({ type: 'leave' })).toBeUndefined()
  expect(read({ type: 'leave', senderAvatarId: 'a' })).toEqual({
    id: 'id',
    type: 'L',
    ts: dateAt(0).getTime() * 1000,
    sender: 'a',
  })
})

describe('MembershipPeriodsCache', () => {
  // Periods are measured in microseconds, whereas a date gives milliseconds.
  const micros = (moment: number) => dateAt(moment).getTime() * 1000

  /** Sets up a chat that Boris joined at time 10 and was removed from at time 20. */
  async function chatThatBorisLeft() {
    const [anna, boris] = [await Author.named('Anna'), await Author.named('Boris')]
    const { chatId, genesis: founding } = await anna.found()
    const device = new ChatDevice()
    await device.open(chatId)
    await device.takeAll([
      founding,
      await anna.join(chatId, 1),
      await boris.join(chatId, 10, { inviteToken: await anna.token(chatId) }),
      await anna.remove(chatId, 20, boris),
    ])
    const { db, state } = device
    // The spy is set after the events are stored, so it counts only the reads that follow, and it
    // still runs the real transactions.
    const reads = vi.spyOn(db, 'transaction')
    return { anna, boris, chatId, device, db, state, reads }
  }

  it('reports whether a user was a member at a given time, also after a reload', async () => {
    const { anna, boris, chatId, db, state, reads } = await chatThatBorisLeft()
    // The second state is new and has nothing in memory, so its answers must come from the
    // database.
    for (const { membershipPeriods } of [state, createChatState()]) {
      const seated = (moment: number) =>
        membershipPeriods.seatedForEvent(chatId, boris.did, micros(moment), db)
      expect(await Promise.all([seated(9), seated(15), seated(21)])).toEqual([false, true, false])
    }
    // One read per cache: concurrent calls share it.
    expect(reads).toHaveBeenCalledTimes(2)

    const rows = vi.spyOn(db.messagesView, 'where')
    const early = micros(0)
    // The periods are already cached by now, so this answer must not query the timeline rows.
    expect(await state.membershipPeriods.wasMemberAt(chatId, anna.did, early, db)).toBe(true)
    expect(rows).not.toHaveBeenCalled()
  })

  it('rebuilds after the chat changes, even if the change came during a build', async () => {
    const { boris, chatId, db, state, reads } = await chatThatBorisLeft()
    const { membershipPeriods, membershipCache } = state
    const built = await membershipPeriods.getPeriods(chatId, db)
    expect(membershipPeriods.peek(chatId)).toBe(built)
    membershipCache.touch('another chat')
    // The very same array has to come back, since `chatRoleAt` uses it as the key for its own
    // cache.
    expect(await membershipPeriods.getPeriods(chatId, db)).toBe(built)

    membershipCache.touch(chatId)
    expect(membershipPeriods.peek(chatId)).toBeUndefined()
    // This build starts before the removal is deleted and may still see it. After `invalidate`,
    // the next call must begin a new build and not join this one.
    const outdated = membershipPeriods.getPeriods(chatId, db)
    const removals = db.messagesView.where({ chatId, type: 'participant_removed' })
    await removals.delete()
    membershipPeriods.invalidate(chatId)
    const present = await membershipPeriods.getPeriods(chatId, db)
    await outdated
    expect(present.find(({ did }) => did === boris.did)).not.toHaveProperty('to')
    // The older build has finished by now and must not have replaced the newer result.
    expect(membershipPeriods.peek(chatId)).toBe(present)

    membershipPeriods.invalidate(chatId)
    reads.mockRejectedValueOnce(new Error('the disk is gone'))
    await expect(membershipPeriods.getPeriods(chatId, db)).rejects.toThrow('the disk is gone')
    // A failed build is not kept. The retry makes a new array, so it is compared by content and
    // not by identity.
    expect(await membershipPeriods.getPeriods(chatId, db)).toEqual(present)
  })
})
