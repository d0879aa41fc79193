import { expect, it, vi } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import { syncAnimationSettings } from '@/media/pictures/animation-settings'
import { useNotePlayback } from './use-note-playback'

let deliver = () => {}
const bytes = new Promise((resolve) => {
  deliver = () => resolve({ url: 'blob:note', release() {} })
})
vi.mock('@/files/cache/get-media-blob-cache', () => ({
  getMediaBlobCache: () => ({ acquireForPlayback: () => bytes }),
}))
vi.mock('@/stores/files/ports', () => ({ whenFilesReadable: async () => {} }))

it('plays no sound for a note that was scrolled away while its bytes were loading', async () => {
  syncAnimationSettings({ messageAnimations: 'off' })
  const element = { play: vi.fn(async () => {}), pause() {}, error: null }
  const isVisible = shallowRef(true)
  const scope = effectScope()
  const note = scope.run(() =>
    useNotePlayback({
      fileId: 'note',
      video: shallowRef(element as unknown as HTMLVideoElement),
      isComplete: () => true,
      isVisible: () => isVisible.value,
      duration: () => 1,
    }),
  )!

  const early = note.toggle()
  isVisible.value = false
  await nextTick()
  deliver()
  await early
  expect(element.play).not.toHaveBeenCalled()

  isVisible.value = true
  await note.toggle()
  expect(element.play).toHaveBeenCalledOnce()
  expect(note.state.value).toBe('playing')
  scope.stop()
})
