/*
 * Runs `useNotePlayback` in an effect scope with a fake video element and mocked file access. Both
 * tests share one promise for the bytes, and it stays resolved once delivered, so the test that
 * needs them to be still loading has to come first.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import { syncAnimationSettings } from '@/media/pictures/animation-settings'
import { mediaPorts } from '@/media/ports'
import { useNotePlayback } from './use-note-playback'

let deliver = () => {}
const bytes = new Promise((resolve) => {
  deliver = () => resolve({ url: 'blob:note', release() {} })
})
vi.mock('@/files/cache/get-media-blob-cache', () => ({
  getMediaBlobCache: () => ({
    acquireForPlayback: () => bytes,
    isStreamLost: async () => false,
  }),
}))
vi.mock('@/stores/files/ports', () => ({ whenFilesReadable: async () => {} }))

function showNote() {
  // Without the silent loop, `play` is called only through `toggle`, and a note without sound is
  // "idle" instead of "muted".
  syncAnimationSettings({ messageAnimations: 'off' })
  const element = { play: vi.fn(async () => {}), pause() {}, error: null }
  const isVisible = shallowRef(true)
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const note = scope.run(() =>
    useNotePlayback({
      fileId: 'note',
      video: shallowRef(element as unknown as HTMLVideoElement),
      isComplete: () => true,
      isVisible: () => isVisible.value,
      duration: () => 1,
    }),
  )!
  return { element, isVisible, note }
}

it('plays no sound for a note that was scrolled away while its bytes were loading', async () => {
  const { element, isVisible, note } = showNote()
  const early = note.toggle()
  isVisible.value = false
  // The visibility watcher has to run before the bytes arrive. Its `stop` raises the press count,
  // so the waiting `play` finds its own press outdated and gives up.
  await nextTick()
  deliver()
  await early
  expect(element.play).not.toHaveBeenCalled()

  isVisible.value = true
  await note.toggle()
  expect(element.play).toHaveBeenCalledOnce()
  expect(note.state.value).toBe('playing')
})

it.each(['isCallBusy', 'isRecording'] as const)(
  'ends the sound of a note when a microphone would pick it up: %s',
  async (port) => {
    const isBusy = shallowRef(false)
    mediaPorts.fill({ [port]: () => isBusy.value })
    onTestFinished(() => mediaPorts.fill({ [port]: null }))
    // This lets the test run alone too. Delivering again has no effect on a settled promise.
    deliver()
    const { note } = showNote()
    await note.toggle()
    expect(note.state.value).toBe('playing')

    isBusy.value = true
    await nextTick()
    expect(note.state.value).toBe('idle')
    // The user may want to hear it nevertheless.
    await note.toggle()
    // The port is still busy here: only the change to busy ends the sound, and a later press is
    // not refused.
    expect(note.state.value).toBe('playing')
  },
)
