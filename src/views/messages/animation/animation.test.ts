/*
 * Checks the length read from GIF fixtures, and when the playback gate lets an animation run. The
 * gate gets a fake observer, so the test itself reports visibility. Its steps must keep their
 * order, since each starts from the state that the one before has left.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import { syncAnimationSettings } from '@/media/pictures/animation-settings'
import { gifDurationMs } from './gif-duration'
import { useAnimationPlayback } from './use-animation-playback'

test('a GIF lasts the sum of its frames, each at least 100 ms, as far as its data goes', () => {
  // Its frames have delays of 0, 250 and 3,000 ms.
  const gif = readFileSync('test/fixtures/media/uneven.gif')
  expect(gifDurationMs(gif)).toBe(3350)
  // The cut falls before the last frame's delay, so 3,000 ms are missing: 100 + 250 = 350.
  expect(gifDurationMs(gif.subarray(0, gif.lastIndexOf('21f904', undefined, 'hex')))).toBe(350)
  expect(gifDurationMs(gif.subarray(0, 13))).toBeNull()
  expect(gifDurationMs(readFileSync('test/fixtures/media/photo.png'))).toBeNull()
})

test('an animation plays once per appearance, always or never, as the setting says', async () => {
  let report: (isVisible: boolean) => void
  const observeVisibility = (_: Element, listener: typeof report) => {
    report = listener
    return () => {}
  }
  const scope = effectScope()
  // The element is only passed on to the fake observer.
  const gate = scope.run(() =>
    useAnimationPlayback(shallowRef({} as Element), { observeVisibility }),
  )!
  const playsAfter = async (change: () => void) => {
    change()
    // The gate resets a finished cycle in a watcher, which runs after the current code, so reading
    // `playing` at once could show the old state.
    await nextTick()
    return gate.playing.value
  }
  const mode = (messageAnimations: string) => () => syncAnimationSettings({ messageAnimations })

  expect(await playsAfter(mode('once'))).toBe(false)
  expect(await playsAfter(() => report(true))).toBe(true)
  expect(await playsAfter(gate.noteCycleComplete)).toBe(false)
  await playsAfter(() => report(false))
  expect(await playsAfter(() => report(true))).toBe(true)
  // One for each time the element came into view. Finishing a cycle does not raise the token.
  expect(gate.playToken.value).toBe(2)
  expect(await playsAfter(mode('off'))).toBe(false)
  await playsAfter(mode('always'))
  expect(await playsAfter(() => report(false))).toBe(true)
  scope.stop()
})
