/*
 * Checks that the question of removeOnlyHere names the number of files when it is known and leaves
 * it out when it is 0, while both wordings give the size.
 */
import { expect, test, vi } from 'vitest'
import { fakeStores } from '@test/support/fakes/stores'
import '@/locales/on-demand'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { useSpaceActions } from './use-space-actions'

test.each([
  [3, 'holds 3 files nobody else has: 2.0 KB'],
  [0, 'holds files nobody else has: 2.0 KB'],
])('names the number of the last copies if it is known: %d', async (count, words) => {
  fakeStores()
  const ask = vi.spyOn(confirmDialog, 'confirmDestructive').mockResolvedValue(false)
  await useSpaceActions(() => {}).removeOnlyHere({ chat: 'tea', bytes: 2048, count })
  expect(ask.mock.lastCall?.[1]).toContain(words)
})
