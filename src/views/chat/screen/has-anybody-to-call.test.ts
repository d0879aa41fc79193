import { expect, test } from 'vitest'
import { fakeStores } from '@test/support/fakes/stores'
import { setCurrentIdentity, setOwnIdentities } from '@/account/current-user'
import { chatState } from '@/chat/chat-state'
import type { ChatRow } from '@/client/contract/types'
import { db } from '@/storage/database'
import type { AvatarRow } from '@/storage/schema'
import { useBuddyBotStore } from '@/stores/buddy-bots'
import { hasAnybodyToCall } from './has-anybody-to-call'

test('counts neither the user nor a history bot as somebody to call in a group', async () => {
  fakeStores()
  const anna = { id: 'anna', did: 'anna' } as AvatarRow
  setOwnIdentities([anna])
  setCurrentIdentity(anna)
  await db.buddyBots.add({
    id: 'bot',
    buddyDid: 'bot',
    name: 'Bot',
    autoInvite: true,
    createdAt: new Date(),
  })
  await useBuddyBotStore().initialize()
  const isOfferedWith = (...dids: string[]) => {
    const members = dids.map((did) => ({ did, hotPublicKey: 'key', joinedAt: new Date() }))
    chatState().membershipCache.showMembers('tea', members)
    return hasAnybodyToCall({ id: 'tea', type: 'group' } as ChatRow)
  }
  expect(isOfferedWith('anna', 'bot')).toBe(false)
  expect(isOfferedWith('anna', 'bot', 'boris')).toBe(true)
})
