/** How an envelope came in. Only what is live may ring, show a typing sign or tell the person. */
export type Arrival = 'live' | 'history' | 'quarantine'

/**
 * What verification can make of an envelope, and whether one that waits in the quarantine goes on
 * waiting after it.
 */
export const ROUTE_OUTCOMES = {
  'chat-gone': false,
  departed: false,
  signature: false,
  'strict-binding': false,
  'held-unknown-sender': true,
  'genesis-refused': false,
  'join-awaits-proof': false,
  'join-rejected': false,
  'join-waits-in-log': false,
  'held-unknown-inviter': true,
  'held-not-member': true,
  /** Its content needs an own key that is not usable now. The log carries the event. */
  'content-waits-in-log': false,
  intake: true,
  unlogged: false,
} as const satisfies Record<string, boolean>

export type RouteOutcome = keyof typeof ROUTE_OUTCOMES

/** Outcomes that are not named end the wait. */
export const keepsWaiting = (outcome: string): boolean =>
  Object.hasOwn(ROUTE_OUTCOMES, outcome) && ROUTE_OUTCOMES[outcome as RouteOutcome]
