/*
 * Runs file actions against a fake chat store and checks what the user would notice: which files
 * count as asked for, which toasts appear and whether the media viewer opens. A fake download does
 * not end by itself. It leaves its resolver in the shared `downloads` map, so a test decides when,
 * in which order and with what result it ends. Network state sits in `connection`, which tests
 * change in place. The mocks and the map outlive a test, so exact counts and lists rely on earlier
 * entries having been cleared or never made.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, shallowRef, watch } from 'vue'
import { MemoryStorage } from '@test/support/memory-storage'
import { DownloadStalledError } from '@/files/transfer/errors'
import { DOWNLOAD_ALL_PREFIX, isFileAsked } from '@/stores/files/asked-files'
import { showToast } from '@/shell/dialogs/toast'
import { closeOnNavigation } from '@/shell/navigation/overlays'
import { ChatPanes, visibleChats } from '@/stores/panes'
import { showInViewer } from '../../screen/viewer/show-in-viewer'
import { failureText, toast } from './file-toasts'
import { openListedFile } from './open-listed-file'
import { resumeDownloadAll } from './request-file-action'
import { runFileAction } from './run-file-action'

// Only the imported `toast` becomes a spy. `failureText` and `reportFailure` stay real, and what
// they call within their own module is not replaced, so a reported failure shows up in `showToast`
// instead.
vi.mock('./file-toasts', async (original) => ({ ...(await original<object>()), toast: vi.fn() }))

vi.mock('@/shell/dialogs/toast', () => ({ showToast: vi.fn() }))
vi.mock('../../screen/viewer/show-in-viewer', () => ({ showInViewer: vi.fn() }))

/**
 * `vi.mock` calls are moved above the other statements, and `vi.hoisted` makes sure that this
 * object exists by then.
 */
const connection = vi.hoisted(() => ({ isDisconnected: false, cutOff: '' }))
vi.mock('@/stores/chat', () => ({
  // Each call builds a new store with the flags of that moment, so a change to `connection` counts
  // from the next `useChatStore()` on.
  useChatStore: () => ({
    ...connection,
    isOutOfReach: (chatId: string) => chatId === connection.cutOff,
    // The id decides the file: `lost` has no metadata, ids starting with `far` still need a
    // download, and other files are complete.
    getFileMetadata: async (id: string) =>
      id !== 'lost' && {
        id,
        chatId: 'tea',
        name: 'plans.zip',
        mime: id === 'photo' ? 'image/png' : 'application/zip',
        downloadStatus: id.startsWith('far') ? 'none' : 'complete',
        downloadStalled: id === 'far and gone' ? 'no-answer' : undefined,
      },
    // The resolver also takes a promise, so passing a rejected one makes the download fail.
    ensureFileHere: (id: string) => new Promise<void>((resolve) => downloads.set(id, resolve)),
  }),
}))
vi.mock('@/stores/files/ports', () => ({
  nodeFiles: () => null,
  whenMediaPreloader: async () => undefined,
}))
vi.mock('@/stores/space', () => ({ useSpaceStore: () => ({ maybeAsk: async () => {} }) }))

/** Ends the running downloads, by file. */
const downloads = new Map<string, (end?: Promise<void>) => void>()

test('"Download all" also shows the pictures that have arrived by themselves', async () => {
  const seen: boolean[] = []
  // The watcher runs in a later microtask, so it sees the mark only if the mark outlasts the
  // synchronous part of the action.
  watch(
    () => isFileAsked('photo'),
    (isAsked) => seen.push(isAsked),
  )
  await runFileAction({ action: 'download-all', chatId: 'tea', fileIds: ['photo'] })
  expect(seen[0]).toBe(true)
  expect(isFileAsked('photo')).toBe(false)
})

test('"Download all" fetches two files at once, while the others count as asked for', async () => {
  const fileIds = ['far 1', 'far 2', 'far 3']
  const isDone = runFileAction({ action: 'download-all', chatId: 'tea', fileIds })
  await vi.waitFor(() => expect([...downloads.keys()]).toEqual(['far 1', 'far 2']))
  expect(fileIds.map(isFileAsked)).toEqual([true, true, true])
  // Ending the second download frees a turn while the first still runs, so the third can start.
  // The mark of `far 2` is cleared before its turn is given back.
  downloads.get('far 2')!()
  await vi.waitFor(() => expect(downloads.has('far 3')).toBe(true))
  expect(fileIds.map(isFileAsked)).toEqual([true, false, true])
  // Resolving `far 2` again has no effect, as its promise is already settled.
  for (const end of downloads.values()) end()
  await isDone
  expect(fileIds.some(isFileAsked)).toBe(false)
})

test('goes on with "Download all" after its page was closed', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  const fileIds = ['far a', 'far b', 'far c', 'far d']
  const isDone = runFileAction({ action: 'download-all', chatId: 'tea', fileIds })
  await vi.waitFor(() => expect(downloads.has('far b')).toBe(true))
  downloads.get('far a')!()
  await vi.waitFor(() => expect(downloads.has('far c')).toBe(true))
  // The note is rewritten before the next turn starts. Once `far c` runs, it lists `far b`, `far
  // c` and `far d`, but no longer `far a`.
  const note = localStorage.getItem(localStorage.key(0)!)!
  for (const id of fileIds.slice(1)) {
    await vi.waitFor(() => expect(downloads.has(id)).toBe(true))
    downloads.get(id)!()
  }
  await isDone
  // A finished run removes its note, so no later page fetches the files again.
  expect(localStorage).toHaveLength(0)

  downloads.clear()
  // Putting the old note back under a key with the same prefix imitates a page that was closed
  // halfway.
  localStorage.setItem(`${DOWNLOAD_ALL_PREFIX}closed`, note)
  resumeDownloadAll()
  await vi.waitFor(() => expect([...downloads.keys()]).toEqual(['far b', 'far c']))
  for (const end of downloads.values()) end()
})

