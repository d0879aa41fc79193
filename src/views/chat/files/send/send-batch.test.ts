/*
 * Runs a batch of two files against a stubbed store and checks the toast for a partial and for a
 * total failure.
 */
import { expect, test, vi } from 'vitest'
import { pickedFromFile } from '@/files/describe/picked-file'
import { showOutcome } from '@/shell/dialogs/toast'
import { sendBatch } from './send-batch'

vi.mock('@/shell/dialogs/toast', () => ({ showOutcome: vi.fn() }))
// sendBatch calls what sustain returns once the sending ends, so the fake must return a function.
vi.mock('@/stores/screen-state', () => ({
  screenState: () => ({ activityService: { sustain: () => () => {} } }),
}))

test.each([
  [['map.png'], 'Failed to send: map.png'],
  [['plan.txt', 'map.png'], 'Failed to send files'],
])('names the files that failed if others were sent: %j', async (unsent, message) => {
  const names = ['plan.txt', 'map.png']
  const store = {
    // The store accepts the batch in both cases. With nothing sent, no refusal is recorded, which
    // leads to the general text.
    sendFilesTo: async () => ({ ok: true, value: { fileIds: names } }) as const,
    fileSendOutcome: async () => ({ sentCount: 2 - unsent.length, errors: unsent, unsent }),
  }
  const files = names.map((name) => pickedFromFile(new File([], name)))
  expect(await sendBatch(store, { chat: 'tea', files })).toBe(false)
  expect(showOutcome).toHaveBeenLastCalledWith('danger', message)
})
