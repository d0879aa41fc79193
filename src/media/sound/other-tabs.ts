import { createTabChannel } from '@/platform/tabs/tab-channel'

// Only one tab of a browser plays at a time: whatever starts with sound pauses the other tabs.

const tabs = createTabChannel<'playing'>('kiv.sound', '[Sound] Another tab plays:')

export const pauseOtherTabs = (): void => tabs.announce('playing')

/** Calls `pause` when another tab starts to play. Returns a function that removes it. */
export const onOtherTabPlaying = (pause: () => void): (() => void) => tabs.subscribe(pause)
