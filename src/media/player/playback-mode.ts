import { shallowRef, watch } from 'vue'
import { readLocalStorage, writeLocalStorage } from '@/platform/local-storage'
import type { PlaybackMode } from './types'

const STORAGE_KEY = 'kiv.playbackMode'

/** In the order in which the mode button steps through them. */
export const PLAYBACK_MODES: readonly PlaybackMode[] = ['down', 'up', 'one', 'shuffle', 'stop']

/** What follows when a track ends. Kept on this device. */
export const playbackMode = shallowRef(readMode())

watch(playbackMode, (mode) => writeLocalStorage(STORAGE_KEY, mode), { flush: 'sync' })

/** Sets and returns the next mode. */
export function cyclePlaybackMode(): PlaybackMode {
  const next = PLAYBACK_MODES.indexOf(playbackMode.value) + 1
  return (playbackMode.value = PLAYBACK_MODES[next % PLAYBACK_MODES.length]!)
}

function readMode(): PlaybackMode {
  const stored = readLocalStorage(STORAGE_KEY)
  return PLAYBACK_MODES.find((mode) => mode === stored) ?? 'down'
}
