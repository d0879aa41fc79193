import { shallowRef } from 'vue'

export type Box = Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom'>

/** What the mini player covers of the window, in pixels. Undefined unless it floats. */
export const floatingPlayerBox = shallowRef<Box>()

export const overlap = (a: Box, b: Box): boolean =>
  a.left < b.right && a.right > b.left && a.top < b.bottom && a.bottom > b.top
