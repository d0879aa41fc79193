import { logError } from '@/base/errors'
import type { CallEventArrival } from '@/chat/ports'
import {
  CALL_ABANDONED_AFTER_MS,
  deviceOfSpot,
  didOfSpot,
  type IncomingCallEvent,
  RING_EXPIRY_MS,
  spotOf,
} from '@/protocol/events/calls'
import {
  EMPTY_CALL_MS,
  GREETING_MS,
  PARTICIPANT_EXPIRY_MS,
  QUERY_ANSWER_JITTER_MS,
} from './call-timing'
import type { CallTabMessage } from './call-tabs'
import { followCompany, heardInCall, isDeserted, mayBeGreeted } from './company'
import { answerCall, redirectAnswer, replaceEndedCall, switchTo } from './entering'
import { finishInterruptedCall, isReturningPeer } from './interrupted'
import { close, dropAnswer, hangUp, leave, stopRestoring } from './leaving'
import { followLeftCall } from './left-call'
import { admit, preloadMesh, reconcile, sendHeartbeat, tellTabs } from './participants'
import type { CallSession } from './session'
import type { CallState } from './state'
import type { CallMedia, ObservedCall } from './types'

type EventOf<Kind> = Extract<IncomingCallEvent, { kind: Kind }>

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
  if (isFarewell(event)) ownSession(state, chatId, event)?.leavers.add(from)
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

/** Returns our call if the event belongs to it. Knowing a call's id is not enough: the chat counts. */
function ownSession(
  { session }: CallState,
  chatId: string,
  { cid }: { cid: string },
): CallSession | undefined {
  return session?.chatId === chatId && session.cid === cid ? session : undefined
}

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

