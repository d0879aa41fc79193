/*
 * Checks the toast that explains why a track does not play. The store, the file lookup and the
 * toasts are mocked, so the real playing code runs against one song that is not downloaded. The
 * tests share and change that song and the store, so each sets what it relies on, and the one that
 * marks the song as deleted comes last.
 */
import { expect, test, vi } from 'vitest'
import { fileRow } from '@test/support/files/file-row'
import { DownloadStalledError } from '@/files/transfer/errors'
import { translate } from '@/locales'
import { showToast } from '@/shell/dialogs/toast'
import { playListWithToast } from './play-track-list'

vi.mock('@/shell/dialogs/toast', () => ({ showToast: vi.fn() }))
/**
 * Hoisted along with the mocks, so that the store exists before their factories need it.
 */
const store = vi.hoisted(() => ({
  isDisconnected: false,
  // Reads the field at each call, so a later `Object.assign` takes effect.
  isOutOfReach: () => store.isDisconnected,
  ensureFileHere: async () => {},
}))
vi.mock('@/stores/chat', () => ({ useChatStore: () => store }))
const song = fileRow({ id: 'song', chatId: 'tea', chunks: ['a'] })
vi.mock('@/stores/files/file-descriptions', () => ({ fileDescriptions: async () => [song] }))

test.each([
  [true, true, 'File is still coming: 0%'],
  [false, true, 'Track unavailable: the file is not on this device'],
  [true, false, 'Track unavailable: the file is not on this device'],
])(
  'says why a track that was not downloaded does not play; online: %s, with a relay: %s',
  async (onLine, hasRelay, message) => {
    vi.stubGlobal('navigator', { onLine })
    Object.assign(store, { isDisconnected: !hasRelay })
    await playListWithToast([{ fileId: 'song', chatId: 'tea' }], {})
    expect(showToast).toHaveBeenLastCalledWith(expect.objectContaining({ message }))
  },
)

test('says that a track which was still coming does not come, because nobody has it', async () => {
  vi.stubGlobal('navigator', { onLine: true })
  const ensureFileHere = () => Promise.reject(new DownloadStalledError('song', 'no-answer'))
  Object.assign(store, { isDisconnected: false, ensureFileHere })
  await playListWithToast([{ fileId: 'song', chatId: 'tea' }], {})
  // The download's failure is not awaited by `playListWithToast`, so its toast may follow after
  // the call has returned.
  await vi.waitFor(() =>
    expect(showToast).toHaveBeenLastCalledWith(
      expect.objectContaining({ message: translate('file_message.stalled') }),
    ),
  )
})

test('says that a track was deleted', async () => {
  song.isDeleted = true
  await playListWithToast([{ fileId: 'song', chatId: 'tea' }], {})
  expect(showToast).toHaveBeenLastCalledWith(expect.objectContaining({ message: 'File deleted' }))
})
