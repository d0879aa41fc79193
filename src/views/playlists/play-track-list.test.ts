import { expect, test, vi } from 'vitest'
import { fileRow } from '@test/support/files/file-row'
import { showToast } from '@/shell/dialogs/toast'
import { playListWithToast } from './play-track-list'

vi.mock('@/shell/dialogs/toast', () => ({ showToast: vi.fn() }))
const connection = vi.hoisted(() => ({ isDisconnected: false }))
vi.mock('@/stores/chat', () => ({
  useChatStore: () => ({ ...connection, ensureFileHere: async () => {} }),
}))
vi.mock('@/stores/files/file-descriptions', () => ({
  fileDescriptions: async () => [fileRow({ id: 'song', chatId: 'tea', chunks: ['a'] })],
}))

test.each([
  [true, true, 'File is still coming: 0%'],
  [false, true, 'Track unavailable: the file is not on this device'],
  [true, false, 'Track unavailable: the file is not on this device'],
])(
  'says why a track that was not downloaded does not play; online: %s, with a relay: %s',
  async (onLine, hasRelay, message) => {
    vi.stubGlobal('navigator', { onLine })
    Object.assign(connection, { isDisconnected: !hasRelay })
    await playListWithToast([{ fileId: 'song', chatId: 'tea' }], {})
    expect(showToast).toHaveBeenLastCalledWith(expect.objectContaining({ message }))
  },
)
