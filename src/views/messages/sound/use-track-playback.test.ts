import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import { fileRow } from '@test/support/files/file-row'
import { shownFileOf } from '../files/shown-file'
import { useTrackPlayback } from './use-track-playback'

vi.mock('@/media/player/use-audio-player', () => ({
  useAudioPlayer: () => ({
    playStarts: 0,
    isActiveFile: () => false,
    toggleFile: async () => ({ road: 'refuse', why: 'no-bytes' }),
  }),
}))

test.each([
  ['is cancelled', {}, false],
  ['fails', { downloadError: 'The disk is full' }, false],
  ['has to wait for a member', { downloadStalled: 'no-answer', downloadError: 'Stalled' }, true],
] as const)('a track whose download %s', async (_, end, isStillAwaited) => {
  const shown = (fields: Partial<Parameters<typeof fileRow>[0]>) =>
    shownFileOf('song', fileRow({ id: 'song', chatId: 'tea', chunks: ['a', 'b'], ...fields }))
  const file = shallowRef(shown({}))
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const options = { chatId: 'tea', duration: () => 60 }
  const { toggle, isWaiting } = scope.run(() =>
    useTrackPlayback(
      () => file.value,
      options,
      () => {},
    ),
  )!
  toggle()
  file.value = shown({ downloadStatus: 'partial' })
  await nextTick()
  expect(isWaiting.value).toBe(true)
  file.value = shown({ downloadStatus: 'none', ...end })
  await nextTick()
  expect(isWaiting.value).toBe(isStillAwaited)
})