/** Shows a call as one in progress, which the user can join although it does not ring. */
function stopRinging(state: CallState, chatId: string, cid: string): void {
  state.entered.add(cid)
  const call = state.observed.get(chatId)
  if (call?.cid !== cid || call.ongoing) return
  state.updateObserved(call, { ongoing: true })
  state.notify()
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

/** Gives up an answer to a call that is over, unless the user wants a new one in its place. */
function endAnswer(state: CallState): void {
  if (!replaceEndedCall(state)) dropAnswer(state)
}

const isAnswered = (state: CallState, chatId: string, cid: string): boolean =>
  answeredCall(state, chatId, cid) !== undefined

/** Returns the call that the user is about to enter, if it has this id. */
function answeredCall(
  { answer }: CallState,
  chatId: string,
  cid: string,
): ObservedCall | undefined {
  const call = answer?.call
  return call?.chatId === chatId && call.cid === cid ? call : undefined
}

// ── Calls that begin, and calls that run ──

function onOffer(
  state: CallState,
  chatId: string,
  event: EventOf<'offer'>,
  sentAt: number | undefined,
): void {
  const { cid, from, media } = event
  if (sentAt !== undefined && Date.now() - sentAt >= RING_EXPIRY_MS)
    return console.log(`[CallService] Объявление звонка ${cid.slice(-6)} — история, не вызов`)
  if (isKnownHere(state, chatId, cid)) return
  if (isOwnOtherDevice(state, chatId, from)) return markElsewhere(state, chatId, event, Date.now())
  const known = state.observed.get(chatId)
  if (known?.cid === cid) {
    if (known.from !== from || known.own) return
    state.updateObserved(known, { media, offeredBy: from })
    if (known.media !== media) state.notify()
    return
  }
  // A relay gives every event a time, so an offer alone does not ring: a heartbeat has to confirm it.
  const facts = { at: Date.now(), media, live: sentAt === undefined, offeredBy: from }
  const call = notice(state, chatId, event, facts)
  if (call?.live) confirm(state, call)
}

function onHeartbeat(
  state: CallState,
  chatId: string,
  event: EventOf<'heartbeat'>,
  sentAt = Date.now(),
  delayMs = 0,
): void {
  const { cid, from } = event
  const session = ownSession(state, chatId, event)
  const now = Date.now()
  if (session && state.current.stage !== 'entering') {
    const { secondsTalked } = event
    if (!admit(state, session, event, event) || secondsTalked === undefined) return
    if (session.noteTalk(now - secondsTalked * 1000)) state.notify()
    return
  }
  // Nobody can start a call in the future, where it would ring for ever, nor ages ago.
  // Both times are by the sender's clock. By ours, a call that has just begun could seem too old to ring.
  const age = Math.max(delayMs, 0) + sentAt - (event.startedAt ?? sentAt)
  const at = now - Math.min(Math.max(age, 0), CALL_ABANDONED_AFTER_MS)
  // The user can have joined the call there after declining it.
  if (isOwnOtherDevice(state, chatId, from)) return markElsewhere(state, chatId, event, at)
  if (isKnownHere(state, chatId, cid)) return

  const known = state.observed.get(chatId)
  if (known?.cid === cid) {
    // Only our own tab or device can tell that we are still in the call there.
    if (known.own) return
    known.lastSeen = now
    if (known.from === from) known.callerSeen = now
    // A caller who closes the app or loses the connection does not say so. They may also have reloaded the
    // page, and come back.
    const isCallerGone = known.hasCallerLeft || now - known.callerSeen > PARTICIPANT_EXPIRY_MS
    const isNamedNow = isCallerGone || (known.offeredBy === from && known.from !== from)
    if (known.live && !isNamedNow) return
    const fromName = state.deps.getParticipantName(chatId, from)
    const caller = {
      from,
      fromDevice: event.device,
      fromName,
      hasCallerLeft: false,
      callerSeen: now,
    }
    const call = state.updateObserved(known, {
      live: true,
      ...(isNamedNow && caller),
      // The offer may have taken long to arrive, and does not tell when the call began.
      ...(!known.live && known.from === from && { at }),
    })
    state.notify()
    if (!known.live) confirm(state, call)
    return
  }
  if (state.session && state.session.chatId !== chatId) return
  if (!notice(state, chatId, event, { at, media: 'audio', live: true })) return
  const offer = state.lateOffers.get(chatId)?.event
  if (offer) nameCaller(state, chatId, offer)
  const call = state.observed.get(chatId)
  if (call && !call.own) confirm(state, call)
}

/**
 * Handles the offer of a call that may still ring. A device that has just come online gets the
 * offer only with the history, before or after the first heartbeat.
 */
function onLateOffer(state: CallState, chatId: string, event: EventOf<'offer'>, sentAt = 0): void {
  const isFresh = Math.abs(Date.now() - sentAt) < RING_EXPIRY_MS
  if (isFresh && sentAt > (state.lateOffers.get(chatId)?.sentAt ?? 0))
    state.lateOffers.set(chatId, { event, sentAt })
  const call = nameCaller(state, chatId, event)
  // The notification still names another caller, so it has to be shown again.
  if (call?.live) state.on.incoming.emit(call)
}

/**
 * Names the caller of a ringing call that is known only from its first heartbeat, which can come from
 * anybody who is in it. Returns the call if another name was shown before.
 */
function nameCaller(
  state: CallState,
  chatId: string,
  event: EventOf<'offer'>,
): ObservedCall | undefined {
  const { cid, from, device: fromDevice, media } = event
  const known = state.observed.get(chatId)
  if (known?.cid !== cid || known.own || known.ongoing || known.from === from) return undefined
  // The first offer decides who has made the call, since any member can send another one with its
  // id. If a member whom the user has blocked did so, the call would stop ringing.
  if (known.offeredBy) return undefined
  if (isOwnOtherDevice(state, chatId, from)) {
    markElsewhere(state, chatId, event, known.at)
    return undefined
  }
  const fromName = state.deps.getParticipantName(chatId, from)
  // If the caller is not heard soon, the next heartbeat replaces them with a member who is still in
  // the call.
  const callerSeen = Date.now() - PARTICIPANT_EXPIRY_MS + EMPTY_CALL_MS
  const caller = { from, fromDevice, fromName, hasCallerLeft: false, callerSeen }
  const call = state.updateObserved(known, { ...caller, media })
  state.notify()
  return call
}

const isKnownHere = (state: CallState, chatId: string, cid: string): boolean =>
  // A declined call counts as unknown again once the user calls the chat: they then join the call
  // that is running there.
  (state.hasDeclined(chatId, cid) && state.session?.chatId !== chatId) ||
  Boolean(ownSession(state, chatId, { cid })) ||
  isAnswered(state, chatId, cid)

/** In a chat of our own, such as between two devices, we can call ourselves. */
const isOwnOtherDevice = ({ deps }: CallState, chatId: string, did: string): boolean =>
  did === deps.getDidIn(chatId) && deps.hasPeers(chatId)

/**
 * Takes note of a call that is not known yet. If this page is in another call of the same chat, two
 * members have called at once, and everybody who is not connected yet goes to the call with the
 * smaller id. Returns the call if it is to be shown.
 */
function notice(
  state: CallState,
  chatId: string,
  event: EventOf<'offer' | 'heartbeat'>,
  facts: { at: number; media: CallMedia; live: boolean; offeredBy?: string },
): ObservedCall | undefined {
  const { cid, from, device, addressees: redialTo } = event
  const fromName = state.deps.getParticipantName(chatId, from)
  const ongoing = state.entered.has(cid) || Date.now() - facts.at >= RING_EXPIRY_MS
  const call = { chatId, cid, from, fromDevice: device, fromName, ongoing, redialTo, ...facts }
  const { session } = state
  if (session?.chatId === chatId && isRedialOf(state, session, from)) {
    // We go on as if we had noticed too, and answer.
    leave(state, 'interrupted').catch(logError('[CallService] Leaving a lost call:'))
  } else if (session?.chatId === chatId) {
    if (yieldsTo(state, session, event)) switchTo(state, state.observe(call))
    return undefined
  }
  const answered = state.answer?.call
  if (answered?.chatId === chatId && !answered.own) {
    if (cid < answered.cid) redirectAnswer(state, call)
    return undefined
  }
  const rival = state.observed.get(chatId)
  const isRivalAlive =
    rival !== undefined &&
    rival.live !== false &&
    // If somebody else is still in it, their next heartbeat brings it back.
    !rival.hasCallerLeft &&
    Date.now() - rival.lastSeen <= PARTICIPANT_EXPIRY_MS
  if (isRivalAlive && (rival.own || !facts.live || rival.cid < cid)) return undefined
  const shown = state.observe(call)
  preloadMesh(state.deps)
  state.notify()
  return shown
}

/**
 * Decides between our call and another one of the same chat, which two members can start at the same
 * time. Returns true if we should switch to the other one.
 */
function yieldsTo(
  { current, begunAt }: CallState,
  session: CallSession,
  event: EventOf<'offer' | 'heartbeat'>,
): boolean {
  const { cid } = event
  const now = Date.now()
  if (current.stage === 'talking') {
    // Any member can announce a call with a small id, and must not draw anybody out of a talk. But two pairs who have
    // just called at once may have connected before they heard of each other.
    const isTalk = event.kind === 'heartbeat' && event.secondsTalked !== undefined
    // The only other one in our call is moving to that one, and would leave us alone.
    const spot = spotOf(event.from, event.device)
    const isCompany = session.others.every((person) => person.spot === spot)
    const isNew = now - Math.min(begunAt, session.talk.from) < EMPTY_CALL_MS
    return cid < session.cid && (isTalk || isCompany) && isNew
  }
  if (cid < session.cid) return true
  // A device that stays in the other call after our heartbeat is already connected there.
  if (session.rival?.cid !== cid) session.rival = { cid, since: now }
  return now - session.rival.since > EMPTY_CALL_MS
}

/** Whether a call by this member is there because they have noticed first that ours is cut off. */
const isRedialOf = ({ current }: CallState, { others }: CallSession, did: string): boolean =>
  current.stage === 'talking' &&
  others.some((person) => person.did === did) &&
  others.every((person) => person.state !== 'connected')

/** Rings, or answers by itself if the call continues the one that was cut off. */
function confirm(state: CallState, call: ObservedCall): void {
  const { interrupted, current } = state
  const mayAnswer =
    interrupted && !interrupted.needsUser && current.stage === 'idle' && !state.inOtherTab
  if (mayAnswer && isReturningPeer(state, call.chatId, call.from))
    answerCall(state, call, interrupted.kept).catch(
      logError('[CallService] Возвращённый звонок не принят:'),
    )
  else if (!call.ongoing) state.on.incoming.emit(call)
}

/** Shows that the user takes part in the call from another of their devices. */
function markElsewhere(
  state: CallState,
  chatId: string,
  { cid, from, device, addressees: redialTo }: EventOf<'offer' | 'heartbeat'>,
  at: number,
): void {
  if (state.session?.chatId === chatId) return
  const answered = answeredCall(state, chatId, cid)
  if (answered) return noteIfRestored(answered, redialTo)
  const known = state.observed.get(chatId)
  // Once somebody has answered an attempt to restore a call, it is like any other call.
  const isSame = known?.cid === cid && !known.redialTo === !redialTo
  if (isSame && known.own === 'device') {
    known.lastSeen = Date.now()
    return
  }
  const fromName = state.deps.getParticipantName(chatId, from)
  state.observe({
    chatId,
    cid,
    from,
    fromDevice: device,
    fromName,
    media: 'audio',
    at,
    ongoing: true,
    own: 'device',
    redialTo,
  })
  state.notify()
}

/** Once somebody has answered an attempt to restore a call, the user enters it like any other call. */
function noteIfRestored(call: ObservedCall, redialTo: readonly string[] | undefined): void {
  if (!redialTo) call.redialTo = undefined
}

function onQuery(state: CallState, chatId: string): void {
  const { session } = state
  if (session?.chatId === chatId)
    session.after(Math.random() * QUERY_ANSWER_JITTER_MS, () => sendHeartbeat(state, session))
}

// ── Participants of our call ──

/** An entry is heard at most this long after the first heartbeat. A later one is a return. */
const ENTRY_DELAY_MS = 5000

function onEnter(state: CallState, chatId: string, event: EventOf<'enter'>): void {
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

function onSignal(state: CallState, chatId: string, event: EventOf<'signal'>): void {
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

function onLeave(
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
    known.hasBeenLeft = true
  }
  if (known?.cid === event.cid && known.from === event.from && !known.own)
    replaceCaller(state, known)
  // The user has hung up on another device. If others go on, their next heartbeat shows the call again.
  const isOwn = known?.own === 'device' && known.from === event.from
  if (isOwn && known.fromDevice === event.device && state.forget(chatId, 'left there', event.cid))
    state.notify()
  if (!session?.remove(spotOf(event.from, event.device))) return
  reconcile(session)
  state.notify()
  checkCompany(state, session, event.from)
}

/** Names somebody else who is in a call, because the caller whom the call banner names has left. */
function replaceCaller(state: CallState, call: ObservedCall): void {
  const { chatId, cid } = call
  const spot = heardInCall(state, chatId, cid)
  // Otherwise, the next member who announces the call replaces the caller.
  if (!spot || state.deps.isBlocked(didOfSpot(spot)))
    return void state.updateObserved(call, { hasCallerLeft: true })
  const [from, fromDevice] = [didOfSpot(spot), deviceOfSpot(spot)]
  const fromName = state.deps.getParticipantName(chatId, from)
  // A call that still rings must stop soon, unless the next heartbeat confirms that somebody is in it.
  const hasCallerLeft = !call.ongoing
  const callerSeen = Date.now()
  state.updateObserved(call, { from, fromDevice, fromName, hasCallerLeft, callerSeen })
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
function onMissedExit(state: CallState, chatId: string, event: EventOf<'exit'>): void {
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
 * Stops restoring a call that was cut off here, if the user has since been in another one of the chat on another
 * device, and has hung up there.
 */
function onOwnMissedExit(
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
    return session.after(GREETING_MS, () => checkCompany(state, session, leaver))
  if (state.session === session && !hasCompany() && !replaceEndedCall(state))
    await leave(state, 'deserted')
}

const checkCompany = (...args: Parameters<typeof leaveIfDeserted>): void =>
  void leaveIfDeserted(...args).catch(logError('[CallService] Leaving an empty call:'))

function onEnd(state: CallState, chatId: string, event: EventOf<'end'>): void {
  if (isAnswered(state, chatId, event.cid)) {
    // If only this attempt to restore a call has ended, we go on answering it. Its caller is still trying, and joins us
    // on hearing our first heartbeat.
    if (!event.addressees || !state.redialledSince.has(chatId)) endAnswer(state)
    return
  }
  endWithHistory(state, chatId, event)
  onLeave(state, chatId, event)
  const session = ownSession(state, chatId, event)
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
function endWithHistory(state: CallState, chatId: string, event: EventOf<'exit' | 'end'>): void {
  endReconnecting(state, chatId, event)
  if (event.kind === 'end' && state.forget(chatId, 'звонок кончился', event.cid)) state.notify()
}

/** A peer who hung up does not want the call back. */
function endReconnecting(state: CallState, chatId: string, event: EventOf<'exit' | 'end'>): void {
  const { interrupted, session, attempt } = state
  if (interrupted?.chatId !== chatId || interrupted.cid !== event.cid) return
  if (!interrupted.peers.includes(event.from)) return
  state.giveUpInterrupted()
  state.notify()
  const { answer } = session ?? state
  if ((session ?? attempt)?.chatId === chatId && !answer)
    hangUp(state).catch(logError('[CallService] Ending a redial:'))
}

function onDecline(state: CallState, chatId: string, event: EventOf<'decline'>): void {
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
function declineWith(state: CallState, chatId: string, cid: string): void {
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

// ── The other tabs of this browser ──

export function handleTabMessage(state: CallState, message: CallTabMessage): void {
  if (message.kind === 'synced')
    return handleCallEvent(state, message.chatId, message.event, message.arrival)
  if (message.kind === 'query') {
    const { session, current } = state
    if (session?.chatId === message.chatId && current.stage !== 'entering') tellTabs(state, session)
    return
  }
  if (message.kind === 'begun') return giveWay(state, message)
  const { chatId, cid } = message
  if (message.kind === 'declined') return declineWith(state, chatId, cid)
  if (message.kind !== 'taken') {
    if (state.forget(chatId, 'разговор кончился в соседней вкладке', cid)) state.notify()
    return
  }
  const session = ownSession(state, chatId, message)
  if (session && !message.takeover) return
  if (session) close(state, session, { isSilent: true })
  const answered = answeredCall(state, chatId, cid)
  if (answered) return noteIfRestored(answered, message.redialTo)
  const known = state.observed.get(chatId)
  if (known?.cid === cid && known.own === 'tab') {
    known.lastSeen = Date.now()
    known.kept = message.kept
    known.isUnanswered = message.isUnanswered
    return noteIfRestored(known, message.redialTo)
  }
  const from = state.deps.getDidIn(chatId)
  const fromName = state.deps.getParticipantName(chatId, from)
  const media = message.kept?.hasCamera ? ('video' as const) : ('audio' as const)
  const call = { chatId, cid, from, fromName, media, at: message.startedAt }
  const { kept, isUnanswered, redialTo } = message
  state.observe({ ...call, ongoing: true, own: 'tab', kept, isUnanswered, redialTo })
  state.notify()
}

/** Gives up what this tab does, because the user goes on with a call in another tab. */
function giveWay(
  state: CallState,
  { chatId, cid, at }: Extract<CallTabMessage, { kind: 'begun' }>,
): void {
  const { session, current } = state
  // That tab gives way to this one.
  if (state.begunAt > at) return
  if (state.attempt || current.stage === 'entering') return dropAnswer(state)
  // That tab continues our call once its microphone is open. It may not have known of it.
  if (session?.chatId === chatId && (!cid || session.cid === cid)) return tellTabs(state, session)
  leave(state, 'hung-up').catch(logError('[CallService] Leaving for a call in another tab:'))
}
