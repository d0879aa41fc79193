/*
 * Maps each playback mode to its icon; the `Record` type rejects a missing mode.
 */
import { arrowDown, arrowUp, repeat, shuffle, stop } from 'ionicons/icons'
import type { PlaybackMode } from '../player/types'

export const PLAYBACK_MODE_ICONS: Readonly<Record<PlaybackMode, string>> = {
  down: arrowDown,
  up: arrowUp,
  one: repeat,
  shuffle,
  stop,
}
