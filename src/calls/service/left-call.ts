import { logError } from '@/base/errors'
import { deviceOfSpot, didOfSpot, type IncomingCallEvent, spotOf } from '@/protocol/events/calls'
import { EMPTY_CALL_MS, PEER_RECOVERY_MS } from './call-timing'
import { heardInCall } from './company'
import { secondsBetween } from './interrupted'
import type { LeftCall } from './session'
import type { CallState } from './state'
import type { ObservedCall } from './types'
import { dropCallNote } from './unfinished-call'

/** Follows who is still in a call that we left. */
export function followLeftCall(state: CallState, chatId: string, event: IncomingCallEvent): void {
  if (event.kind === 'end') dropCallNote(event.cid)
  const leftCall = 'cid' in event ? state.leftCalls.get(event.cid) : undefined
  if (leftCall?.chatId !== chatId) return
  const spot = spotOf(event.from, event.device)
  // Unlike an exit, these never come late with the history.
  if (event.kind === 'heartbeat' || event.kind === 'leave') leftCall.lastHeard = Date.now()
  if (event.kind === 'end') state.leftCalls.delete(event.cid)
  else if (event.kind === 'heartbeat') leftCall.others.set(spot, Date.now())
  else if (event.kind === 'leave' || event.kind === 'exit') {
    if (leftCall.others.delete(spot)) leftCall.emptySince = Date.now()
  }
}

/** Logs the summaries of the calls that we left, if everybody else has left them too without doing so. */
export function summarizeLeftCalls(state: CallState, now: number): void {
  for (const leftCall of state.leftCalls.values()) summarizeIfOver(state, leftCall, now)
}

function summarizeIfOver(state: CallState, leftCall: LeftCall, now: number): void {
  const { deps } = state
  // Without a relay we hear nobody, so the call need not be empty.
  if (!deps.canHear(leftCall.chatId)) leftCall.emptySince = now
  const { others } = leftCall
  for (const [spot, lastSeen] of others)
    // An app that crashed never says that it left. After a pause of this page, the others need a moment
    // to be heard again.
    if (now - lastSeen > PEER_RECOVERY_MS && others.delete(spot)) leftCall.emptySince = now
  if (others.size || now - leftCall.emptySince < EMPTY_CALL_MS) return
  const { chatId, cid } = leftCall
  state.leftCalls.delete(cid)
  // Our own event does not come back to us, and we may have heard the others after we left.
  if (state.forget(chatId, 'звонок кончился', cid)) state.notify()
  deps
    .sendCallEvent(wholeSummary(leftCall), chatId)
    .catch(logError('[CallService] Summary not sent:'))
}

/** Returns the summary with the time that the others went on talking after we had left. */
function wholeSummary({ summary, lastHeard }: LeftCall): LeftCall['summary'] {
  // Only the end of an unanswered call is sealed in advance.
  if (!lastHeard || 'transport' in summary || !summary.dur) return summary
  return { ...summary, dur: secondsBetween(Number(summary.st), lastHeard) }
}

/** Follows whether others are in the call that the user has declined or left. */
export function followCallOfOthers(
  state: CallState,
  chatId: string,
  event: IncomingCallEvent,
): void {
  const { leftToOthers } = state
  const call = leftToOthers.get(chatId)
  if (!call || !('cid' in event) || event.cid !== call.cid) return
  const { kind, from, device: fromDevice } = event
  if (kind === 'heartbeat') {
    leftToOthers.set(chatId, { ...call, from, fromDevice, ongoing: true, lastSeen: Date.now() })
    if (!call.ongoing) state.notify()
  } else if (kind === 'end') leftToOthers.delete(chatId)
  // If others are still in the call, their next heartbeat sets `ongoing` again.
  else if (kind === 'leave' && from === call.from)
    leftToOthers.set(chatId, { ...call, ongoing: false })
}

/** Returns the call that the user has declined or left in the chat, if others are still in it. */
export function runningCallOfOthers(state: CallState, chatId: string): ObservedCall | undefined {
  const call = state.leftToOthers.get(chatId)
  return call?.ongoing && Date.now() - call.lastSeen <= EMPTY_CALL_MS ? call : undefined
}

/**
 * Shows the call that the user has declined or left again if they want to join it after all. The caller may
 * still be waiting for others to answer.
 */
export function reviveCallOfOthers(state: CallState, chatId: string): ObservedCall | undefined {
  const call = state.leftToOthers.get(chatId)
  const spot = call && heardInCall(state, chatId, call.cid)
  if (!spot) return undefined
  const [from, fromDevice] = [didOfSpot(spot), deviceOfSpot(spot)]
  const fromName = state.nameOf(chatId, from)
  return state.observe({ ...call, from, fromDevice, fromName, ongoing: true })
}
