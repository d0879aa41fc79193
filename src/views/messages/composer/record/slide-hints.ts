import { CANCEL_X } from './press'

const FADE_PX = 120
const MIN_OPACITY = 0.3

/** Whether letting go now throws the recording away. */
export const isCancelling = (dragX: number): boolean => dragX < CANCEL_X

/** Returns the opacity of the hint to slide, which fades once the finger has moved `deadZone` px. */
export const slideHintOpacity = (dragX: number, deadZone = 0): number =>
  Math.abs(dragX) < deadZone ? 1 : Math.max(MIN_OPACITY, 1 - Math.abs(dragX) / FADE_PX)
