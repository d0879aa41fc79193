import { logError } from '@/base/errors'
import {
  addressCallEvent,
  buildCallDeclineEnvelope,
  buildCallEndEnvelope,
  buildCallExitEnvelope,
  buildCallLeaveEnvelope,
  buildCallRejectEnvelope,
} from '@/protocol/events/builders'
import { didOfSpot } from '@/protocol/events/calls'
import type { ProtocolEvent } from '@/protocol/types'
import { EMPTY_CALL_MS, RECONNECT_WINDOW_MS } from './call-timing'
import { findFormerAuthors, followCompany, mayBeGreeted, peopleHeardInCall } from './company'
import { finishInterruptedCall, isReturningPeer, secondsBetween } from './interrupted'
import type { CallSession, Talk } from './session'
import type { CallState, CurrentCall } from './state'
import type { ObservedCall } from './types'

export type LeaveReason =
  | 'hung-up'
  /** Nobody answered in time. */
  | 'unanswered'
  | 'declined'
  /** Everybody else has left, or could never be reached. */
  | 'deserted'
  /** The connection to everybody else was lost. */
  | 'interrupted'
  /** The call already had the maximum number of participants. */
  | 'full'
  /** We go on in another call of the same chat. */
  | 'switched'
  /** The user goes on with the call on another device. */
  | 'moved'

/** Hangs up, or gives up a start or an answer that is under way. */
export async function hangUp(state: CallState): Promise<void> {
  if (cancelAnswering(state)) return
  if (state.attempt) cancelAttempt(state)
  else await leave(state, 'hung-up')
}

/** Ends the attempts to restore a call that was cut off, also the one that is under way. */
export function stopRestoring(state: CallState): void {
  const { interrupted, session, attempt } = state
  if (!interrupted) return
  finishInterruptedCall(state)
  if ((session ?? attempt)?.chatId === interrupted.chatId)
    hangUp(state).catch(logError('[CallService] Ending a redial:'))
  state.notify()
}

/**
 * Leaves the running call. Resolves once the call's summary is logged, if that falls to us. `goOn` runs
 * once everything is off, and before the others are told.
 */
export async function leave(
  state: CallState,
  reason: LeaveReason,
  goOn?: () => Promise<unknown>,
): Promise<void> {
  const { session, interrupted, on } = state
  if (!session) return
  const { chatId, startedAt, trouble } = session
  const { stage } = state.current
  const talk = hadTalk(session, stage) ? session.talk : { from: startedAt, to: startedAt }
  const redialOf = interrupted?.chatId === chatId ? interrupted : undefined
  const now = Date.now()
  console.log(`[CallService] Leaving a call after ${secondsBetween(startedAt, now)} s: ${reason}`)
  if (reason === 'unanswered' && redialOf) {
    redialOf.lastAttemptAt = now
    redialOf.lastAttempt = session.cid
    redialOf.peers = redialOf.peers.filter((did) => !session.decliners.has(did))
  } else if (reason === 'interrupted') rememberInterrupted(state, session, talk, now)
  else if (reason !== 'switched') finishInterruptedCall(state)

  // Remove devices whose page was closed or reloaded. Their last heartbeat is recent, so they would still count as
  // being in the call.
  for (const { spot, did: from, device } of session.others)
    if (session.mesh?.isClosedByPeer(spot) && session.remove(spot))
      followCompany(state, chatId, { kind: 'leave', cid: session.cid, from, device })
  // The user's other devices hang up now too, if everybody else has left.
  const others = session.others
    .filter(({ isSelf }) => !isSelf || reason !== 'deserted')
    .map(({ spot }) => spot)
  if (reason === 'hung-up') leaveToOthers(state, session)
  close(state, session, { isSilent: reason === 'moved' })
  if (reason === 'unanswered' && !redialOf) on.unanswered.emit(chatId)
  if (reason === 'full') on.full.emit(chatId)
  if (reason === 'deserted' && stage === 'greeted' && trouble) on.unreached.emit(chatId, trouble)
  if (reason === 'interrupted') return
  await goOn?.()
  // Otherwise, nobody knows of us yet.
  if (stage === 'entering') return
  const isUnansweredRedial = session.isInitiator && session.restores && stage === 'waiting'
  await announceExit(state, session, {
    talk,
    reason,
    stage,
    others,
    hasEntered: !isUnansweredRedial,
  })
}

