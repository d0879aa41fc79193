import { logError } from '@/base/errors'
import {
  buildCallDeclineEnvelope,
  buildCallEndEnvelope,
  buildCallExitEnvelope,
} from '@/protocol/events/builders'
import type { ProtocolEvent } from '@/protocol/types'
import { EMPTY_CALL_MS, RECONNECT_WINDOW_MS } from './call-timing'
import type { CallState } from './state'
import type { KeptChoices, ObservedCall } from './types'

/**
 * Ends the attempts to restore a call that was cut off, and logs the call's summary, unless others turn out to be still
 * in the call.
 */
export function finishInterruptedCall(state: CallState): void {
  const interrupted = state.giveUpInterrupted()
  // We have just returned to this very call, which the others never left. It has not ended.
  if (!interrupted || interrupted.isTakenOver || interrupted.cid === state.session?.cid) return
  const { deps, leftCalls } = state
  const { chatId, cid, did, talk, roster } = interrupted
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
  // Perhaps only we have lost the connection, and the others are still talking, maybe to another device of ours.
  if (deps.canHear(chatId)) return void publish(summary)
  void publish(buildCallExitEnvelope(did, cid, deps.getDeviceId()))
  const overAt = Date.now() + EMPTY_CALL_MS
  leftCalls.set(cid, { chatId, cid, summary, others: new Map(), overAt })
}

/**
 * Goes on here with the attempts of another device or tab of ours to restore a call. `call` is the last one of them, which
 * we decline, so that it stops.
 */
export function takeOverRestoring(
  state: CallState,
  { chatId, cid, media, redialTo: peers = [] }: ObservedCall,
  kept: KeptChoices,
): void {
  const { deps } = state
  const [did, now] = [deps.getDidIn(chatId), Date.now()]
  finishInterruptedCall(state)
  state.interrupt({
    chatId,
    cid,
    media,
    did,
    peers,
    roster: [did],
    talk: { from: now, to: now },
    at: now,
    until: (state.redialledSince.get(chatId) ?? now) + RECONNECT_WINDOW_MS,
    lastAttemptAt: now,
    isTakenOver: true,
    reached: new Set(),
    kept,
    dropNote: undefined,
  })
  deps.tabs.announce({ kind: 'declined', chatId, cid })
  deps.sendEnvelope(buildCallDeclineEnvelope(did, cid, 'switched', deps.getDeviceId()), chatId)
}

export const secondsBetween = (from: number, to: number): number =>
  Math.max(0, Math.round((to - from) / 1000))

/** Whether a call by this member continues the one that was cut off. */
export function isReturningPeer({ interrupted }: CallState, chatId: string, did: string): boolean {
  if (interrupted?.chatId !== chatId || !interrupted.peers.includes(did)) return false
  return Date.now() <= interrupted.until
}
