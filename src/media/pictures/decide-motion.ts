/*
 * Decides from a picture's type, the user's mode and the place of display whether it moves, and
 * gives the reason if it doesn't.
 */
import { normalizeMime } from '@/files/describe/media-types'
import type { AnimationSettings } from './animation-settings'

export type MotionVerdict =
  | { moving: true; why?: never }
  | { moving: false; why: 'still-form' | 'animations-off' | 'quiet-place' }

const ANIMATED_IMAGES = ['image/gif', 'image/webp', 'image/apng']
const QUIET_PLACES = ['list', 'header']

export const isVideoMime = (mime?: string): boolean => normalizeMime(mime).startsWith('video/')

export const isAnimatedMime = (mime?: string): boolean =>
  isVideoMime(mime) || ANIMATED_IMAGES.includes(normalizeMime(mime))

export function decideMotion(
  mime: string | undefined,
  place: string,
  { mode }: Pick<AnimationSettings, 'mode'>,
): MotionVerdict {
  // The first failed check supplies the reason, so a JPEG is "still-form" even when animations are
  // off. Modes "once" and "always" get the same verdict.
  if (!isAnimatedMime(mime)) return { moving: false, why: 'still-form' }
  if (mode === 'off') return { moving: false, why: 'animations-off' }
  return QUIET_PLACES.includes(place) ? { moving: false, why: 'quiet-place' } : { moving: true }
}
