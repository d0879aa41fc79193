/*
 * Checks that chosen bots are invited only after the joining user is a member, and that a note
 * left in localStorage is enough to do it later. One test plays both cases in turn, the second
 * with the note saved from the first.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { fakeContract } from '@test/support/fakes/contract'
import { fakeStores } from '@test/support/fakes/stores'
import { MemoryStorage } from '@test/support/memory-storage'
import type { MemberEntry } from '@/client/contract/types'
import { useBuddyBotStore } from './buddy-bots'
import { followLeftBots, inviteBotsOnceSeated } from './joining-bots'

it('invites the chosen bots once the user is let in, also if the page was closed before', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  const contract = fakeContract()
  fakeStores(contract)
  const invite = vi.spyOn(useBuddyBotStore(), 'inviteBuddyToChat').mockResolvedValue()
  const showMembers = (...active: Partial<MemberEntry>[]) =>
    contract.push('members', {
      chatId: 'tea',
      active: active as MemberEntry[],
      former: [],
      loaded: true,
    })

  showMembers({ did: 'boris' })
  void inviteBotsOnceSeated({ chat: 'tea', did: 'anna', botIds: ['bot'], since: Date.now() })
  // The note has to be read now, as it is deleted once the bots are invited.
  const left = localStorage.key(0)!
  const note = localStorage.getItem(left)!
  showMembers({ did: 'boris' }, { did: 'anna' })
  await vi.waitFor(() => expect(invite).toHaveBeenCalledExactlyOnceWith('bot', 'tea'))
  await vi.waitFor(() => expect(localStorage).toHaveLength(0))

  // Putting the note back plays a page that closed too early. Anna is already a member, so the
  // invitation follows without another push.
  localStorage.setItem(left, note)
  followLeftBots()
  await vi.waitFor(() => expect(invite).toHaveBeenCalledTimes(2))
  await vi.waitFor(() => expect(localStorage).toHaveLength(0))
})
