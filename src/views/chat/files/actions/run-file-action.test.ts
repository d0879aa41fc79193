import { expect, test, vi } from 'vitest'
import { watch } from 'vue'
import { isFileAsked } from '@/stores/files/asked-files'
import { toast } from './file-toasts'
import { runFileAction } from './run-file-action'

vi.mock('./file-toasts', async (original) => ({ ...(await original<object>()), toast: vi.fn() }))

vi.mock('@/stores/chat', () => ({
  useChatStore: () => ({
    getFileMetadata: async (id: string) => id !== 'lost' && { id, downloadStatus: 'complete' },
  }),
}))

test('"Download all" also shows the pictures that have arrived by themselves', async () => {
  const seen: boolean[] = []
  watch(
    () => isFileAsked('photo'),
    (isAsked) => seen.push(isAsked),
  )
  await runFileAction({ action: 'download-all', chatId: 'tea', fileIds: ['photo'] })
  expect(seen[0]).toBe(true)
  expect(isFileAsked('photo')).toBe(false)
})

test('says that a file is unavailable if nothing is known of it', async () => {
  await runFileAction({ action: 'file-open', chatId: 'tea', fileId: 'lost' })
  expect(toast).toHaveBeenCalledWith('File unavailable', undefined, 'warning')
})
