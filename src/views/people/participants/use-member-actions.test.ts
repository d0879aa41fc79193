import { expect, it } from 'vitest'
import { fakeStores } from '@test/support/fakes/stores'
import { setCurrentIdentity, setOwnIdentities } from '@/account/current-user'
import type { ChatRow } from '@/client/contract/types'
import type { AvatarRow } from '@/storage/schema'
import type { ParticipantView } from '@/stores/participants'
import { useMemberActions } from './use-member-actions'

it.each([
  ['anna', false],
  ['work', false],
  ['boris', true],
])('offers to block nobody but other people: %s', (avatarDid, isOffered) => {
  fakeStores()
  const [anna, work] = ['anna', 'work'].map((did) => ({ id: did, did }) as AvatarRow)
  setOwnIdentities([anna!, work!])
  setCurrentIdentity(anna!)
  const { mayBlock } = useMemberActions({
    chat: () => ({ id: 'tea', type: 'group' }) as ChatRow,
    member: () => ({ avatarDid }) as ParticipantView,
    name: () => avatarDid,
    close: () => {},
  })
  expect(mayBlock.value).toBe(isOffered)
})
