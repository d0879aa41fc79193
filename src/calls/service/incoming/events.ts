import type { CallEventArrival } from '@/chat/ports'
import { type IncomingCallEvent, RING_EXPIRY_MS } from '@/protocol/events/calls'
import { QUERY_ANSWER_JITTER_MS } from '../call-timing'
import { followCompany } from '../company'
import { followLeftCall } from '../left-call'
import { sendHeartbeat } from '../participants'
import type { CallState } from '../state'
import { onHeartbeat, onLateOffer, onOffer } from './announcements'
import { onEnter, onSignal } from './connections'
import {
  endAnswer,
  endReconnecting,
  endWithHistory,
  onDecline,
  onEnd,
  onLeave,
  onMissedExit,
  onOwnMissedExit,
  stopRinging,
} from './farewells'
import { type EventOf, isOwnOtherDevice, ownSession } from './known-calls'

export function handleCallEvent(
  state: CallState,
  chatId: string,
  event: IncomingCallEvent,
  { arrival, sentAt, delayMs }: CallEventArrival,
): void {
  const { deps } = state
  const { from, device } = event
  const me = deps.getDidIn(chatId)
  // An event can be dated back to a time at which its sender was still a member.
  if (deps.isSeated(chatId, from) === false || deps.isSeated(chatId, me) === false) return
  if (from === me && device === deps.getDeviceId()) return
  followLeftCall(state, chatId, event)
  if (isFarewell(event)) {
    const session = ownSession(state, chatId, event)
    // Somebody who leaves on one device may go on with the call on another.
    const goesOn =
      event.kind !== 'decline' &&
      session?.others.some((person) => person.did === from && person.device !== device)
    if (!goesOn) session?.leavers.add(from)
  }
  const isAnnouncement = event.kind === 'offer' || event.kind === 'heartbeat'
  if (isAnnouncement && deps.isBlocked(from) && !ownSession(state, chatId, event))
    return ignoreCaller(state, chatId, event)
  if (isAnnouncement && !event.addressees) state.redialledSince.delete(chatId)
  else if (isAnnouncement) {
    const isLive = arrival === 'live'
    if (isLive) leaveForRedial(state, chatId, event)
    const isForOthers = event.addressees?.includes(me) === false && from !== me
    const isLate = isLive && noteRedial(state, chatId) && !isOwnOtherDevice(state, chatId, from)
    if (isForOthers && state.session?.chatId !== chatId) return ignoreCaller(state, chatId, event)
    if (isLate) stopRinging(state, chatId, event.cid)
    // The user was in the call that this one restores, but on another device. They can join from here.
    const wasElsewhere =
      state.leftToOthers.get(chatId)?.own === 'device' && state.interrupted?.chatId !== chatId
    if (wasElsewhere) state.entered.add(event.cid)
  }
  if (arrival !== 'live') {
    if (event.kind === 'exit' || event.kind === 'end') endWithHistory(state, chatId, event)
    if (event.kind === 'offer') onLateOffer(state, chatId, event, sentAt)
    if (event.kind === 'exit') onMissedExit(state, chatId, event)
    if (event.kind === 'exit' && from === me) onOwnMissedExit(state, chatId, event, sentAt)
    return
  }
  followCompany(state, chatId, event)
  // An end with addressees is the end of one attempt to restore a call, and another one may follow. Only an end for the
  // whole chat means that nobody goes on trying.
  if (event.kind === 'end' && !event.addressees) onRestoringEnded(state, chatId, event)
  else if (awaitsNextRedial(state, chatId, event)) return
  switch (event.kind) {
    case 'offer':
      return onOffer(state, chatId, event, sentAt)
    case 'heartbeat':
      return onHeartbeat(state, chatId, event, sentAt, delayMs)
    case 'enter':
      return onEnter(state, chatId, event)
    case 'leave':
      return onLeave(state, chatId, event)
    case 'exit':
      endReconnecting(state, chatId, event)
      return onLeave(state, chatId, event)
    case 'end':
      return onEnd(state, chatId, event)
    case 'decline':
      return onDecline(state, chatId, event)
    case 'signal':
      return onSignal(state, chatId, event)
    case 'query':
      return onQuery(state, chatId)
  }
}

