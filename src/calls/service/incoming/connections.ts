import { logError } from '@/base/errors'
import { spotOf } from '@/protocol/events/calls'
import { admit, sendHeartbeat } from '../participants'
import type { CallState } from '../state'
import { type EventOf, ownSession } from './known-calls'

/** An entry is heard at most this long after the first heartbeat. A later one is a return. */
const ENTRY_DELAY_MS = 5000

export function onEnter(state: CallState, chatId: string, event: EventOf<'enter'>): void {
  const session = ownSession(state, chatId, event)
  if (!session || state.current.stage === 'entering') return
  const spot = spotOf(event.from, event.device)
  const known = session.participants.get(spot)
  if (!admit(state, session, event)) return
  const isFirstEntry = !known || Date.now() - known.joinedAt < ENTRY_DELAY_MS
  if (isFirstEntry && !session.mesh?.isClosedByPeer(spot)) return
  // The page was reloaded, or the call continues in another tab. The old connection is dead, but it
  // would take long to notice.
  if (session.update(spot, { listenOnly: false })) state.notify()
  session.mesh?.renewPeer(spot).catch(logError('[CallService] Connection not renewed:'))
  sendHeartbeat(state, session)
}

export function onSignal(state: CallState, chatId: string, event: EventOf<'signal'>): void {
  const session = ownSession(state, chatId, event)
  const { from, device, to, toDevice, signal } = event
  if (!session || to !== session.did || (toDevice && toDevice !== session.device)) return
  if (!session.mesh) return console.warn('[CallService] A signal came before the mesh')
  const spot = spotOf(from, device)
  // Nobody may listen who is not shown as a participant.
  if (!session.participants.has(spot) && (signal.k !== 'offer' || !admit(state, session, event)))
    return
  session.mesh.handleSignal(spot, signal).catch(logError('[CallService] Signal not applied:'))
}
