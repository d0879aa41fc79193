/*
 * Runs the synchronisation on two fake players, with events and times set by hand. It covers the
 * correction of drift, waiting for data, a dub that ends before the video, and a browser that
 * refuses to play sound.
 */
import { setMaxListeners } from 'node:events'
import { expect, it, vi } from 'vitest'
import { syncDubTrack } from './sync-dub-track'

// Node suspects a leak in more than ten listeners.
setMaxListeners(20)

/** The part of a media element that the synchronisation uses. */
class Player extends EventTarget {
  currentTime = 10
  playbackRate = 1
  duration = 60
  readyState = 4
  ended = false
  paused = true

  async play(): Promise<void> {
    this.paused = false
  }

  /**
   * Like a real element, it reports no pause if it was paused already. The synchronisation counts
   * its own pauses by these events, so an extra one would look like the user's.
   */
  pause(): void {
    if (this.paused) return
    this.paused = true
    this.emit('pause')
  }

  emit = (event: string) => this.dispatchEvent(new Event(event))
}

function start() {
  const [video, dub, onBlocked] = [new Player(), new Player(), vi.fn<() => void>()]
  // The video plays before the synchronisation starts, which reads from this that the user wants
  // it to play.
  video.paused = false
  const elements = [video, dub] as unknown as HTMLMediaElement[]
  const sync = syncDubTrack(elements[0]!, elements[1]!, { onBlocked })
  return { video, dub, onBlocked, sync }
}

it('corrects a small drift by the speed, and a large one by a jump', () => {
  const { video, dub, sync } = start()
  sync.start()
  video.playbackRate = 1.5
  dub.currentTime = 10.1
  video.emit('timeupdate')
  // The dub is 0.1 s ahead, so it plays 3% slower than the video: 1.5 * 0.97 = 1.455.
  expect(dub.playbackRate).toBeCloseTo(1.455)
  // 0.3 s is above the limit of 0.25 s for a jump.
  dub.currentTime = 10.3
  video.emit('timeupdate')
  expect([dub.currentTime, dub.playbackRate]).toEqual([10, 1.5])
})

it('holds both while one side lacks data, but stays paused after a pause by the user', () => {
  const { video, dub, sync } = start()
  sync.start()
  dub.emit('waiting')
  expect([video.paused, dub.paused]).toEqual([true, true])
  dub.emit('canplay')
  expect([video.paused, dub.paused]).toEqual([false, false])
  // This pause was not made by the synchronisation, so it ends the wish to play, and the next
  // "canplay" starts nothing.
  video.pause()
  dub.emit('canplay')
  expect([video.paused, dub.paused]).toEqual([true, true])
})

it('plays the video on after it lacked data, even if the dub is over', () => {
  const { video, dub, sync } = start()
  sync.start()
  // The ended dub counts as ready in spite of its low `readyState`. The video at 10 s is past its
  // 5 s, so the dub is not started again.
  Object.assign(dub, { ended: true, readyState: 2, duration: 5 })
  video.emit('waiting')
  video.emit('canplay')
  expect(video.paused).toBe(false)
})

it('pauses the video if the browser wants a press before the dub may sound', async () => {
  const { video, dub, sync, onBlocked } = start()
  dub.play = () => Promise.reject(new DOMException('A press is needed', 'NotAllowedError'))
  sync.start()
  // The refusal arrives through a rejected promise, so only after `start` has returned.
  await vi.waitFor(() => expect(onBlocked).toHaveBeenCalledTimes(1))
  expect(video.paused).toBe(true)
})
