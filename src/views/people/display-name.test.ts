/*
 * Checks which name is shown for a person when their own identity, the contacts and several chats
 * disagree. Before each test, the same DID is given different names and membership states across
 * the chats, and the tables then look it up through `displayName`, `nameFromAnyChat` and
 * `useMemberName`. The expected names therefore depend on the whole setup, so changing one seat
 * can affect several tests. The colour table at the end needs none of it.
 */
import { beforeEach, expect, it } from 'vitest'
import { setOwnIdentities } from '@/account/current-user'
import { chatState } from '@/chat/chat-state'
import { abbreviateDid } from '@/protocol/crypto/did'
import type { AvatarRow, ContactRow } from '@/storage/schema'
import { useContacts } from '@/stores/contacts'
import { nameFromAnyChat, useDisplayName } from './display-name'
import { colorForName } from './name-colour'
import { useMemberName } from './use-member-name'

const OWN = 'did:key:z6MkpTHR8VNsBxYAAWHut2Geadd9jSwuBV8xRo'
const OTHER = 'did:key:z6Mkfriendfriendfriendfriendfriendfrie'
const CONTACT = 'did:key:z6Mkclaraclaraclaraclara'
const { displayName } = useDisplayName()
const joinedAt = new Date()
const leftAt = new Date(joinedAt.getTime() + 1)

beforeEach(() => {
  setOwnIdentities([{ id: 'own', did: OWN, name: 'Anna' } as AvatarRow])
  // Bob is outdated on purpose: `nameFromAnyChat` must prefer Boris from a chat, while Clara, who
  // is in no chat, can only come from here.
  useContacts().contacts.value = [
    { avatarDid: CONTACT, lastKnownName: 'Clara' } as ContactRow,
    { avatarDid: OTHER, lastKnownName: 'Bob' } as ContactRow,
  ]
  const { membershipCache } = chatState()
  // An invited person is known by a shortened DID alone until they join.
  const invited = { did: OTHER, name: abbreviateDid(OTHER), joinedAt }
  membershipCache.getOrCreate('awaiting').addMember(invited)
  // A hostile member of another chat has invited them under a false name.
  membershipCache.getOrCreate('hostile').addMember({ ...invited, name: 'Clara' })
  const boris = { did: OTHER, name: 'Boris', hotPublicKey: 'key', joinedAt }
  // He has left this chat under his former name.
  membershipCache.getOrCreate('left').addMember({ ...boris, name: 'Bob' })
  membershipCache.getOrCreate('left').deactivate(OTHER, { leftAt, reason: 'left' })
  // Anna was removed from this chat before he changed it.
  const removed = membershipCache.getOrCreate('removed')
  removed.addMember({ ...boris, name: 'Bob' })
  removed.addMember({ did: OWN, name: 'Anna', hotPublicKey: 'key', joinedAt })
  removed.deactivate(OWN, { leftAt, reason: 'removed' })
  // The only chat where he has a key and neither side has left, so its name wins over both seats
  // that say Bob.
  membershipCache.getOrCreate('chat').addMember(boris)
  // Differs from the identity's name, to show that Anna takes precedence over what a chat calls
  // her.
  membershipCache.getOrCreate('chat').addMember({ did: OWN, name: 'Anja', joinedAt })
})

// An unknown chat does not trigger a search of the others, so "elsewhere" yields the fallback. An
// empty fallback is kept; only a missing one gives the short DID.
it.each<[...Parameters<typeof displayName>, shown: string]>([
  [undefined, 'chat', undefined, ''],
  ['', 'chat', 'nobody', 'nobody'],
  ['own', undefined, undefined, 'Anna'],
  [OWN, 'chat', 'me', 'Anna'],
  [OTHER, 'chat', 'him', 'Boris'],
  [OTHER, 'hostile', 'him', 'Boris'],
  [OTHER, 'elsewhere', 'him', 'him'],
  [OTHER, undefined, '', ''],
  [OTHER, undefined, undefined, '…iendfrie'],
  ['short-id-1', 'chat', undefined, 'short-id-1'],
])('displayName(%s, %s, %s) returns "%s"', (id, chatId, fallback, shown) =>
  expect(displayName(id, chatId, fallback)).toBe(shown),
)

it.each([
  [OWN, 'Anna'],
  [OTHER, 'Boris'],
  [CONTACT, 'Clara'],
  ['did:key:z6Mknobody', '…Mknobody'],
])('nameFromAnyChat(%s) returns "%s"', (did, shown) => expect(nameFromAnyChat(did)).toBe(shown))

it('lists a person who was invited by their DID under the name that another chat knows', () => {
  const nameOf = useMemberName(() => 'awaiting')
  expect(nameOf(OTHER, abbreviateDid(OTHER))).toBe('Boris')
  // Has no seat in any chat, so the name passed in must survive.
  const stranger = 'did:key:z6Mkstrangerstrangerstranger'
  expect(nameOf(stranger, abbreviateDid(stranger))).toBe(abbreviateDid(stranger))
})

it.each([
  ['', '#FF6B6B'],
  ['a', '#5F27CD'],
  ['did:key:z6Mkfriend', '#FF6B6B'],
  ['Анна 🙂', '#5F27CD'],
])('colorForName("%s") is always %s', (text, colour) => expect(colorForName(text)).toBe(colour))