/** Lets the user join the call again at once, before the next heartbeat in it. */
function leaveToOthers(state: CallState, session: CallSession): void {
  const { chatId, cid, media, startedAt: at, others } = session
  const [person, ...rest] = others.filter(({ isSelf }) => !isSelf)
  const self = others.find(({ isSelf }) => isSelf)
  // Somebody who is left alone leaves, too.
  if (!person || (!self && rest.every(({ did }) => did === person.did))) return
  state.leftToOthers.set(chatId, { cid, media, at })
  if (!self) return
  const { did: from, device: fromDevice, name: fromName } = self
  const call = { chatId, cid, from, fromDevice, fromName, media, at, ongoing: true }
  state.observe({ ...call, own: 'device' })
}

/**
 * Two who could not reach each other have not talked, and neither have a caller's devices that waited together for
 * somebody else. In a call that had run before we entered, others may have. The length of a call in which the
 * caller was alone is how long it rang.
 */
function hadTalk(
  { everyone, answer, secondsTalked }: CallSession,
  stage: CurrentCall['stage'],
): boolean {
  if (everyone.size === 1) return stage === 'waiting' || secondsTalked !== undefined
  return stage === 'talking' || everyone.size !== 2 || answer?.call.ongoing === true
}

async function announceExit(
  state: CallState,
  session: CallSession,
  {
    talk,
    reason,
    stage,
    others,
    hasEntered,
  }: {
    talk: Talk
    reason: LeaveReason
    stage: CurrentCall['stage']
    others: readonly string[]
    hasEntered: boolean
  },
): Promise<void> {
  const { deps } = state
  const { chatId, cid, did, device, everyone, offering, restores } = session
  // Nobody else was told of an unanswered redial. If we give it up for another call, the caller of that one is
  // among `everyone`, and the session no longer counts as addressed.
  const addressees = hasEntered ? session.addressees : restores?.peers
  const publish = (event: ProtocolEvent) =>
    deps
      .sendCallEvent(addressCallEvent(event, addressees), chatId)
      .catch(logError('[CallService] Call event not sent:'))

  deps.sendEnvelope(buildCallLeaveEnvelope(did, cid, device), chatId)
  // The end must not overtake the offer.
  await offering?.catch(() => {})
  const logExit = () => hasEntered && publish(buildCallExitEnvelope(did, cid, device))
  const exit = reason !== 'deserted' && logExit()
  if (reason === 'full') return
  const seconds = secondsBetween(talk.from, talk.to)
  const summary = buildCallEndEnvelope(did, cid, talk.from, seconds, [...everyone])
  // Without a relay, we may only have lost the others. Nor does a call end in which we reached nobody, but others
  // talk to each other.
  const isOther = (each: string) => each !== did
  const hasReachedNobody = ![...session.reached].map(didOfSpot).some(isOther)
  const { heard, hasHeardAll } = peopleHeardInCall(state, chatId, cid)
  const isCutOff =
    everyone.size > 1 &&
    (!deps.canHear(chatId) || (hasReachedNobody && hasHeardAll && heard.some(isOther)))
  // Those who hung up just as we answered know better how long they talked, and tell it soon. If they have greeted us
  // without mentioning a talk, there was none, and they wait for us to log the end.
  const mayHaveTalked = stage !== 'greeted' || session.secondsTalked !== undefined
  const isToldByOthers =
    hasReachedNobody &&
    !session.isInitiator &&
    (session.isEndLogged || (reason === 'deserted' && mayHaveTalked))
  // The call of those who have not greeted us yet goes on.
  if (others.length || isCutOff || isToldByOthers || (await mayBeGreeted(state, session))) {
    const now = Date.now()
    const lastSeen = new Map(others.map((spot) => [spot, now]))
    const overAt = others.length ? now : now + EMPTY_CALL_MS
    // A second end would move the call's card below later messages, and make the call unread again.
    if (!isToldByOthers || !session.isEndLogged)
      state.leftCalls.set(cid, { chatId, cid, summary, others: lastSeen, overAt })
    if (reason === 'deserted') await logExit()
    // Only after the call has been noted above, because the others may hang up meanwhile.
    const isFormerAuthor = await findFormerAuthors(state, chatId)
    for (const spot of others) if (isFormerAuthor(didOfSpot(spot))) lastSeen.delete(spot)
    return
  }
  // The last one out writes the summary.
  await exit
  await publish(summary)
  // Our own event does not come back to us, and a heartbeat that crossed our exit may have shown the call again.
  const hasLength = seconds > 0
  followCompany(state, chatId, { kind: 'end', cid, from: did, device, addressees, hasLength })
  if (state.forget(chatId, 'звонок кончился', cid)) state.notify()
}

