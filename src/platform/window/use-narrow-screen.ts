import { useMediaQuery } from '@vueuse/core'

export { useMediaQuery }

/** Whether the screen is only wide enough for a single column. */
export const useNarrowScreen = () => useMediaQuery('(max-width: 767.98px)')
