/*
 * Hands a page note from its keeper to a waiting taker while storage removals lag.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { MemoryStorage } from '@test/support/memory-storage'
import { awaitPageNote, keepPageNote } from './page-notes'

it('gives no other tab a note that was removed, although it sees the removal late', async () => {
  const storage = new MemoryStorage()
  const remove = storage.removeItem.bind(storage)
  // The 50 ms outlast the lock's handover but end well within the 500 ms that `awaitPageNote`
  // sleeps before reading.
  storage.removeItem = (key) => void setTimeout(remove, 50, key)
  vi.stubGlobal('localStorage', storage)
  onTestFinished(() => void vi.unstubAllGlobals())
  const endNote = keepPageNote('note', 'plan.txt')
  const taken = awaitPageNote('note')
  endNote()
  expect(await taken).toBeNull()
})
