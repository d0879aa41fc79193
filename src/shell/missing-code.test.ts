/*
 * Checks that a failed load of the toast code does not set off the warning about missing code
 * again and again.
 */
import { expect, test, vi } from 'vitest'
import { sleep } from '@/base/sleep'
import { loadToasts } from './dialogs/toast'
import { reportMissingCode } from './missing-code'
import { handleMissingChunk } from './stale-chunks'

vi.mock('./dialogs/toast', () => {
  const loadToasts = vi.fn(failToLoad)
  // Both names share one mock, so creating a toast would count as another load.
  return { loadToasts, createToast: loadToasts }
})

/** Fails as an import does during an outage, which the page reports by an event. */
async function failToLoad(): Promise<never> {
  const error = new TypeError('Failed to fetch dynamically imported module')
  void handleMissingChunk(error, {
    isOnline: () => false,
    isServerReachable: async () => false,
    reload: () => {},
    hasUserActed: () => false,
    now: Date.now,
    storage: null,
  })
  throw error
}

test('asks once for the code of the warning about missing code if that is missing too', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  reportMissingCode()
  // This calls the plain function, not the mock, so the one call expected below is the warning's
  // own.
  await expect(failToLoad()).rejects.toThrow()
  // Leaves time for a repeated attempt to show up.
  await sleep(100)
  expect(loadToasts).toHaveBeenCalledOnce()
})
