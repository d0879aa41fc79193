/*
 * Checks that a choice of identity reports a failure, and that it respects a change of chat while
 * the invitation is awaited. The store is a stub, whereas the current identity and the open pane
 * are real shared state.
 */
import { expect, test, vi } from 'vitest'
import { currentIdentity, setCurrentIdentity, setOwnIdentities } from '@/account/current-user'
import { HotKeyLockedError } from '@/keys/identity/key-access'
import { showOutcome } from '@/shell/dialogs/toast'
import type { AvatarRow } from '@/storage/schema'
import { ChatPanes } from '@/stores/panes'
import { chooseIdentity } from './identity-switch'

vi.mock('@/shell/dialogs/toast', () => ({ showOutcome: vi.fn(), showToast: vi.fn() }))

test('says why the identity was not switched', async () => {
  for (const level of ['error', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  const store = {
    // The invitation comes before the switch, so its failure must leave the current identity as it
    // was.
    inviteOwnAvatar: () => Promise.reject(new HotKeyLockedError('anna')),
    switchAvatar: vi.fn(),
    ensureIntroduced: vi.fn(),
  }
  await chooseIdentity(store, { id: 'work', did: 'did:work' } as AvatarRow, 'tea')
  expect(store.switchAvatar).not.toHaveBeenCalled()
  expect(showOutcome).toHaveBeenCalledExactlyOnceWith('danger', expect.stringContaining('locked'))
})

// With 'tea' still open, the user becomes 'work'. With 'family' open, 'work' is only bound to
// 'tea', and 'anna' goes on writing.
test.each([
  ['tea', 'work'],
  ['family', 'anna'],
])('goes on in the chat "%s" as "%s" after a choice in "tea"', async (open, expected) => {
  vi.spyOn(console, 'log').mockReturnValue()
  const [anna, work] = ['anna', 'work'].map((id) => ({ id, did: `did:${id}` }) as AvatarRow)
  setOwnIdentities([anna!, work!])
  setCurrentIdentity(anna!)
  ChatPanes.assign('tea')
  const store = {
    async inviteOwnAvatar() {
      // Stands for a user who opens a chat while the invitation is on its way.
      ChatPanes.assign(open)
      return { ok: true } as const
    },
    switchAvatar: vi.fn(),
    ensureIntroduced: vi.fn(),
  }
  await chooseIdentity(store, work!, 'tea')
  expect(currentIdentity()?.id).toBe(expected)
  // The introduction happens in both cases. The answer has no token and no inviter, so the details
  // are empty.
  expect(store.ensureIntroduced).toHaveBeenCalledWith(work, 'tea', {})
})
