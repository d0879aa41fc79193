// All durations are in milliseconds.

/** How often each participant announces itself. */
export const HEARTBEAT_MS = 5000
/** How long a participant without a connection, or a call seen elsewhere, lives without a heartbeat. */
export const PARTICIPANT_EXPIRY_MS = 15_000
/** A call in which nobody announces themselves for this long is over. */
export const EMPTY_CALL_MS = HEARTBEAT_MS + 3000
/** Everybody in a call greets a newcomer at once, so it takes no longer than this. */
export const GREETING_MS = 2000
/** Of two who answer a call at the same moment, one may need this much longer to enter it. */
export const JOINT_ENTRY_MS = 500
/** How long a participant may stay disconnected. */
export const PEER_RECOVERY_MS = 60_000
/** How long a participant stays after its connection has failed for good. */
export const PEER_FAILED_GRACE_MS = 20_000

/** How long a call that was cut off is redialled. */
export const RECONNECT_WINDOW_MS = 600_000
/** The shortest time between two redials. */
export const RECONNECT_ATTEMPT_MS = 5000
/** After this, every member redials, not only the one whose DID is the smallest. */
export const RECONNECT_TAKEOVER_MS = 20_000

export const PENDING_EVENTS_TTL_MS = 60_000
export const PENDING_EVENTS_MAX = 50

/** The longest random delay of a heartbeat that answers a query. */
export const QUERY_ANSWER_JITTER_MS = 500
/** The shortest time between two queries to one chat. */
export const QUERY_THROTTLE_MS = 30_000

export const CALL_TICK_MS = 2000
/** How often a page looks for calls that closed pages have left. */
export const UNFINISHED_CALL_LOOK_MS = 60_000
/** How long a newcomer who was told that the call is full waits for a connection nevertheless. */
export const FULL_GRACE_MS = 3000

/** The most devices in a call, ours included. */
export const MESH_LIMITS = { video: 5, audio: 10 } as const
/** Of the devices of another member, only these many can take part at once. */
export const MAX_DEVICES_PER_MEMBER = 2
