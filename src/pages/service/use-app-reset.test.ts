/*
 * Checks the question that useAppReset asks before it erases the app's data. Each case passes its
 * own promise of per-chat counts through a fake space source and compares the message given to the
 * confirmation dialog. The dialog is declined each time, so no reset runs.
 */
import { expect, test, vi } from 'vitest'
import { fakeStores } from '@test/support/fakes/stores'
import type { ChatRow } from '@/client/contract/types'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { spaceStorePorts } from '@/stores/space'
import { useAppReset } from './use-app-reset'

const inChat = (chat: string) => ({ chat, bytes: 2048, count: 1 })

const QUESTION = 'profile.danger.reset_message'

test.each([
  [
    'names the files that only this device has',
    Promise.resolve([inChat('tea'), inChat('work'), inChat('storage')]),
    `${QUESTION}\n\nNobody else has confirmed having a copy of 4.0 KB.`,
  ],
  ['does not name files of the app itself', Promise.resolve([inChat('storage')]), QUESTION],
  ['does not wait for a count that never ends', new Promise<never>(() => {}), QUESTION],
])('the question before a reset %s', async (_, counts, question) => {
  const { contract } = fakeStores()
  // The work chat has no row here, yet its bytes still count as the user's: 2048 + 2048 gives 4.0
  // KB, without the system chat.
  contract.push('chats', [{ id: 'tea' }, { id: 'storage', isSystem: true }] as ChatRow[])
  spaceStorePorts.fill({
    loadSource: async () => ({
      view: vi.fn(),
      onlyHereByChat: () => counts,
      dropOnlyHere: async () => 0,
      reclaim: async (short) => ({ bytes: 0, short }),
    }),
  })
  const ask = vi.spyOn(confirmDialog, 'confirmDestructive').mockClear().mockResolvedValue(false)
  const { reset } = useAppReset()
  // An impatient user presses twice.
  await Promise.all([reset(), reset()])
  // One message for two presses: the second returns while the first is still counting.
  expect(ask.mock.calls.map(([, message]) => message)).toEqual([question])
})
