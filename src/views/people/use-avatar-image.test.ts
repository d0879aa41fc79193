import { expect, it } from 'vitest'
import { setLocalUser } from '@/account/current-user'
import { chatState } from '@/chat/chat-state'
import { fakeStores } from '@test/support/fakes/stores'
import { useAvatarImage } from './use-avatar-image'

it("shows a contact's picture from a shared chat that has it", () => {
  fakeStores()
  const boris = { did: 'did:boris', avatarId: 'boris', joinedAt: new Date() }
  const { membershipCache } = chatState()
  membershipCache.getOrCreate('coffee').addMember(boris)
  membershipCache.getOrCreate('tea').addMember({ ...boris, avatarImage: 'picture' })
  const { getContactImage } = useAvatarImage()
  const imageIn = (...commonChats: string[]) =>
    getContactImage({ avatarDid: boris.did, commonChats })
  expect([imageIn('coffee', 'tea'), imageIn('coffee')]).toEqual(['picture', undefined])
})

it('hides a picture while its owner is blocked or pictures are switched off', () => {
  const { contract } = fakeStores()
  const now = new Date()
  chatState()
    .membershipCache.getOrCreate('tea')
    .addMember({ did: 'did:boris', avatarId: 'boris', avatarImage: 'picture', joinedAt: now })
  const { getAvatarImage } = useAvatarImage()
  const pictures = () => ['did:boris', 'boris'].map((id) => getAvatarImage(id, 'tea'))

  contract.push('blocked', { blocked: [{ did: 'did:boris', ts: 1 }] })
  expect(pictures()).toEqual([undefined, undefined])
  contract.push('blocked', { blocked: [] })
  expect(pictures()).toEqual(['picture', 'picture'])

  const settings = { showAvatarImages: false }
  setLocalUser({ id: 'user', deviceId: 'phone', createdAt: now, lastActiveAt: now, settings })
  expect(pictures()).toEqual([undefined, undefined])
})
