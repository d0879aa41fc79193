/*
 * Drives `useOwnStanding` and `mayPostIn` through the stores' real inputs: list rows pushed by a
 * fake contract, the roster in the membership cache, and the notes on keyless, closed and rejoined
 * chats. The tests change one input at a time and read the same computed again, so they check both
 * the verdict and that it is recomputed. After a roster change that follows a read, `touch` or a
 * pushed row brings about the new computation.
 */
import { beforeEach, expect, it } from 'vitest'
import { shallowRef } from 'vue'
import type { FakeContract } from '@test/support/fakes/contract'
import { fakeStores } from '@test/support/fakes/stores'
import { setCurrentIdentity, setOwnIdentities } from '@/account/current-user'
import { chatState } from '@/chat/chat-state'
import type { ChatRow } from '@/client/contract/types'
import type { AvatarRow } from '@/storage/schema'
import { useChatStore } from '.'
import { mayPostIn, useOwnStanding } from './use-own-standing'

let contract: FakeContract

beforeEach(() => {
  ;({ contract } = fakeStores())
  // The roster finds a seat by DID, so entries for `anna` are the user's own seat.
  const anna = { id: 'anna', did: 'anna' } as AvatarRow
  setOwnIdentities([anna])
  setCurrentIdentity(anna)
})

it('lets somebody who was removed write only once they have been let in again', () => {
  const { keylessChats, membershipCache } = chatState()
  const roster = membershipCache.getOrCreate('tea')
  const standing = useOwnStanding(() => 'tea')
  const member = { did: 'anna', hotPublicKey: 'key', joinedAt: new Date() }
  roster.addMember(member)
  membershipCache.touch('tea')
  expect(standing.value).toMatchObject({ kind: 'member', mayPost: true })
  roster.deactivate('anna', { leftAt: new Date(), reason: 'removed' })
  membershipCache.touch('tea')
  expect(standing.value).toMatchObject({ kind: 'removed', mayPost: false })
  // Being keyless outweighs the closed seat: the user now waits as a reader, still without the
  // right to post.
  keylessChats.set('tea', 1)
  expect(standing.value).toMatchObject({ kind: 'reader', mayPost: false })
})

it.each(['left', 'removed'] as const)(
  'does not say that somebody has %s who is coming back, until that happens again',
  (reason) => {
    const { membershipCache, returns } = chatState()
    const roster = membershipCache.getOrCreate(reason)
    const standing = useOwnStanding(() => reason)
    const exit = (time: number) => {
      // Joins one millisecond before leaving, so that there is an active seat to close: at 4 and 5
      // for the first exit, at 6 and 7 for the second.
      roster.addMember({ did: 'anna', hotPublicKey: 'key', joinedAt: new Date(time - 1) })
      roster.deactivate('anna', { leftAt: new Date(time), reason })
      membershipCache.touch(reason)
    }
    // The kind `left` comes from the row's `leftAt`, not from the seat. A removal is read from the
    // seat's reason and needs no row.
    if (reason === 'left')
      contract.push('chats', [{ id: reason, type: 'group', leftAt: new Date() } as ChatRow])
    exit(5)
    expect(standing.value.kind).toBe(reason)
    // The return is noted against the exit at 5. The one at 7 is not covered by it, so the user
    // counts as gone again.
    returns.set(reason, 5)
    expect(standing.value).toMatchObject({ kind: 'reader', mayPost: false })
    exit(7)
    expect(standing.value.kind).toBe(reason)
  },
)

it.each([
  ['an older link', { linkMadeAt: 4 }, 'removed'],
  ['a newer link', { linkMadeAt: 6 }, 'reader'],
  ['a link on another device', {}, 'removed'],
  // It may have been opened since.
  [
    'an older link to a group that was closed',
    { encryptionMode: 'basic', linkMadeAt: 4 },
    'reader',
  ],
] as const)('after a removal and a join by %s, %o, shows the user as: %s', (id, link, kind) => {
  const { closedChats, keylessChats, membershipCache, returns } = chatState()
  const closed = { type: 'group', encryptionMode: 'enhanced', inviteMode: 'closed' } as const
  // `link` is spread last, so its `encryptionMode: 'basic'` replaces `enhanced` in the last case.
  contract.push('chats', [{ id, ...closed, ...link } as ChatRow])
  const roster = membershipCache.getOrCreate(id)
  roster.addMember({ did: 'anna', hotPublicKey: 'key', joinedAt: new Date(3) })
  // The removal at 5 lies between the two link times: a link made at 4 is older and is refused,
  // one made at 6 lets the user wait as a reader.
  roster.deactivate('anna', { leftAt: new Date(5), reason: 'removed' })
  // A return is noted just where the link was opened on this device. The case without `linkMadeAt`
  // has the keyless note alone, which does not undo the removal.
  if ('linkMadeAt' in link) returns.set(id, 5)
  keylessChats.set(id, 1)
  const standing = useOwnStanding(() => id)
  expect(standing.value).toMatchObject({ kind, mayPost: false })
  // The basic group got the benefit of the doubt. Once it is known to be closed, its link from
  // before the removal is refused too.
  if ('encryptionMode' in link) {
    closedChats.add(id)
    expect(standing.value.kind).toBe('removed')
  }
})

it('lets a newcomer write before the seat opens, unless the members use another key', () => {
  const { keylessChats } = chatState()
  const standing = useOwnStanding(() => 'coffee')
  // There is neither a row nor a seat for this chat. That alone makes a reader who may post; the
  // keyless note then takes the right away.
  expect(standing.value).toMatchObject({ kind: 'reader', mayPost: true })
  keylessChats.set('coffee', 1)
  expect(standing.value).toMatchObject({ kind: 'reader', mayPost: false })
})

