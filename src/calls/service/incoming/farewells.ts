import { logError } from '@/base/errors'
import { deviceOfSpot, didOfSpot, spotOf } from '@/protocol/events/calls'
import { EMPTY_CALL_MS, GREETING_MS, PARTICIPANT_EXPIRY_MS } from '../call-timing'
import {
  findFormerAuthors,
  heardInCall,
  isDeserted,
  mayBeGreeted,
  peopleHeardInCall,
} from '../company'
import { replaceEndedCall } from '../entering'
import { finishInterruptedCall } from '../interrupted'
import { dropAnswer, hangUp, leave, stopRestoring } from '../leaving'
import { reconcile } from '../participants'
import type { CallSession } from '../session'
import type { CallState } from '../state'
import type { ObservedCall } from '../types'
import {
  answeredCall,
  type EventOf,
  isAnswered,
  isKnownHere,
  isOwnOtherDevice,
  ownSession,
} from './known-calls'

export function onLeave(
  state: CallState,
  chatId: string,
  event: EventOf<'leave' | 'exit' | 'end' | 'decline'>,
): void {
  const session = ownSession(state, chatId, event)
  forgetIfDeserted(state, chatId, event).catch(logError('[CallService] Peers not read:'))
  // The connections are still being prepared, so the caller does not count as a participant yet.
  const answered = answeredCall(state, chatId, event.cid)
  if (answered?.from === event.from && !answered.own) answered.hasCallerLeft = true
  const known = state.observed.get(chatId)
  // Expect a sign of the remaining members within this time. A device that is still in the call is
  // heard by then, unless it has lost its connection.
  if (known?.cid === event.cid) {
    known.lastSeen = Math.min(known.lastSeen, Date.now() - PARTICIPANT_EXPIRY_MS + EMPTY_CALL_MS)
    known.endsInSilence = true
  }
  if (known?.cid === event.cid && known.from === event.from && !known.own) {
    replaceCaller(state, known)
    stopRingingWithoutCaller(state, chatId, event)
  }
  // The user has hung up on another device. If others go on, their next heartbeat shows the call again.
  const isOwn = known?.own === 'device' && known.from === event.from
  if (isOwn && known.fromDevice === event.device && state.forget(chatId, 'left there', event.cid))
    state.notify()
  if (!session?.remove(spotOf(event.from, event.device))) return
  reconcile(session)
  state.notify()
  checkCompany(state, session, event.from)
}

/**
 * Names somebody else who is in a call, because the caller whom the call banner names has left or was removed. Returns
 * false if nobody else has been heard there.
 */
export function replaceCaller(state: CallState, call: ObservedCall): boolean {
  const { chatId, cid } = call
  const spot = heardInCall(state, chatId, cid)
  // Otherwise, the next member who announces the call replaces the caller.
  if (!spot || state.deps.isBlocked(didOfSpot(spot))) {
    state.updateObserved(call, { hasCallerLeft: true })
    return false
  }
  const [from, fromDevice] = [didOfSpot(spot), deviceOfSpot(spot)]
  const fromName = state.deps.getParticipantName(chatId, from)
  // A call that still rings must stop soon, unless the next heartbeat confirms that somebody is in it.
  const hasCallerLeft = !call.ongoing
  const callerSeen = Date.now()
  state.updateObserved(call, { from, fromDevice, fromName, hasCallerLeft, callerSeen })
  state.notify()
  return true
}

/**
 * Stops ringing for a caller who has hung up, unless at least two others are talking. Whoever has answered just then is
 * alone, and leaves within seconds.
 */
function stopRingingWithoutCaller(
  state: CallState,
  chatId: string,
  { cid, from }: { cid: string; from: string },
): void {
  const people = new Set(peopleHeardInCall(state, chatId, cid).heard)
  if (people.has(from) || people.size > 1) return
  if (people.size) stopRinging(state, chatId, cid)
  // The end follows at once. If somebody is heard before that, it must not ring in their name.
  else state.entered.add(cid)
}

/** Shows a call as one in progress, which the user can join although it does not ring. */
export function stopRinging(state: CallState, chatId: string, cid: string): void {
  state.entered.add(cid)
  const call = state.observed.get(chatId)
  if (call?.cid !== cid || call.ongoing) return
  state.updateObserved(call, { ongoing: true })
  state.notify()
}

async function forgetIfDeserted(
  state: CallState,
  chatId: string,
  event: { cid: string; from: string },
): Promise<void> {
  const isOver = (await isDeserted(state, chatId, event)) && !state.observed.get(chatId)?.own
  if (isOver && state.forget(chatId, 'everybody has left', event.cid)) state.notify()
}