function rememberInterrupted(
  state: CallState,
  session: CallSession,
  talk: Talk,
  now: number,
): void {
  // An attempt to restore a call that connects to nobody does not begin the ten minutes anew.
  const earlierLimit = state.current.stage === 'talking' ? undefined : session.restores?.until
  finishInterruptedCall(state)
  const { chatId, cid, media, did, everyone, choices, others, reached, leavers } = session
  for (const { spot } of others) state.departed.set(spot, now)
  const roster = [...everyone]
  state.interrupt({
    chatId,
    cid,
    media,
    did,
    peers: roster.filter((each) => each !== did && !leavers.has(each)),
    roster,
    talk,
    at: now,
    until: earlierLimit ?? now + RECONNECT_WINDOW_MS,
    lastAttemptAt: 0,
    reached,
    kept: choices,
    dropNote: session.writeNote,
  })
  session.writeNote = undefined
}

/** Turns everything off that belongs to the call, without telling the other participants. */
export function close(state: CallState, session: CallSession, { isSilent = false } = {}): void {
  // First, so that what closing reports is no longer taken for news of the call.
  state.end()
  session.close()
  const { chatId, cid } = session
  // Another tab or device that goes on with the call has told the others already.
  if (!isSilent) state.deps.tabs.announce({ kind: 'idle', chatId, cid })
  state.notify()
}

/** Gives up a start or an answer that waits for the microphone, which is closed once it opens. */
export function cancelAttempt(state: CallState): void {
  const { attempt, answer } = state
  if (!attempt) return
  state.end()
  if (answer) {
    const { chatId, cid } = answer.call
    state.deps.tabs.announce({ kind: 'idle', chatId, cid })
  }
  state.notify()
}

/**
 * Gives up the answer that is under way. Returns false if there is none, or if it has been announced.
 */
export function cancelAnswering(state: CallState, reason = 'declined'): boolean {
  const call = state.answer?.call
  if (!call) return false
  dropAnswer(state)
  // The user goes on with their own call in another tab or on another device.
  if (!call.own) declineCall(state, call, reason)
  return true
}

/** Gives up the answer that is under way without declining the call. */
export function dropAnswer(state: CallState): void {
  if (state.attempt) cancelAttempt(state)
  else if (state.session) close(state, state.session)
}

/** Declines the chat's call, and gives up a new one that waits for the microphone. */
export function decline(state: CallState, chatId: string, reason: string): void {
  if (state.answer?.call.chatId === chatId && cancelAnswering(state, reason)) return
  if (state.attempt?.chatId === chatId) cancelAttempt(state)
  const call = state.observed.get(chatId)
  if (!call || call.own) return
  state.forget(chatId, reason)
  declineCall(state, call, reason)
  state.notify()
}

function declineCall(state: CallState, call: ObservedCall, reason: string): void {
  const { deps } = state
  const { chatId, cid, from, redialTo } = call
  const [did, device] = [deps.getDidIn(chatId), deps.getDeviceId()]
  state.noteDeclined(chatId, cid)
  state.leftToOthers.set(chatId, { ...call, declinedAt: Date.now() })
  // Declining the automatic redial after a lost connection ends the call for good.
  if (isReturningPeer(state, chatId, from)) finishInterruptedCall(state)
  deps.tabs.announce({ kind: 'declined', chatId, cid })
  deps.sendEnvelope(buildCallDeclineEnvelope(did, cid, reason, device), chatId)
  // The other members have not been told of an attempt to restore a call.
  const rejection = addressCallEvent(
    buildCallRejectEnvelope(did, cid, reason, device),
    redialTo ? [from] : undefined,
  )
  deps.sendCallEvent(rejection, chatId).catch(logError('[CallService] Decline not sent:'))
}
