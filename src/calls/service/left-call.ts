import { logError } from '@/base/errors'
import { type IncomingCallEvent, spotOf } from '@/protocol/events/calls'
import { EMPTY_CALL_MS } from './call-timing'
import type { CallState } from './state'

/** Follows who is still in the call that we left. */
export function followLeftCall(state: CallState, chatId: string, event: IncomingCallEvent): void {
  const { leftCall } = state
  if (leftCall?.chatId !== chatId || !('cid' in event) || event.cid !== leftCall.cid) return
  const spot = spotOf(event.from, event.device)
  if (event.kind === 'end') state.leftCall = undefined
  else if (event.kind === 'heartbeat') leftCall.others.add(spot)
  else if (event.kind === 'leave' || event.kind === 'exit') {
    if (leftCall.others.delete(spot)) leftCall.emptySince = Date.now()
  }
}

/** Logs the summary of the call that we left, if everybody else has left it too without doing so. */
export function summarizeLeftCall(state: CallState, now: number): void {
  const { leftCall, deps } = state
  if (!leftCall || leftCall.others.size || now - leftCall.emptySince < EMPTY_CALL_MS) return
  state.leftCall = undefined
  const { summary, chatId } = leftCall
  deps.sendCallEvent(summary, chatId).catch(logError('[CallService] Summary not sent:'))
}