/**
 * Handles the exit of a participant who hung up while we were offline. It can also be an old one of somebody
 * who has come back since, and who is then heard soon.
 */
export function onMissedExit(state: CallState, chatId: string, event: EventOf<'exit'>): void {
  const session = ownSession(state, chatId, event)
  const spot = spotOf(event.from, event.device)
  const now = Date.now()
  // If the connection expires before that, the call was not cut off, and nobody wants it back.
  if (session?.participants.get(spot)?.state !== 'connected') session?.reached.delete(spot)
  session?.after(EMPTY_CALL_MS, () => {
    const person = session.participants.get(spot)
    if (person && person.state !== 'connected' && person.lastSeen < now)
      onLeave(state, chatId, event)
  })
}

/**
 * Treats participants who have lost the right to publish in a channel as having left the call, once they have fallen
 * silent. They can talk on, but their events are refused: they can neither say that they hang up, nor connect again.
 */
export async function dropFormerAuthors(state: CallState, session: CallSession): Promise<void> {
  const { chatId, cid } = session
  const silent = () =>
    session.others.filter(
      ({ isSelf, state: link, lastSeen }) =>
        !isSelf && link !== 'connected' && Date.now() - lastSeen > EMPTY_CALL_MS,
    )
  if (!silent().length) return
  const isFormerAuthor = await findFormerAuthors(state, chatId)
  if (state.session !== session) return
  for (const { did: from, device } of silent()) {
    if (!isFormerAuthor(from)) continue
    session.leavers.add(from)
    onLeave(state, chatId, { kind: 'leave', cid, from, device })
  }
}

/**
 * Stops restoring a call that was cut off here, if the user has since been in another one of the chat on another
 * device, and has hung up there.
 */
export function onOwnMissedExit(
  state: CallState,
  chatId: string,
  { cid }: EventOf<'exit'>,
  sentAt = 0,
): void {
  const { interrupted } = state
  if (interrupted?.chatId !== chatId || interrupted.cid === cid) return
  if (sentAt <= interrupted.talk.to) return
  finishInterruptedCall(state)
  state.notify()
}

/** Leaves a call in which nobody else is left, now that `leaver` has gone. */
async function leaveIfDeserted(
  state: CallState,
  session: CallSession,
  leaver = session.did,
): Promise<void> {
  const { did: user } = session
  // Once everybody else has left, the user's devices do not go on by themselves with open microphones.
  const hasCompany = () => session.others.some(({ did }) => leaver === user || did !== user)
  if (hasCompany()) return
  if (await mayBeGreeted(state, session))
    return session.after(session.greetingMs, () => checkCompany(state, session, leaver))
  if (state.session === session && !hasCompany() && !replaceEndedCall(state))
    await leave(state, 'deserted')
}

const checkCompany = (...args: Parameters<typeof leaveIfDeserted>): void =>
  void leaveIfDeserted(...args).catch(logError('[CallService] Leaving an empty call:'))

export function onEnd(state: CallState, chatId: string, event: EventOf<'end'>): void {
  if (isAnswered(state, chatId, event.cid)) {
    // If only this attempt to restore a call has ended, we go on answering it. Its caller is still trying, and joins us
    // on hearing our first heartbeat.
    if (!event.addressees || !state.redialledSince.has(chatId)) endAnswer(state)
    return
  }
  const session = ownSession(state, chatId, event)
  // The end of an attempt to restore a call is only for those who are called back.
  if (session && !event.addressees) session.isEndLogged = true
  endWithHistory(state, chatId, event)
  onLeave(state, chatId, event)
  // We may have entered a call that was already over. But any member can claim that it is, so first
  // wait whether somebody in it answers us.
  if (session && !session.isInitiator)
    session.after(GREETING_MS, () => leaveIfNotGreeted(state, session))
}

function leaveIfNotGreeted(state: CallState, session: CallSession): void {
  if (state.current.stage !== 'waiting') return
  for (const { spot } of session.others) session.remove(spot)
  checkCompany(state, session)
}

/** Handles an exit or an end that may be old: it can only concern calls that we are not in. */
export function endWithHistory(
  state: CallState,
  chatId: string,
  event: EventOf<'exit' | 'end'>,
): void {
  endReconnecting(state, chatId, event)
  // Somebody may be answering at this moment.
  const call = state.observed.get(chatId)
  if (event.kind === 'end' && call?.cid === event.cid && call.from === event.from)
    state.entered.add(event.cid)
  if (event.kind === 'end' && state.forget(chatId, 'звонок кончился', event.cid)) state.notify()
}

