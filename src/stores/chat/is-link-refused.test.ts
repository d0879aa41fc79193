/*
 * Checks when an invite link stops working and when the user then needs a personal invite. The
 * tests combine a chat row with the shared chat state: the roster with its exits, and the set of
 * chats known to be closed. That state outlives a single check, so the tests use different chat
 * ids or set what they depend on.
 */
import { expect, it, vi } from 'vitest'
import { setCurrentIdentity, setOwnIdentities } from '@/account/current-user'
import { chatState } from '@/chat/chat-state'
import type { ChatRow } from '@/client/contract/types'
import type { AvatarRow } from '@/storage/schema'
import { isLinkRefused, isLinkVoid, needsPersonalInvite } from './is-link-refused'

// The user leaves at 5. In an enhanced chat a link made at 4 is void, since 4 <= 5, while one made
// at 6 may have reserved a new seat.
it.each([
  { encryptionMode: 'enhanced', linkMadeAt: 4, isVoid: true },
  { encryptionMode: 'enhanced', linkMadeAt: 6, isVoid: false },
  // Once the chat is opened, the members accept the older link, too.
  { encryptionMode: 'basic', linkMadeAt: 4, isVoid: false },
] as const)('judges the link of somebody who has left: %o', ({ isVoid, ...link }) => {
  const anna = { id: 'anna', did: 'anna' } as AvatarRow
  setOwnIdentities([anna])
  setCurrentIdentity(anna)
  const roster = chatState().membershipCache.getOrCreate('tea')
  roster.addMember({ did: 'anna', hotPublicKey: 'key', joinedAt: new Date(3) })
  roster.deactivate('anna', { leftAt: new Date(5), reason: 'left' })
  // Boris has never been in this roster, so the result rests on the user's own exit and not on the
  // author's.
  expect(isLinkVoid({ id: 'tea', inviterDid: 'boris', ...link } as ChatRow)).toBe(isVoid)
})

it.each([
  [true, true],
  [false, false],
  [undefined, false],
])(
  'asks for a personal invite to a closed group only if the link is an open one: %s',
  (isLinkOpen, isNeeded) => {
    const { membershipCache } = chatState()
    // A closed group counts as refusing only once its members are loaded, and this test adds none.
    vi.spyOn(membershipCache, 'isLoaded').mockReturnValue(true)
    const row = { id: 'group', type: 'group', inviteMode: 'closed', isLinkOpen } as ChatRow
    expect(needsPersonalInvite(row)).toBe(isNeeded)
    expect(needsPersonalInvite({ ...row, inviteMode: 'open' })).toBe(false)
    // A guest without the chat's newest key cannot read that it was closed.
    chatState().closedChats.add('told')
    expect(needsPersonalInvite({ ...row, id: 'told', inviteMode: 'open' })).toBe(isNeeded)
  },
)

// Without `isLinkOpen`, the class hint decides whether the link was an open one.
it('asks for a personal invite on a device that knows the link only from another one', () => {
  chatState().closedChats.add('tea')
  const rowOf = (invite: string) => ({ id: 'tea', classHint: { invite } }) as ChatRow
  expect(needsPersonalInvite(rowOf('open'))).toBe(true)
  expect(needsPersonalInvite(rowOf('closed'))).toBe(false)
})

it('asks for no personal invite to a direct chat that the other person has left', () => {
  const roster = chatState().membershipCache.getOrCreate('dm')
  roster.addMember({ did: 'boris', hotPublicKey: 'key', joinedAt: new Date(3) })
  roster.deactivate('boris', { leftAt: new Date(5), reason: 'left' })
  // Boris made the link and has left, which voids it. The direct type still rules out a personal
  // invite, although the link is open and the chat closed.
  const link = { inviterDid: 'boris', isLinkOpen: true }
  const row = { id: 'dm', type: 'direct', inviteMode: 'closed', ...link } as ChatRow
  expect(isLinkRefused(row)).toBe(true)
  expect(needsPersonalInvite(row)).toBe(false)
})

// The rows have neither an inviter nor a link time, so `isLinkVoid` is false and the type alone
// decides.
it.each([
  ['group', true],
  ['direct', false],
] as const)('judges whether a closed %s refuses a newcomer', (type, isRefused) => {
  const { membershipCache } = chatState()
  vi.spyOn(membershipCache, 'isLoaded').mockReturnValue(true)
  expect(isLinkRefused({ id: type, type, inviteMode: 'closed' } as ChatRow)).toBe(isRefused)
})
