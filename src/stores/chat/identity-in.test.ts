/*
 * Checks which identity `identityIn` picks as seats differ between chats: the current one has
 * priority, and another own identity wins only where it alone is seated.
 */
import { expect, it } from 'vitest'
import { setCurrentIdentity, setOwnIdentities } from '@/account/current-user'
import { chatState } from '@/chat/chat-state'
import type { AvatarRow } from '@/storage/schema'
import { identityIn } from './identity-in'

const identity = (id: string) => ({ id, did: `did:kiv:${id}` }) as AvatarRow

it('returns the current identity, unless only another one has a seat in the chat', () => {
  const [home, work] = [identity('home'), identity('work')]
  // With fewer than two own identities, `identityIn` would return the current one without looking
  // at the seats.
  setOwnIdentities([home, work])
  setCurrentIdentity(home)
  const seat = (chat: string, { id, did }: AvatarRow) =>
    chatState()
      .membershipCache.getOrCreate(chat)
      .addMember({ did, avatarId: id, joinedAt: new Date() })
  seat('office', work)
  seat('shared', work)
  seat('shared', home)
  expect(['office', 'shared', 'unknown'].map((chat) => identityIn(chat)?.id)).toEqual([
    'work',
    'home',
    'home',
  ])
})
