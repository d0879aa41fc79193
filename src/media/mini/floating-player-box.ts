import { shallowRef } from 'vue'

export type Box = Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom'>

/** What the mini player covers of the window, in pixels. Undefined unless it floats. */
export const floatingPlayerBox = shallowRef<Box>()
