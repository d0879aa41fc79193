/*
 * Checks that overlapping tones share one tab lock. The synthesizer is mocked, so the test itself
 * decides when a tone has ended.
 */
import { expect, it, vi } from 'vitest'
import { sleep } from '@/base/sleep'
import { tryTabLock } from '@/platform/tabs/tab-locks'
import { CALL_DECLINED_RINGTONE, RECONNECT_KNOCK_RINGTONE } from './outgoing-melodies'
import { playDeclinedTone, playReconnectKnock } from './player'
import { play } from './synthesizer'

vi.mock('./synthesizer', () => ({ canPlay: async () => true, play: vi.fn(() => ({})) }))

it('plays a tone while the last one dies away, and then lets other tabs play', async () => {
  await playReconnectKnock()
  await playDeclinedTone()
  const { calls } = vi.mocked(play).mock
  expect(calls.map(([tone]) => tone)).toEqual([RECONNECT_KNOCK_RINGTONE, CALL_DECLINED_RINGTONE])
  expect(await tryTabLock('kiv.call.sound')).toBeUndefined()

  // Each tone reports its own end, and the lock is freed only after the last one.
  for (const [, , onDone] of calls) onDone?.()
  // The release runs in a promise callback, which needs a turn first.
  await sleep()
  expect(await tryTabLock('kiv.call.sound')).toBeDefined()
})
