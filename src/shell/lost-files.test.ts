/*
 * Checks that the note of a closed page is reported once, and that files already sent or still
 * being sent are not.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { MemoryStorage } from '@test/support/memory-storage'
import { sendOrTellLater, tellLostFiles } from './lost-files'

const { showOutcome } = vi.hoisted(() => ({ showOutcome: vi.fn<() => void>() }))
vi.mock('./dialogs/toast', () => ({ showOutcome }))

it('names the files that a closed page was sending, once, and none that are still on their way', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  await sendOrTellLater(['sent.txt'], async () => {})
  localStorage.setItem('kiv-sending-files:closed', JSON.stringify(['plan.txt', 'map.png']))
  // The lock held by `sendOrTellLater` makes this report skip `slow.txt`. The next call finds the
  // closed note already removed.
  await sendOrTellLater(['slow.txt'], tellLostFiles)
  await tellLostFiles()
  expect(showOutcome.mock.calls).toEqual([['danger', 'Failed to send: plan.txt, map.png']])
})
