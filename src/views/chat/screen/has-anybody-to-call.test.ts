/*
 * Checks who counts as somebody to call in a group, with a member list put straight into the
 * membership cache and the user and the bot set as global state.
 */
import { expect, test } from 'vitest'
import { setCurrentIdentity, setOwnIdentities } from '@/account/current-user'
import { chatState } from '@/chat/chat-state'
import type { ChatRow } from '@/client/contract/types'
import { keeperDids } from '@/knocks/keepers/keeper-dids'
import type { AvatarRow } from '@/storage/schema'
import { hasAnybodyToCall } from './has-anybody-to-call'

test('counts neither the user nor a history bot as somebody to call in a group', () => {
  const anna = { id: 'anna', did: 'anna' } as AvatarRow
  setOwnIdentities([anna])
  setCurrentIdentity(anna)
  keeperDids.value = new Set(['bot'])
  const isOfferedWith = (...dids: string[]) => {
    // Everybody gets a key, because members without one are not counted. So 'anna' and 'bot' can
    // drop out only for who they are.
    const members = dids.map((did) => ({ did, hotPublicKey: 'key', joinedAt: new Date() }))
    chatState().membershipCache.showMembers('tea', members)
    return hasAnybodyToCall({ id: 'tea', type: 'group' } as ChatRow)
  }
  expect(isOfferedWith('anna', 'bot')).toBe(false)
  expect(isOfferedWith('anna', 'bot', 'boris')).toBe(true)
})
