import { Listeners } from '@/base/listeners'
import { combineStops } from '@/base/combine-stops'
import { createTabChannel } from '@/platform/tabs/tab-channel'

// Only one tab of a browser plays at a time: whatever starts with sound pauses the other tabs.

const tabs = createTabChannel<'playing'>('kiv.sound', '[Sound] Another tab plays:')
const locks = new Listeners('[Sound] Not paused under the lock:')

export const pauseOtherTabs = (): void => tabs.announce('playing')

/** Pauses everything in this tab, when a lock screen is about to cover it. */
export const pauseUnderLock = (): void => locks.emit()

/**
 * Calls `pause` when another tab starts to play, and when a lock screen covers this one. Returns a
 * function that removes it.
 */
export const onPauseDue = (pause: () => void): (() => void) =>
  combineStops(tabs.subscribe(pause), locks.add(pause))
