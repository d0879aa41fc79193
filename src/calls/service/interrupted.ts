import { logError } from '@/base/errors'
import { buildCallEndEnvelope, buildCallExitEnvelope } from '@/protocol/events/builders'
import type { ProtocolEvent } from '@/protocol/types'
import { EMPTY_CALL_MS } from './call-timing'
import type { CallState } from './state'

/**
 * Ends the attempts to restore a call that was cut off, and logs the call's summary, unless others turn out to be still
 * in the call.
 */
export function finishInterruptedCall(state: CallState): void {
  const interrupted = state.giveUpInterrupted()
  // We have just returned to this very call, which the others never left. It has not ended.
  if (!interrupted || interrupted.cid === state.session?.cid) return
  const { deps, leftCalls } = state
  const { chatId, cid, did, peers, reached, talk, roster } = interrupted
  const publish = (event: ProtocolEvent) =>
    deps
      .sendCallEvent(event, chatId)
      .catch(logError('[CallService] Не удалось записать итог оборванного звонка:'))
  const summary = buildCallEndEnvelope(
    did,
    cid,
    talk.from,
    secondsBetween(talk.from, talk.to),
    roster,
  )
  // Perhaps only we have lost the connection, and the others are still talking to each other. One of them can be
  // another device of ours.
  const hadSeveral = peers.length > 1 || reached.size > 1
  if (deps.canHear(chatId) || !hadSeveral) return void publish(summary)
  void publish(buildCallExitEnvelope(did, cid, deps.getDeviceId()))
  const overAt = Date.now() + EMPTY_CALL_MS
  leftCalls.set(cid, { chatId, cid, summary, others: new Map(), overAt })
}

export const secondsBetween = (from: number, to: number): number =>
  Math.max(0, Math.round((to - from) / 1000))

/** Whether a call by this member continues the one that was cut off. */
export function isReturningPeer({ interrupted }: CallState, chatId: string, did: string): boolean {
  if (interrupted?.chatId !== chatId || !interrupted.peers.includes(did)) return false
  return Date.now() <= interrupted.until
}
