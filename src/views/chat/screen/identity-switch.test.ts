import { expect, test, vi } from 'vitest'
import { HotKeyLockedError } from '@/keys/identity/key-access'
import { showOutcome } from '@/shell/dialogs/toast'
import type { AvatarRow } from '@/storage/schema'
import { chooseIdentity } from './identity-switch'

vi.mock('@/shell/dialogs/toast', () => ({ showOutcome: vi.fn(), showToast: vi.fn() }))

test('says why the identity was not switched', async () => {
  for (const level of ['error', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  const store = {
    inviteOwnAvatar: () => Promise.reject(new HotKeyLockedError('anna')),
    switchAvatar: vi.fn(),
    ensureIntroduced: vi.fn(),
  }
  await chooseIdentity(store, { id: 'work', did: 'did:work' } as AvatarRow, 'tea')
  expect(store.switchAvatar).not.toHaveBeenCalled()
  expect(showOutcome).toHaveBeenCalledExactlyOnceWith('danger', expect.stringContaining('locked'))
})
