/*
 * Checks that creating a list offers the right `m` in a group but not in a channel.
 */
import { expect, it, vi } from 'vitest'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { useCollectionPicker } from './use-collection-picker'

vi.mock('@/stores/chat', () => ({
  // The chat id doubles as the row's type, so a chat called `channel` is a channel.
  useChatStore: () => ({ facade: {}, rowOf: (type: string) => ({ type }) }),
}))

it.each([
  ['group', ['m', 'a', 'o']],
  ['channel', ['a', 'o']],
])('offers only rights that a %s grants', async (type, rights) => {
  vi.spyOn(confirmDialog, 'prompt').mockResolvedValue('Saturday')
  // Cancelling ends `createList` before it would need the empty facade.
  const dialog = vi.spyOn(confirmDialog, 'present').mockResolvedValue({ role: 'cancel', data: {} })
  await useCollectionPicker().createList(type, 'playlist')
  const buttons = [...rights, 'cancel'].map((role) => ({ role }))
  expect(dialog.mock.lastCall![0]).toMatchObject({ buttons })
})
