/*
 * Tests what happens to a track that the user asked to play before its download ended: how long it
 * is shown as waiting, when it stops counting as asked for, and whether it starts during a call.
 * The audio player is mocked, and a test drives the download by replacing the file's state and
 * then awaiting a tick so that watchers can react. All tests use the same file id and the same
 * mock.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import { fileRow } from '@test/support/files/file-row'
import { mediaPorts } from '@/media/ports'
import { isFileAsked } from '@/stores/files/asked-files'
import { shownFileOf } from '../files/shown-file'
import { useTrackPlayback } from './use-track-playback'

/**
 * Calls to vi.mock are moved above the imports, so the function that its factory uses has to be
 * hoisted too.
 */
const toggleFile = vi.hoisted(() => vi.fn(async () => ({ road: 'refuse', why: 'no-bytes' })))
vi.mock('@/media/player/use-audio-player', () => ({
  useAudioPlayer: () => ({ playStarts: 0, isActiveFile: () => false, toggleFile }),
}))

const shown = (fields: Partial<Parameters<typeof fileRow>[0]>) =>
  shownFileOf('song', fileRow({ id: 'song', chatId: 'tea', chunks: ['a', 'b'], ...fields }))

/** The play button of a song whose state can be changed. */
function button(fields: Parameters<typeof shown>[0]) {
  const file = shallowRef(shown(fields))
  // The scope stands in for a mounted component: stopping it ends the watchers created inside,
  // which is how a test imitates a row scrolled out of view.
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const options = { chatId: 'tea', duration: () => 60 }
  const playback = scope.run(() =>
    useTrackPlayback(
      () => file.value,
      options,
      () => {},
    ),
  )!
  return { file, scrollAway: () => scope.stop(), ...playback }
}

// The last case has an error as well as a stall, and the stall decides: the track is still
// awaited.
test.each([
  ['is cancelled', {}, false],
  ['fails', { downloadError: 'The disk is full' }, false],
  ['has to wait for a member', { downloadStalled: 'no-answer', downloadError: 'Stalled' }, true],
] as const)('a track whose download %s', async (_, end, isStillAwaited) => {
  const { file, toggle, isWaiting } = button({})
  toggle()
  file.value = shown({ downloadStatus: 'partial' })
  // Without this tick, the change to partial and the next one would merge, and a watcher would see
  // just the final state.
  await nextTick()
  expect(isWaiting.value).toBe(true)
  file.value = shown({ downloadStatus: 'none', ...end })
  await nextTick()
  expect(isWaiting.value).toBe(isStillAwaited)
})

test.each([
  ['has arrived', 'complete', true],
  ['has arrived while it was off screen', 'complete', false],
  ['could not be downloaded', 'none', true],
] as const)('a track that %s does not count as asked for any more', async (_, end, isOnScreen) => {
  const { file, toggle, scrollAway } = button({ downloadStatus: 'partial' })
  toggle()
  expect(isFileAsked('song')).toBe(true)
  // Stopping the scope before the file changes shows that clearing the mark doesn't depend on a
  // watcher in that scope seeing the download complete.
  if (!isOnScreen) scrollAway()
  file.value = shown({ downloadStatus: end })
  await nextTick()
  expect(isFileAsked('song')).toBe(false)
})

test('a track that arrives during a call does not play in it', async () => {
  const isInCall = shallowRef(false)
  mediaPorts.fill({ isCallBusy: () => isInCall.value })
  // The ports outlive a test, so the call check is emptied again afterwards.
  onTestFinished(() => mediaPorts.fill({ isCallBusy: null }))
  const { file, toggle } = button({ downloadStatus: 'partial' })
  toggle()
  isInCall.value = true
  await nextTick()
  // The mock also records calls from earlier tests and from the press above. Clearing it here
  // limits the assertion to what the file's arrival triggers.
  toggleFile.mockClear()
  file.value = shown({ downloadStatus: 'complete' })
  await nextTick()
  expect(toggleFile).not.toHaveBeenCalled()
})
