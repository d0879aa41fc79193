import { expect, test, vi } from 'vitest'
import { fileRow } from '@test/support/files/file-row'
import { showToast } from '@/shell/dialogs/toast'
import { playListWithToast } from './play-track-list'

vi.mock('@/shell/dialogs/toast', () => ({ showToast: vi.fn() }))
vi.mock('@/stores/chat', () => ({ useChatStore: () => ({ ensureFileHere: async () => {} }) }))
vi.mock('@/stores/files/file-descriptions', () => ({
  fileDescriptions: async () => [fileRow({ id: 'song', chatId: 'tea', chunks: ['a'] })],
}))

test.each([
  [true, 'File is still coming: 0%'],
  [false, 'Track unavailable: the file is not on this device'],
])(
  'says why a track that was not downloaded does not play; online: %s',
  async (onLine, message) => {
    vi.stubGlobal('navigator', { onLine })
    await playListWithToast([{ fileId: 'song', chatId: 'tea' }], {})
    expect(showToast).toHaveBeenLastCalledWith(expect.objectContaining({ message }))
  },
)
