/*
 * Checks the permission checker against a fake seat provider: decisions by role, the rules for
 * messages and removals, unknown roles, and the expiry and invalidation of cached permissions. A
 * helper turns a table of partial seats into complete ones at lookup time, so a test can change a
 * role after building the checker and see whether the next answer is cached or new.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { PermissionChecker } from './permissions'
import type { IntroductionView } from '../types'

const CHAT = 'dev:tea:abc'

function chatOf(seats: Record<string, Partial<IntroductionView>>) {
  // Looks only at the table's own keys, so that 'toString' is not taken for a seat. The values
  // from the table come last and override the defaults.
  const find = async (_: string, did: string): Promise<IntroductionView | undefined> =>
    Object.hasOwn(seats, did)
      ? {
          avatarDid: did,
          avatarId: did,
          hotPublicKey: 'k',
          isActive: true,
          roles: [],
          ...seats[did],
        }
      : undefined
  const findByDid = vi.fn(find)
  return {
    checker: new PermissionChecker({ findByDid, getIntroductions: async () => [] }),
    findByDid,
  }
}

// Fake timers and the console spy would otherwise carry over into later tests.
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

describe('permissions by role', () => {
  const { checker } = chatOf({
    plain: {},
    viewer: { roles: ['viewer'] },
    mod: { roles: ['mod', 'member'] },
    guest: { roles: ['member'], inviterDid: 'mod' },
    gone: { roles: ['admin'], isActive: false },
  })
  const refused = (reason: string, seatKnown = true) => ({ allowed: false, reason, seatKnown })
  const allowed = (...grantedBy: string[]) => ({ allowed: true, grantedBy, seatKnown: true })

  // The seat of "plain" lists no roles and counts as 'member'. "gone" is an admin with an inactive
  // seat, which is treated like having no seat at all.
  it.each([
    ['plain', 'msg:send', allowed('member')],
    ['mod', 'msg:send', allowed('mod', 'member')],
    ['mod', 'msg:delete_any', allowed('mod')],
    ['viewer', 'msg:send', refused('Missing permission: msg:send')],
    ['gone', 'msg:send', refused('Participant not found in chat', false)],
    ['toString', 'msg:send', refused('Participant not found in chat', false)],
  ])('decides whether "%s" has permission %s', async (did, code, expected) => {
    expect(await checker.hasPermission(CHAT, did, code)).toEqual(expected)
  })

  it('applies the rules for editing messages, deleting messages and removing members', async () => {
    const edit = (actor: string, deleted?: boolean) =>
      checker.canEditMessage(CHAT, actor, 'plain', { deleted })
    expect(await edit('plain')).toEqual(allowed('member'))
    expect(await edit('plain', true)).toEqual(refused('message_deleted'))
    expect(await edit('gone')).toEqual(refused('actor_not_member', false))
    expect(await checker.canDeleteMessage(CHAT, 'mod', 'plain')).toEqual(allowed('mod'))
    // The guest names "mod" as inviter, so 'mbr:remove_own' applies. Both roles of the actor hold
    // that permission, and both are listed.
    expect(await checker.canRemove(CHAT, 'mod', 'guest')).toEqual(allowed('mod', 'member'))
    expect(await checker.canRemove(CHAT, 'mod', 'plain')).toEqual(refused('not_inviter'))
    // seatKnown describes the actor, so it stays true although the target has no active seat.
    expect(await checker.canRemove(CHAT, 'mod', 'gone')).toEqual(refused('target_not_member'))
  })
})

it('warns about unknown roles and grants nothing for them', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { checker } = chatOf({ anna: { roles: ['owner', 'viewer'] } })
  // Only the viewer role contributes codes; 'owner' is not built in and adds nothing but the
  // warning.
  expect(await checker.getParticipantPermissions(CHAT, 'anna')).toEqual(
    new Set(['reaction:send', 'msg:delete_own']),
  )
  expect(warn.mock.calls).toEqual([['[PermissionChecker] Unknown role: owner']])
})

it('caches permissions for a minute or until invalidated', async () => {
  vi.useFakeTimers()
  const seats = { anna: { roles: ['member'] } }
  const { checker, findByDid } = chatOf(seats)
  const mayInvite = async () =>
    (await checker.getParticipantPermissions(CHAT, 'anna'))?.has('mbr:invite')
  expect(await mayInvite()).toBe(true)
  seats.anna.roles = ['viewer']
  // The entry is still valid at an age of 59,999 ms. One more millisecond brings it to 60,000,
  // where it no longer counts.
  vi.advanceTimersByTime(59_999)
  expect(await mayInvite()).toBe(true)
  vi.advanceTimersByTime(1)
  expect(await mayInvite()).toBe(false)
  // The first and third reads reached the provider; the second was answered from the cache.
  expect(findByDid).toHaveBeenCalledTimes(2)

  seats.anna.roles = ['member']
  checker.invalidateParticipant(CHAT, 'anna')
  expect(await mayInvite()).toBe(true)
})

it('does not cache a lookup that started before a role change', async () => {
  const seats = { anna: { roles: ['member'] } }
  const { checker } = chatOf(seats)
  // The lookup reads the member role before the seat is replaced, so its own result is the old
  // one. The invalidation then keeps that result out of the cache, and the next call sees
  // 'viewer'.
  const before = checker.getParticipantPermissions(CHAT, 'anna')
  seats.anna = { roles: ['viewer'] }
  checker.invalidateChat(CHAT)
  expect((await before)?.has('msg:send')).toBe(true)
  expect((await checker.getParticipantPermissions(CHAT, 'anna'))?.has('msg:send')).toBe(false)
})
