export interface MessageArrival {
  /** Whether the newest row is our own message. */
  own: boolean
  /** The number of unread rows appended. */
  added: number
  /** Milliseconds since the previous arrival. */
  sinceLast: number
}

const BURST_MS = 1000

/**
 * Whether messages arrive in a burst, in which case the view stops following the newest row so that
 * the user can keep reading.
 */
export const arrivalUnsticks = ({ own, added, sinceLast }: MessageArrival): boolean =>
  !own && (added > 1 || (added === 1 && sinceLast < BURST_MS))