it('does not let somebody who has left write until the members accept the return', () => {
  const roster = chatState().membershipCache.getOrCreate('milk')
  const standing = useOwnStanding(() => 'milk')
  const row = { id: 'milk', type: 'group' } as ChatRow
  expect(mayPostIn(row)).toBe(true)
  roster.addMember({ did: 'anna', hotPublicKey: 'key', joinedAt: new Date() })
  roster.deactivate('anna', { leftAt: new Date(), reason: 'left' })
  // The row has no `leftAt`, so the kind is reader rather than left, but the closed seat still
  // forbids posting. No `touch` is needed, as this is the first read of a lazy computed.
  expect(standing.value).toMatchObject({ kind: 'reader', mayPost: false })
  expect(mayPostIn(row)).toBe(false)
})

it('shows somebody who is just leaving as a member until the chat closes', async () => {
  contract.push('chats', [{ id: 'water', type: 'group' } as ChatRow])
  const { membershipCache } = chatState()
  const roster = membershipCache.getOrCreate('water')
  const standing = useOwnStanding(() => 'water')
  roster.addMember({ did: 'anna', hotPublicKey: 'key', joinedAt: new Date(1) })
  // This read matters for the next steps: while the user is leaving, the computed returns its last
  // value, and without one it would judge the closed seat.
  expect(standing.value.kind).toBe('member')
  const leaving = useChatStore().leaveChat('water')
  roster.deactivate('anna', { leftAt: new Date(), reason: 'left' })
  membershipCache.touch('water')
  expect(standing.value).toMatchObject({ kind: 'member', mayPost: true })
  await leaving
  // `leaveChat` has ended and the row now carries `leftAt`, so the former standing is no longer
  // held.
  contract.push('chats', [{ id: 'water', type: 'group', leftAt: new Date() } as ChatRow])
  expect(standing.value).toMatchObject({ kind: 'left', mayPost: false })
})

it('does not show the rights of the chat before in one that is just being left', async () => {
  const water = { id: 'water', type: 'group' } as ChatRow
  contract.push('chats', [water, { id: 'juice', type: 'group', leftAt: new Date() } as ChatRow])
  const roster = chatState().membershipCache.getOrCreate('water')
  roster.addMember({ did: 'anna', hotPublicKey: 'key', joinedAt: new Date(1) })
  const chat = shallowRef('juice')
  const standing = useOwnStanding(() => chat.value)
  // Fills the computed with the standing in `juice`, the value that must not be carried over to
  // `water`.
  expect(standing.value.kind).toBe('left')
  const leaving = useChatStore().leaveChat('water')
  // `water` is being left, but the last value belongs to another id. It is therefore judged afresh
  // from its seat, which is still active.
  chat.value = 'water'
  expect(standing.value.kind).toBe('member')
  await leaving
})

it('lets somebody who has left write as soon as they have joined again, but not when only invited', () => {
  contract.push('chats', [{ id: 'juice', type: 'group', leftAt: new Date() } as ChatRow])
  const { membershipCache } = chatState()
  const roster = membershipCache.getOrCreate('juice')
  const standing = useOwnStanding(() => 'juice')
  roster.addMember({ did: 'anna', hotPublicKey: 'key', joinedAt: new Date(1) })
  roster.deactivate('anna', { leftAt: new Date(2), reason: 'left' })
  // Without a `hotPublicKey` the new seat is just an invitation, so the row's `leftAt` still
  // decides.
  roster.addMember({ did: 'anna', joinedAt: new Date(3) })
  expect(standing.value).toMatchObject({ kind: 'left', mayPost: false })
  // With a key the user has really joined. That outweighs the `leftAt` which the row still has.
  roster.addMember({ did: 'anna', hotPublicKey: 'key', joinedAt: new Date(4) })
  membershipCache.touch('juice')
  expect(standing.value).toMatchObject({ kind: 'member', mayPost: true })
})

it('does not let a newcomer write whose link is void because its author has left', () => {
  contract.push('chats', [{ id: 'cocoa', type: 'group', inviterDid: 'boris' } as ChatRow])
  const { membershipCache } = chatState()
  const roster = membershipCache.getOrCreate('cocoa')
  const standing = useOwnStanding(() => 'cocoa')
  roster.addMember({ did: 'boris', hotPublicKey: 'key', joinedAt: new Date() })
  expect(standing.value).toMatchObject({ kind: 'reader', mayPost: true })
  // The user's own state does not change here. The departure of the inviter named in the row voids
  // the link, which takes the right to post but leaves the kind at reader.
  roster.deactivate('boris', { leftAt: new Date(), reason: 'left' })
  membershipCache.touch('cocoa')
  expect(standing.value).toMatchObject({ kind: 'reader', mayPost: false })
})

it.each([
  ['channel', 'admin', true],
  ['channel', 'member', false],
  ['group', 'member', true],
] as const)('in a %s, lets a member with the role "%s" invite: %s', (type, role, mayInvite) => {
  const chat = `${type}-${role}`
  contract.push('chats', [{ id: chat, type } as ChatRow])
  const roster = chatState().membershipCache.getOrCreate(chat)
  const standing = useOwnStanding(() => chat)
  roster.addMember({ did: 'anna', hotPublicKey: 'key', joinedAt: new Date(), roles: [role] })
  expect(standing.value).toMatchObject({ kind: 'member', mayInvite })
})