/** A peer who hung up does not want the call back. */
export function endReconnecting(
  state: CallState,
  chatId: string,
  event: EventOf<'exit' | 'end'>,
): void {
  const { interrupted, session, attempt } = state
  if (interrupted?.chatId !== chatId || interrupted.cid !== event.cid) return
  if (!interrupted.peers.includes(event.from)) return
  state.giveUpInterrupted()
  state.notify()
  const { answer } = session ?? state
  if ((session ?? attempt)?.chatId === chatId && !answer)
    hangUp(state).catch(logError('[CallService] Ending a redial:'))
}

/** Gives up an answer to a call that is over, unless the user wants a new one in its place. */
export function endAnswer(state: CallState): void {
  if (!replaceEndedCall(state)) dropAnswer(state)
}

export function onDecline(state: CallState, chatId: string, event: EventOf<'decline'>): void {
  const { cid, from, reason } = event
  const session = ownSession(state, chatId, event)
  if (reason === 'full') {
    if (session && !session.isInitiator && state.current.stage !== 'talking')
      session.fullSince ??= Date.now()
    return
  }
  if (isOwnOtherDevice(state, chatId, from)) return declineWith(state, chatId, cid)
  const elsewhere = answeredCall(state, chatId, cid) ?? state.observed.get(chatId)
  // If the user goes on here with the attempts to restore the call, this member is not called back.
  if (elsewhere?.own && elsewhere.cid === cid)
    elsewhere.redialTo = elsewhere.redialTo?.filter((did) => did !== from)
  if (!session) declineNextRedial(state, chatId, event)
  const isGivenUp = state.observed.get(chatId)?.from === from
  if (isGivenUp && state.forget(chatId, `звонящий отказался (${reason})`, cid)) state.notify()
  if (!session || from === session.did) return
  // A member whose page was reloaded during the call can decline to return to it.
  if (session.participants.has(spotOf(from, event.device))) return onLeave(state, chatId, event)
  // They can also do so on another device, before we have noticed that the first one is gone.
  const lost = session.others.find(
    ({ did, state: link }) => did === from && (link === 'disconnected' || link === 'failed'),
  )
  if (lost) return onLeave(state, chatId, { ...event, device: lost.device })
  if (!session.decliners.has(from)) state.on.declined.emit(chatId, reason)
  session.decliners.add(from)
  leaveIfAllDeclined(state, session).catch(logError('[CallService] Ending a declined call:'))
}

/**
 * Does not call somebody again who declines the call that we are restoring, or our last attempt to do so, just after we
 * have given it up.
 */
function declineNextRedial(
  state: CallState,
  chatId: string,
  { cid, from }: EventOf<'decline'>,
): void {
  const { interrupted, answer, session } = state
  if (interrupted?.chatId !== chatId || !interrupted.peers.includes(from)) return
  if (cid !== interrupted.cid && cid !== interrupted.lastAttempt) return
  const peers = interrupted.peers.filter((did) => did !== from)
  const isReturning =
    answer?.call.chatId === chatId || (session?.chatId === chatId && session.others.length > 0)
  if (peers.length) interrupted.peers = peers
  else if (!isReturning) stopRestoring(state)
}

/** Stops ringing here, because the user has declined the call in another tab or on another device. */
export function declineWith(state: CallState, chatId: string, cid: string): void {
  const { session, interrupted } = state
  // The user goes on there with our attempts to restore a call.
  if (interrupted?.chatId === chatId && [session?.cid, interrupted.lastAttempt].includes(cid))
    return stopRestoring(state)
  const call = state.observed.get(chatId)
  // The call may have been answered here or there in the meantime.
  if (isKnownHere(state, chatId, cid) || call?.own) return
  state.noteDeclined(chatId, cid)
  if (call?.cid === cid) state.leftToOthers.set(chatId, { ...call, declinedAt: Date.now() })
  if (state.forget(chatId, 'declined elsewhere', cid)) state.notify()
}

async function leaveIfAllDeclined(state: CallState, session: CallSession): Promise<void> {
  const peers = session.addressees ?? (await state.deps.getChatPeers(session.chatId))
  const { others, decliners } = session
  if (state.session !== session || !peers.length || others.some(({ listenOnly }) => !listenOnly))
    return
  const silent = new Set([...decliners, ...others.map(({ did }) => did)])
  if (peers.every((did) => silent.has(did))) await leave(state, 'declined')
}
