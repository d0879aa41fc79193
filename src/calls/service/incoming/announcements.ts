import { logError } from '@/base/errors'
import { CALL_ABANDONED_AFTER_MS, RING_EXPIRY_MS, spotOf } from '@/protocol/events/calls'
import { EMPTY_CALL_MS, PARTICIPANT_EXPIRY_MS } from '../call-timing'
import { answerCall, redirectAnswer, switchTo } from '../entering'
import { isReturningPeer } from '../interrupted'
import { leave } from '../leaving'
import { admit, preloadMesh } from '../participants'
import type { CallSession } from '../session'
import type { CallState } from '../state'
import type { ObservedCall } from '../types'
import {
  answeredCall,
  type EventOf,
  isKnownHere,
  isOwnOtherDevice,
  ownSession,
} from './known-calls'

export function onOffer(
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

export function onHeartbeat(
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
    if (!admit(state, session, event, event)) return
    if (secondsTalked !== undefined && session.noteTalk(now - secondsTalked * 1000)) state.notify()
    if (isOwnOtherDevice(state, chatId, from) && isMovedAway(session, event)) {
      leave(state, 'moved').catch(logError('[CallService] Leaving for another device:'))
      markElsewhere(state, chatId, event, session.startedAt)
    }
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
    else known.endsInSilence = true
    // A caller who closes the app or loses the connection does not say so. They may also have reloaded the
    // page, and come back.
    const isCallerGone = known.hasCallerLeft || now - known.callerSeen > PARTICIPANT_EXPIRY_MS
    const isNamedNow = isCallerGone || (known.offeredBy === from && known.from !== from)
    if (known.live && !isNamedNow) {
      // The first one heard may have joined the call only after it was cut off here.
      if (known.ongoing) answerIfRestored(state, known, from)
      return
    }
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
      ongoing: known.ongoing || state.entered.has(cid),
      // The offer may have taken long to arrive, and does not tell when the call began.
      ...(!known.live && known.from === from && { at }),
    })
    state.notify()
    if (!known.live) confirm(state, call)
    return
  }
  if (state.session && state.session.chatId !== chatId) return
  // If people are talking already, the sender may have answered the call, and not made it.
  const isCallerUnknown = event.secondsTalked !== undefined
  if (!notice(state, chatId, event, { at, media: 'audio', live: true, isCallerUnknown })) return
  const offer = state.lateOffers.get(chatId)?.event
  if (offer) nameCaller(state, chatId, offer)
  const call = state.observed.get(chatId)
  if (call && !call.own) confirm(state, call)
  if (call?.isCallerUnknown)
    nameLoggedCaller(state, call).catch(logError('[CallService] Caller not read:'))
}

/** Looks for the caller in the log. After a reload, the offer is there, and sync does not deliver it again. */
async function nameLoggedCaller(state: CallState, { chatId, cid }: ObservedCall): Promise<void> {
  const offer = await state.deps.findOffer(chatId, cid)
  if (offer && !state.deps.isBlocked(offer.from)) onLateOffer(state, chatId, offer)
}

/**
 * Handles the offer of a call that may still ring. A device that has just come online gets the
 * offer only with the history, before or after the first heartbeat.
 */
export function onLateOffer(
  state: CallState,
  chatId: string,
  event: EventOf<'offer'>,
  sentAt = 0,
): void {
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
  if (known?.cid !== cid || known.own || known.ongoing) return undefined
  if (known.from === from && !known.isCallerUnknown) return undefined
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
  const call = state.updateObserved(known, { ...caller, media, isCallerUnknown: false })
  state.notify()
  return call
}

/**
 * Takes note of a call that is not known yet. If this page is in another call of the same chat, two
 * members have called at once, and everybody who is not connected yet goes to the call with the
 * smaller id. Returns the call if it is to be shown.
 */
function notice(
  state: CallState,
  chatId: string,
  event: EventOf<'offer' | 'heartbeat'>,
  facts: Pick<ObservedCall, 'at' | 'media' | 'live' | 'offeredBy' | 'isCallerUnknown'>,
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
  if (!answerIfRestored(state, call, call.from) && !call.ongoing) state.on.incoming.emit(call)
}

/**
 * Answers a call without asking the user if it is the one that was cut off here, or continues it, which shows in a member
 * who takes part in both. Returns false if the call was not answered.
 *
 * @param did the member who was just heard in the call
 */
function answerIfRestored(state: CallState, call: ObservedCall, did: string): boolean {
  const { interrupted, current } = state
  const mayAnswer =
    interrupted && !interrupted.needsUser && current.stage === 'idle' && !state.inOtherTab
  if (!mayAnswer || interrupted.chatId !== call.chatId) return false
  // Somebody new may join the call that was cut off. The user then talks to them, and no longer waits for the others.
  if (interrupted.cid !== call.cid && !isReturningPeer(state, call.chatId, did)) return false
  answerCall(state, call, interrupted.kept).catch(
    logError('[CallService] Возвращённый звонок не принят:'),
  )
  return true
}

/** Whether the user has moved the call from this device to the one that sends the heartbeat. */
function isMovedAway(
  { turn, spot }: CallSession,
  { turn: otherTurn, from, device }: EventOf<'heartbeat'>,
): boolean {
  // Two other devices may have taken the call over at the same moment.
  const isLater = otherTurn === turn ? spotOf(from, device) > spot : otherTurn > turn
  return otherTurn > 0 && isLater
}

/** Shows that the user takes part in the call from another of their devices. */
function markElsewhere(
  state: CallState,
  chatId: string,
  event: EventOf<'offer' | 'heartbeat'>,
  at: number,
): void {
  const { cid, from, device, addressees: redialTo } = event
  if (state.session?.chatId === chatId) return
  const answered = answeredCall(state, chatId, cid)
  if (answered) return noteIfRestored(answered, redialTo)
  if (event.kind === 'heartbeat')
    state.nextTurns.set(cid, Math.max(state.nextTurns.get(cid) ?? 0, event.turn + 1))
  const news = event.kind === 'heartbeat' && {
    endsInSilence: event.secondsTalked !== undefined,
    // Somebody who only listens there can also speak here, but is not heard unasked.
    kept: { listenOnly: false, isMuted: event.muted || event.listenOnly, hasCamera: false },
  }
  const known = state.observed.get(chatId)
  // Once somebody has answered an attempt to restore a call, it is like any other call.
  const isSame = known?.cid === cid && !known.redialTo === !redialTo
  if (isSame && known.own === 'device') {
    Object.assign(known, news, { lastSeen: Date.now() })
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
    ...news,
  })
  state.notify()
}

/** Once somebody has answered an attempt to restore a call, the user enters it like any other call. */
export function noteIfRestored(call: ObservedCall, redialTo: readonly string[] | undefined): void {
  if (!redialTo) call.redialTo = undefined
}
