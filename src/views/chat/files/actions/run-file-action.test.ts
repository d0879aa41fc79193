import { expect, test, vi } from 'vitest'
import { watch } from 'vue'
import { isFileAsked } from '@/stores/files/asked-files'
import { runFileAction } from './run-file-action'

vi.mock('@/stores/chat', () => ({
  useChatStore: () => ({
    getFileMetadata: async (id: string) => ({ id, downloadStatus: 'complete' }),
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
