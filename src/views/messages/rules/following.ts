export interface Arrival {
  /** The newest row is the person's own. */
  own: boolean
  /** How many unread rows were added below the last one. */
  added: number
  /** Milliseconds since the time before. */
  sinceLast: number
}

const BURST_MS = 1000

/** Whether so much comes at once that the view stays, for the person to read on. */
export const arrivalUnsticks = ({ own, added, sinceLast }: Arrival): boolean =>
  !own && (added > 1 || (added === 1 && sinceLast < BURST_MS))
