import { sharedObserver } from '@/media/shared-observer'

/** Reports whether a tile is in view or almost so. All tiles share one observer. */
export const observeTile = sharedObserver({ scrollMargin: '96px' })
