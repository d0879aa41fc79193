/**
 * How an envelope arrived. Only live envelopes may ring, show a typing indicator or notify the
 * user.
 */
export type Arrival = 'live' | 'history' | 'quarantine'

/**
 * The possible outcomes of verifying an envelope, each mapped to whether a quarantined envelope
 * stays in quarantine.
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
  /** Our key for the content is missing or locked. The event stays pending in the log. */
  'content-waits-in-log': false,
  /** We have been removed. The event stays pending in the log until we are back. */
  'waits-for-return': false,
  intake: true,
  unlogged: false,
} as const satisfies Record<string, boolean>

export type RouteOutcome = keyof typeof ROUTE_OUTCOMES

/** Whether an envelope with this outcome stays in quarantine. False for unknown outcomes. */
export const staysInQuarantine = (outcome: string): boolean =>
  Object.hasOwn(ROUTE_OUTCOMES, outcome) && ROUTE_OUTCOMES[outcome as RouteOutcome]
