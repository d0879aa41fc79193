/*
 * Presses "Save" by calling the button's own handler, and checks that the name reaches the
 * database although the dialog has not answered.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, expect, it, vi } from 'vitest'
import '@test/support/key-ports'
import { createAvatar } from '@/account/identity/create-avatar'
import { initialize } from '@/account/identity/identities'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { db } from '@/storage/database'
import { editIdentity } from './edit-identity'

vi.mock('@/shell/dialogs/toast', () => ({ showOutcome: vi.fn() }))

afterEach(() => db.delete())

it('stores a new name as soon as "Save" is pressed, while the dialog is still closing', async () => {
  setActivePinia(createPinia())
  await initialize()
  const avatar = await createAvatar('Anna')
  // Not awaited, because the dialog answers only once it has closed, and nothing closes it here.
  void editIdentity(avatar)
  const save = confirmDialog.currentDialog.value?.buttons?.at(-1)
  expect(save).toMatchObject({ role: 'confirm', handler: expect.any(Function) })
  if (typeof save === 'object') await save.handler?.({ avatarName: ' Annie ' })
  // The handler returns before the write has finished, so the row is polled. The blanks around the
  // name must be gone.
  await vi.waitFor(async () => expect((await db.avatars.get(avatar.id))?.name).toBe('Annie'))
})
