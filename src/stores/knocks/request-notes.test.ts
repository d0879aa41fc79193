/*
 * Plays the part of another tab by changing the stored note and dispatching a `storage` event by
 * hand, then checks that the refused flag follows.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { MemoryStorage } from '@test/support/memory-storage'

it('learns from another tab that a request was refused, and that it was sent again', async () => {
  onTestFinished(() => void vi.unstubAllGlobals())
  const tab = new EventTarget()
  vi.stubGlobal('localStorage', new MemoryStorage())
  vi.stubGlobal('addEventListener', tab.addEventListener.bind(tab))
  // Imported only after the stubs, because the module reads localStorage and registers its
  // listener while it loads.
  const { isRequestRefused } = await import('./request-notes')
  const key = 'kiv-refused-request:tea'
  for (const text of ['1', undefined]) {
    if (text) localStorage.setItem(key, text)
    else localStorage.removeItem(key)
    tab.dispatchEvent(Object.assign(new Event('storage'), { key }))
    expect(isRequestRefused('tea')).toBe(Boolean(text))
  }
})
