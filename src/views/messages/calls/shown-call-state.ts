import {
  type CallRecord,
  callState,
  callWasConnected,
  RING_EXPIRY_MS,
} from '@/protocol/events/calls'

/**
 * Returns the state of a call, given everything that is known of it. A caller whom nobody answers gives
 * up after a while. If their app was closed by then, they tell the others only once it is open again.
 * `isHeard` tells whether somebody announces themselves in the call. Their entries may arrive much later, and they may
 * have joined before they heard that the others had ended it. `isCallerRefused` tells whether the caller may no longer
 * publish in the channel, so that nobody can answer.
 */
export function shownCallState(
  call: CallRecord,
  now: number,
  isHeard = false,
  isCallerRefused = false,
): ReturnType<typeof callState> {
  if (isHeard) return 'ongoing'
  // Without the offer, entries may be missing too.
  const isGivenUp =
    call.initiator !== '' &&
    !callWasConnected(call) &&
    (isCallerRefused || now - call.startedAt > RING_EXPIRY_MS)
  return callState(isGivenUp ? { ...call, durationSec: call.durationSec ?? 0 } : call, now)
}
