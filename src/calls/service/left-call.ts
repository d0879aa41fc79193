import { logError } from '@/base/errors'
import { type IncomingCallEvent, spotOf } from '@/protocol/events/calls'
import { EMPTY_CALL_MS, GREETING_MS, PEER_RECOVERY_MS } from './call-timing'
import { secondsBetween } from './interrupted'
import type { LeftCall } from './session'
import type { CallState } from './state'
import { dropCallNote } from './unfinished-call'

/** Follows who is still in a call that we left. */
export function followLeftCall(state: CallState, chatId: string, event: IncomingCallEvent): void {
  if (event.kind === 'end') dropCallNote(event.cid)
  if (event.kind === 'heartbeat' && event.addressees) noteRestorer(state, chatId, event)
  const leftCall = 'cid' in event ? state.leftCalls.get(event.cid) : undefined
  if (leftCall?.chatId !== chatId) return
  // Somebody who answers just as the others hang up finds nobody, and logs an end without a length. Only those who
  // have talked know it.
  if (event.kind === 'end' && (event.hasLength || !hasLength(leftCall)))
    return void state.leftCalls.delete(event.cid)
  const { others } = leftCall
  const spot = spotOf(event.from, event.device)
  const now = Date.now()
  if (event.kind === 'heartbeat') others.set(spot, now)
  // Heartbeats and leave events only arrive live, so people were still talking just now. A single device that is left
  // in the call does not make the talk longer.
  const isLive = event.kind === 'heartbeat' || event.kind === 'leave'
  if (isLive && others.size > 1) leftCall.lastHeard = now
  if (event.kind !== 'leave' && event.kind !== 'exit' && event.kind !== 'end') return
  // The last one out logs the end at once, unless others hang up at the same moment. An exit may come late with the
  // history, and its sender may be back since.
  const wait = event.kind === 'exit' ? EMPTY_CALL_MS : GREETING_MS
  if (others.delete(spot)) leftCall.overAt = Math.max(leftCall.overAt, now + wait)
}

/**
 * Notes that a member is still in a call that we have left: it was cut off, and they are calling the others back. They log
 * its end when they give up.
 */
function noteRestorer(
  { leftCalls }: CallState,
  chatId: string,
  { from, device }: IncomingCallEvent,
): void {
  const spot = spotOf(from, device)
  for (const leftCall of leftCalls.values())
    if (leftCall.chatId === chatId && leftCall.others.has(spot))
      leftCall.others.set(spot, Date.now())
}

/** Logs the summaries of the calls that we left, if everybody else has left them too without doing so. */
export function summarizeLeftCalls(state: CallState, now: number): void {
  for (const leftCall of state.leftCalls.values()) summarizeIfOver(state, leftCall, now)
}

function summarizeIfOver(state: CallState, leftCall: LeftCall, now: number): void {
  const { deps } = state
  // Without a relay we hear nobody, so the call need not be empty.
  if (!deps.canHear(leftCall.chatId)) leftCall.overAt = now + EMPTY_CALL_MS
  const { others } = leftCall
  for (const [spot, lastSeen] of others)
    // An app that crashed never says that it left. After a pause of this page, the others need a moment
    // to be heard again.
    if (now - lastSeen > PEER_RECOVERY_MS && others.delete(spot))
      leftCall.overAt = now + EMPTY_CALL_MS
  if (others.size || now < leftCall.overAt) return
  const { chatId, cid } = leftCall
  state.leftCalls.delete(cid)
  // Our own event does not come back to us, and we may have heard the others after we left.
  if (state.forget(chatId, 'звонок кончился', cid)) state.notify()
  deps
    .sendCallEvent(wholeSummary(leftCall), chatId)
    .catch(logError('[CallService] Summary not sent:'))
}

// Only the end of an unanswered call is sealed in advance.
const hasLength = ({ summary }: LeftCall): boolean =>
  !('transport' in summary) && Boolean(summary.dur)

/** Returns the summary with the time that the others went on talking after we had left. */
function wholeSummary({ summary, lastHeard }: LeftCall): LeftCall['summary'] {
  if (!lastHeard || 'transport' in summary || !summary.dur) return summary
  return { ...summary, dur: secondsBetween(Number(summary.st), lastHeard) }
}
