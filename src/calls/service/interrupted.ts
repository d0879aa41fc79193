import { logError } from '@/base/errors'
import { buildCallEndEnvelope } from '@/protocol/events/builders'
import type { CallState } from './state'

/** Ends the attempts to restore a call that was cut off, and logs the call's summary. */
export function finishInterruptedCall(state: CallState): void {
  const interrupted = state.giveUpInterrupted()
  // We have just returned to this very call, which the others never left. It has not ended.
  if (!interrupted || interrupted.cid === state.session?.cid) return
  const { chatId, cid, did, talk, roster } = interrupted
  state.deps
    .sendCallEvent(
      buildCallEndEnvelope(did, cid, talk.from, secondsBetween(talk.from, talk.to), roster),
      chatId,
    )
    .catch(logError('[CallService] Не удалось записать итог оборванного звонка:'))
}

export const secondsBetween = (from: number, to: number): number =>
  Math.max(0, Math.round((to - from) / 1000))

/** Whether a call by this member continues the one that was cut off. */
export function isReturningPeer({ interrupted }: CallState, chatId: string, did: string): boolean {
  if (interrupted?.chatId !== chatId || !interrupted.peers.includes(did)) return false
  return Date.now() <= interrupted.until
}
