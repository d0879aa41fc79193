/*
 * Checks which picture is shown for a person whom several chats know. Each test sets up the fake
 * stores, fills the membership cache directly and then reads through the composables. The last
 * test also pushes changes through the contract and the local user, and expects the same getter to
 * follow them.
 */
import { expect, it } from 'vitest'
import { setLocalUser } from '@/account/current-user'
import { chatState } from '@/chat/chat-state'
import { fakeStores } from '@test/support/fakes/stores'
import { useMemberPictures } from './tree/use-member-pictures'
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
  // "coffee" comes first but has no picture, so the search goes on to "tea". With "coffee" alone
  // nothing is left to try.
  expect([imageIn('coffee', 'tea'), imageIn('coffee')]).toEqual(['picture', undefined])
})

it('shows the invite tree with present pictures, although a chat that somebody has left has an older one', () => {
  fakeStores()
  const joinedAt = new Date()
  const { membershipCache } = chatState()
  // The key defaults to a filled one, because `useMemberPictures` takes the picture from the chat
  // itself only for an active member who has a key.
  const add = (chat: string, name: string, avatarImage?: string, hotPublicKey = 'key') =>
    membershipCache
      .getOrCreate(chat)
      .addMember({ did: `did:${name}`, name, avatarImage, hotPublicKey, joinedAt })
  add('left', 'boris', 'old')
  add('left', 'vera', 'old')
  for (const name of ['boris', 'vera'])
    membershipCache
      .getOrCreate('left')
      .deactivate(`did:${name}`, { leftAt: new Date(), reason: 'left' })
  add('cake', 'boris', 'new')
  // Vera is active here, but her empty key sends the lookup to another chat. That must be "milk"
  // with the new picture and not "left" with the old one.
  add('cake', 'vera', undefined, '')
  add('milk', 'vera', 'new')
  const pictures = useMemberPictures(
    () => 'cake',
    () => ['did:boris', 'did:vera'],
  )
  expect([...pictures.value.values()]).toEqual(['new', 'new'])
})

it('hides a picture while its owner is blocked or pictures are switched off', () => {
  const { contract } = fakeStores()
  const now = new Date()
  chatState()
    .membershipCache.getOrCreate('tea')
    .addMember({ did: 'did:boris', avatarId: 'boris', avatarImage: 'picture', joinedAt: now })
  const { getAvatarImage } = useAvatarImage()
  // The DID matches the blocked list at once, whereas the avatar id has to be resolved to a DID
  // through the chat's members first.
  const pictures = () => ['did:boris', 'boris'].map((id) => getAvatarImage(id, 'tea'))

  contract.push('blocked', { blocked: [{ did: 'did:boris', ts: 1 }] })
  expect(pictures()).toEqual([undefined, undefined])
  contract.push('blocked', { blocked: [] })
  expect(pictures()).toEqual(['picture', 'picture'])

  const settings = { showAvatarImages: false }
  // The block has been lifted by now, so the setting alone must hide the pictures.
  setLocalUser({ id: 'user', deviceId: 'phone', createdAt: now, lastActiveAt: now, settings })
  expect(pictures()).toEqual([undefined, undefined])
})
