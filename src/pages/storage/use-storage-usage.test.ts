/*
 * Checks when clearChat asks before it clears. The fake source knows of last copies in one chat,
 * reports unconfirmed bytes for another, and has nothing on the third. The dialog is declined each
 * time, so only the chat that needs no question may reach the space.clear command.
 */
import { expect, test, vi } from 'vitest'
import { fakeStores } from '@test/support/fakes/stores'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { spaceStorePorts } from '@/stores/space'
import { useStorageUsage } from './use-storage-usage'

vi.mock('@/shell/dialogs/toast', () => ({ showOutcome() {} }))

test('asks before it clears the last copies of a chat, and only then', async () => {
  const { contract } = fakeStores()
  contract.push('space', { usedBytes: 0, unknown: true })
  spaceStorePorts.fill({
    loadSource: async () => ({
      view: vi.fn(),
      onlyHereByChat: async () => [{ chat: 'alone', bytes: 2048, count: 1 }],
      dropOnlyHere: async () => 0,
      // These 4096 bytes are missing from onlyHereByChat, so they exceed its 0 and lead to the
      // unconfirmed warning.
      unconfirmedBytes: async (chat) => (chat === 'freed elsewhere' ? 4096 : 0),
      reclaim: async (short) => ({ bytes: 0, short }),
    }),
  })
  const ask = vi.spyOn(confirmDialog, 'confirmDestructive').mockResolvedValue(false)
  const { clearChat } = useStorageUsage()
  expect(await clearChat('alone')).toBe(false)
  expect(ask).toHaveBeenCalledOnce()
  expect(await clearChat('shared')).toBe(true)
  expect(ask).toHaveBeenCalledOnce()
  expect(await clearChat('freed elsewhere')).toBe(false)
  expect(ask.mock.lastCall?.[1]).toBe('Nobody else has confirmed having a copy of 4.0 KB.')
  // Once the page is no longer shown, a needed question counts as declined without being asked, so
  // the number of calls stays at 2.
  expect(await clearChat('alone', () => false)).toBe(false)
  expect(ask).toHaveBeenCalledTimes(2)
  const cleared = contract.asked.filter(({ name }) => name === 'space.clear')
  expect(cleared.map(({ params }) => params)).toEqual([{ chat: 'shared' }])
})