/** Whether the sender does not want to be in the call any more. */
const isFarewell = (
  event: IncomingCallEvent,
): event is EventOf<'leave' | 'exit' | 'end' | 'decline'> =>
  ['leave', 'exit', 'end'].includes(event.kind) ||
  // With "full", somebody in the call turns a newcomer away.
  (event.kind === 'decline' && event.reason !== 'full')

/**
 * Shows nothing of a call as long as only people whom the user has blocked are in it, or somebody who wants
 * to restore one in which the user was not. The heartbeats of others show it, but it does not ring.
 */
function ignoreCaller(
  state: CallState,
  chatId: string,
  { cid, from }: EventOf<'offer' | 'heartbeat'>,
): void {
  state.entered.add(cid)
  const isShown = state.observed.get(chatId)?.from === from
  if (isShown && state.forget(chatId, 'caller ignored', cid)) state.notify()
}

/**
 * Notes that others are restoring a call. Returns whether they have done so for as long as a call rings. Each
 * attempt is a call of its own, so the phone would ring again and again for ten minutes.
 */
function noteRedial({ redialledSince, interrupted }: CallState, chatId: string): boolean {
  const now = Date.now()
  const since = redialledSince.get(chatId) ?? now
  redialledSince.set(chatId, since)
  // This device may be cut off itself, and then answers as soon as it hears one.
  return now - since > RING_EXPIRY_MS && interrupted?.chatId !== chatId
}

/**
 * Treats a member who starts restoring a call as having left the old one. They send no leave event, so
 * others would still be offered to join it.
 */
function leaveForRedial(
  state: CallState,
  chatId: string,
  { cid, from, device }: EventOf<'offer' | 'heartbeat'>,
): void {
  const known = state.observed.get(chatId)
  if (!known || known.own || known.cid === cid) return
  const leave = { kind: 'leave', cid: known.cid, from, device } as const
  followCompany(state, chatId, leave)
  onLeave(state, chatId, leave)
}

/**
 * Goes on showing a call that was begun to restore another one, if its caller has just given up this attempt: the next
 * one follows within seconds. Otherwise, the call would disappear and come back every minute. Returns whether it does.
 */
function awaitsNextRedial(state: CallState, chatId: string, event: IncomingCallEvent): boolean {
  if (event.kind !== 'leave' && event.kind !== 'end') return false
  const call = state.observed.get(chatId)
  if (!call?.redialTo || call.cid !== event.cid || call.from !== event.from) return false
  const since = state.redialledSince.get(chatId) ?? Infinity
  // An attempt that still rings must stop doing so at once.
  if (Date.now() - since < RING_EXPIRY_MS) return false
  state.updateObserved(call, { ongoing: true, hasCallerLeft: true, lastSeen: Date.now() })
  state.notify()
  return true
}

/** Stops waiting for the next attempt to restore a call, because the member who made them has ended the call. */
function onRestoringEnded(state: CallState, chatId: string, { from }: EventOf<'end'>): void {
  const answered = state.answer?.call.chatId === chatId ? state.answer.call : undefined
  const call = answered ?? state.observed.get(chatId)
  if (!call?.redialTo || call.from !== from) return
  state.redialledSince.delete(chatId)
  if (!call.hasCallerLeft) return
  if (answered) endAnswer(state)
  else if (state.forget(chatId, 'no longer restored')) state.notify()
}

function onQuery(state: CallState, chatId: string): void {
  const { session } = state
  if (session?.chatId === chatId)
    session.after(Math.random() * QUERY_ANSWER_JITTER_MS, () => sendHeartbeat(state, session))
}
