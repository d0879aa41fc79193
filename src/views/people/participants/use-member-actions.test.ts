/*
 * Runs the participant card's actions against fake stores, with the toast mocked so that reports
 * can be counted. One table checks who may be blocked, the other what a refused removal reports.
 * The composable takes getters, so the cases pass small partial rows cast to the full types.
 */
import { expect, it, vi } from 'vitest'
import { fakeStores } from '@test/support/fakes/stores'
import { setCurrentIdentity, setOwnIdentities } from '@/account/current-user'
import type { ChatRow } from '@/client/contract/types'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { showOutcome } from '@/shell/dialogs/toast'
import type { AvatarRow } from '@/storage/schema'
import type { ParticipantView } from '@/stores/participants'
import { useMemberActions } from './use-member-actions'

vi.mock('@/shell/dialogs/toast', () => ({ showOutcome: vi.fn() }))

it.each([
  ['anna', false],
  ['work', false],
  ['boris', true],
])('offers to block nobody but other people: %s', (avatarDid, isOffered) => {
  fakeStores()
  const [anna, work] = ['anna', 'work'].map((did) => ({ id: did, did }) as AvatarRow)
  // "work" stands for an identity that is the user's own without being the current one.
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

it.each([
  ['reports that a member was not removed', 'active', 1],
  ['reports no failure if the person to remove has left meanwhile', 'former', 0],
])('%s', async (_, list, reports) => {
  // Both cases share the mock, and the second expects no call, so the count has to start at zero.
  vi.mocked(showOutcome).mockClear()
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(confirmDialog, 'confirmDestructive').mockResolvedValue(true)
  const { contract, participants } = fakeStores()
  contract.refuse('member.remove', 'internal')
  const members = { chatId: 'tea', active: [], former: [], loaded: true }
  // The computed key replaces one of the two empty lists: Boris is either still active or already
  // a former member when the removal is refused.
  contract.push('members', { ...members, [list]: [{ did: 'boris' }] })
  participants.loadParticipants('tea')
  const { remove } = useMemberActions({
    chat: () => ({ id: 'tea' }) as ChatRow,
    member: () => participants.getParticipant('tea', 'boris')!,
    name: () => 'Boris',
    close: () => {},
  })
  await remove()
  expect(showOutcome).toHaveBeenCalledTimes(reports)
})
