/*
 * Checks that an open tab sends the receipts that a closed one had saved, using two queues that
 * share a page and storage.
 */
import { expect, it, vi } from 'vitest'
import { loseTab } from '@test/support/lose-tab'
import { MemoryStorage } from '@test/support/memory-storage'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'
import { ReceiptQueue } from './receipt-queue'

it('sends from the remaining tab what another saw just before it was closed', async () => {
  useVirtualTime()
  const page = Object.assign(new EventTarget(), { hidden: false })
  vi.stubGlobal('document', page)
  vi.stubGlobal('localStorage', new MemoryStorage())
  const send = vi.fn(async () => ({ ok: true, value: {} }) as const)
  // Created before anything is saved, so its constructor finds nothing to take over.
  new ReceiptQueue(send)
  new ReceiptQueue(() => new Promise(() => {})).add('tea', 'a')
  page.hidden = true
  page.dispatchEvent(new Event('visibilitychange'))

  loseTab()
  await until(() => expect(send).toHaveBeenCalledWith({ chat: 'tea', messages: ['a'] }))
})
