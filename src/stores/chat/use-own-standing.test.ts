import { expect, it } from 'vitest'
import { fakeStores } from '@test/support/fakes/stores'
import { setCurrentIdentity, setOwnIdentities } from '@/account/current-user'
import { chatState } from '@/chat/chat-state'
import type { AvatarRow } from '@/storage/schema'
import { useOwnStanding } from './use-own-standing'

it('lets somebody who was removed write only once they have been let in again', () => {
  fakeStores()
  const anna = { id: 'anna', did: 'anna' } as AvatarRow
  setOwnIdentities([anna])
  setCurrentIdentity(anna)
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
  keylessChats.set('tea', 1)
  expect(standing.value).toMatchObject({ kind: 'reader', mayPost: false })
})
