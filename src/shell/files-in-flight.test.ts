/*
 * Checks which files are reported as unsent after a page closes, with localStorage in memory and
 * the toast, node and chat store mocked. A closed page is imitated by a note whose key no running
 * send holds. `tellLostFiles` or a focus event then picks it up, and the calls of `showOutcome`
 * are compared whole. The tests share that mock, so those after the first clear its calls.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { MemoryStorage } from '@test/support/memory-storage'
import { acquireTabLock } from '@/platform/tabs/tab-locks'
import { tellLostFiles, watchLostFiles, whileSendingFiles } from './files-in-flight'

const { showOutcome } = vi.hoisted(() => ({ showOutcome: vi.fn<() => void>() }))
vi.mock('./dialogs/toast', () => ({ showOutcome }))
const { nodeFacade } = vi.hoisted(() => ({ nodeFacade: vi.fn<() => object | null>(() => null) }))
vi.mock('@/client/node/current-node', () => ({ nodeFacade }))
// The snapshot counts as seen, so a report does not wait for the chat list. Only `tea` has a
// title; notes with other ids are told without a chat.
vi.mock('@/stores/chat', () => ({
  useChatStore: () => ({
    chatsSnapshotSeen: true,
    rowOf: (id: string) => (id === 'tea' ? { title: 'Tea time' } : undefined),
  }),
}))

it('names the files that a closed page was sending, once, and none that are still on their way', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  await whileSendingFiles('tea', ['sent.txt'], async () => {})
  localStorage.setItem('kiv-sending-files:closed', JSON.stringify(['plan.txt', 'map.png']))
  // This report runs while `slow.txt` is being sent, so it has to skip that note and take only the
  // closed one. The next call then finds nothing left to tell.
  await whileSendingFiles('tea', ['slow.txt'], tellLostFiles)
  await tellLostFiles()
  expect(showOutcome.mock.calls).toEqual([['danger', 'Failed to send: plan.txt, map.png']])
})

it.each([
  { holder: 'the page', node: null, lost: 'plan.txt, map.png' },
  { holder: 'a local node', node: {}, lost: 'map.png' },
])('names accepted files only if they were with the page: $holder', async ({ node, lost }) => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  nodeFacade.mockReturnValue(node)
  showOutcome.mockClear()
  await whileSendingFiles('tea', ['plan.txt', 'map.png'], async (onTaken) => {
    onTaken(['map.png'])
    // The live note is copied before `whileSendingFiles` removes it. Without a local node,
    // `onTaken` leaves both names in it; with one, only `map.png` remains.
    const note = localStorage.getItem(localStorage.key(0)!)!
    localStorage.setItem('kiv-sending-files:closed', note)
  })
  await tellLostFiles()
  expect(showOutcome.mock.calls).toEqual([['danger', `Failed to send: ${lost}`]])
})

it('names the chat that a closed page was sending files to', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  showOutcome.mockClear()
  let closed: [key: string, note: string] | undefined
  await whileSendingFiles('tea', ['plan.txt', 'map.png'], async () => {
    const key = localStorage.key(0)!
    // The key is kept too, because the chat is read from it: `kiv-sending-files:tea <uuid>` gives
    // `tea`.
    closed = [key, localStorage.getItem(key)!]
  })
  localStorage.setItem(...closed!)
  await tellLostFiles()
  const text = 'Failed to send: plan.txt, map.png (to "Tea time")'
  expect(showOutcome.mock.calls).toEqual([['danger', text]])
})

it('names the files of a tab that is closed while this one stays open', async () => {
  const page = new EventTarget()
  vi.stubGlobal('localStorage', new MemoryStorage())
  // `watchLostFiles` adds its focus listener through the global function, which now leads to
  // `page`.
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page))
  onTestFinished(() => void vi.unstubAllGlobals())
  showOutcome.mockClear()
  watchLostFiles()
  const key = 'kiv-sending-files:other'
  // Holding the lock named like the note imitates a tab that is still open.
  const close = await acquireTabLock(key)
  localStorage.setItem(key, JSON.stringify(['plan.txt']))
  page.dispatchEvent(new Event('focus'))
  await Promise.resolve()
  expect(showOutcome).not.toHaveBeenCalled()
  close()
  // The focus listener returns no promise to await, so the result is polled.
  await vi.waitFor(() =>
    expect(showOutcome.mock.calls).toEqual([['danger', 'Failed to send: plan.txt']]),
  )
})

it('names two of many files and counts the others', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  showOutcome.mockClear()
  const photos = Array.from({ length: 90 }, (_, at) => `${at}.jpg`)
  localStorage.setItem('kiv-sending-files:tea 1', JSON.stringify(photos))
  await tellLostFiles()
  // 90 names less the two shown leave 88.
  const text = 'Failed to send: 0.jpg, 1.jpg and 88 others (to "Tea time")'
  expect(showOutcome.mock.calls).toEqual([['danger', text]])
})