test.each(['photo', 'plans'])(
  'opens a downloaded file, but not over a dialog or while the user is writing (%s)',
  async (fileId) => {
    // While this is true, the registered overlay counts as open. Stopping the scope at the end of
    // the test takes the registration with it.
    const isCovered = shallowRef(true)
    const scope = effectScope()
    scope.run(() => closeOnNavigation(() => isCovered.value, vi.fn()))
    ChatPanes.assign('tea')
    visibleChats.set(['tea'])
    onTestFinished(() => {
      scope.stop()
      ChatPanes.clear()
      visibleChats.set([])
      vi.unstubAllGlobals()
      vi.clearAllMocks()
    })
    const download = () => runFileAction({ action: 'file-download', chatId: 'tea', fileId })
    // The action resolves only after the pause for double presses, as the mocked viewer never
    // opens. The next call therefore counts as a new press.
    await download()
    expect(showInViewer).not.toHaveBeenCalled()
    expect(toast).toHaveBeenCalledExactlyOnceWith('plans.zip — the file is here', 2000)
    isCovered.value = false
    await download()
    expect(showInViewer).toHaveBeenCalledOnce()

    // Each read of `activeElement` finds one more letter in the draft, which is how typing looks
    // to code that compares two reads.
    const draft = { value: '' }
    vi.stubGlobal('document', {
      visibilityState: 'visible',
      hasFocus: () => true,
      get activeElement() {
        draft.value += 'a'
        return draft
      },
    })
    await download()
    expect(showInViewer).toHaveBeenCalledOnce()
    expect(toast).toHaveBeenCalledTimes(2)
  },
)

test('a second press on "Save all" saves no file again', async () => {
  const request = { action: 'save-all', chatId: 'tea', fileIds: ['lost'] } as const
  // Both calls have the same key and share one run. Two runs would each report the missing file,
  // giving two toasts.
  await Promise.all([runFileAction(request), runFileAction(request)])
  expect(toast).toHaveBeenCalledOnce()
})

test('says that a file is unavailable if nothing is known of it', async () => {
  await runFileAction({ action: 'file-open', chatId: 'tea', fileId: 'lost' })
  expect(toast).toHaveBeenCalledWith('File unavailable', undefined, 'warning')
})

test('tells of the download of a file that was picked from a list, and why it does not come', async () => {
  vi.stubGlobal('navigator', { onLine: true })
  const shown = () => vi.mocked(showToast).mock.calls.map(([{ message }]) => message)
  const opening = openListedFile({ id: 'far and gone', chatId: 'tea' })
  await vi.waitFor(() => expect(shown()).toEqual(['Download started']))
  const stall = new DownloadStalledError('far and gone', 'no-answer')
  // The action fails, then `openListedFile` reads the metadata again and finds `no-answer` there,
  // which gives the second toast.
  downloads.get('far and gone')!(Promise.reject(stall))
  await opening
  expect(shown()).toEqual(['Download started', expect.stringContaining('Nobody online has this')])
})

test('does not say that nobody has a file of a chat whose server is offline', async () => {
  vi.stubGlobal('navigator', { onLine: true })
  connection.cutOff = 'tea'
  onTestFinished(() => void (connection.cutOff = ''))
  // The toasts of the previous test would otherwise be counted here.
  vi.mocked(showToast).mockClear()
  const opening = openListedFile({ id: 'far and gone', chatId: 'tea' })
  await vi.waitFor(() => expect(showToast).toHaveBeenCalledOnce())
  const stall = new DownloadStalledError('far and gone', 'no-answer')
  downloads.get('far and gone')!(Promise.reject(stall))
  await opening
  const shown = vi.mocked(showToast).mock.calls.map(([{ message }]) => message)
  // The second text is the action's own report. `openListedFile` adds no stall text for a chat
  // that is out of reach.
  expect(shown).toEqual(['Download started', 'Failed to download file: No connection'])
})

test('gives the reason if the disk was full before a download began', () => {
  const error = new DOMException('No room', 'QuotaExceededError')
  const text = 'Failed to download file: no space left on the device'
  expect(failureText(error, 'chat_view.download_failed')).toBe(text)
})

test('does not say that nobody has a file while this device is offline or reaches no relay', () => {
  // The error stays the same in all three cases, so only the connection can change the text.
  const textIf = (onLine: boolean, isDisconnected = false) => {
    vi.stubGlobal('navigator', { onLine })
    Object.assign(connection, { isDisconnected })
    return failureText(new DownloadStalledError('photo', 'no-answer'), 'chat_view.save_failed')
  }
  expect(textIf(true)).toContain('Nobody online has this file')
  expect(textIf(false)).toBe('Failed to save file: No connection')
  expect(textIf(true, true)).toBe('Failed to save file: No connection')
})
