import { useMediaQuery } from '@vueuse/core'

export { useMediaQuery }

/** A screen that has room for one column. */
export const useNarrowScreen = () => useMediaQuery('(max-width: 767.98px)')
