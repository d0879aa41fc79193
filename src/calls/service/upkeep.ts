import { logError } from '@/base/errors'
import { RING_EXPIRY_MS } from '@/protocol/events/calls'
import {
  EMPTY_CALL_MS,
  FULL_GRACE_MS,
  MAX_DEVICES_PER_MEMBER,
  PARTICIPANT_EXPIRY_MS,
  RECONNECT_ATTEMPT_MS,
  RECONNECT_TAKEOVER_MS,
} from './call-timing'
import { findFormerAuthors, followListening } from './company'
import { replaceEndedCall, startCall } from './entering'
import { dropFormerAuthors, replaceCaller } from './incoming/farewells'
import { finishInterruptedCall, secondsBetween } from './interrupted'
import { cancelAttempt, close, leave } from './leaving'
import { summarizeLeftCalls } from './left-call'
import { participantExpired, reconcile } from './participants'
import type { CallSession } from './session'
import type { CallState } from './state'
import type { CallParticipant } from './types'
import { dropLostNotes, endUnfinishedCall } from './unfinished-call'

/** Runs every two seconds. Drops what has gone silent, and redials a call that was cut off. */
export function callTick(state: CallState): void {
  const now = Date.now()
  const hasHeardMore = followListening(state, now)
  state.tickedAt = now
  leaveLostChats(state)
  leaveUnheard(state).catch(logError('[CallService] Own right not read:'))
  if (state.session) checkSession(state, state.session, now)
  if (checkObservedCalls(state, now) || hasHeardMore) state.notify()
  dropFormerCallers(state, now).catch(logError('[CallService] Authors not read:'))
  summarizeLeftCalls(state, now)
  redial(state, now)
}

/** Ends what runs in a chat where the user has lost their seat. */
const leaveLostChats = (state: CallState): void =>
  dropCalls(
    state,
    (chatId, did = state.deps.getDidIn(chatId)) => state.deps.isSeated(chatId, did) === false,
  )

/**
 * Ends what rings or could be joined in a channel where the user has lost the right to publish, because nobody would hear
 * them answer. Those who are connected already can talk on.
 */
async function leaveUnheard(state: CallState): Promise<void> {
  const isUnanswered = (chatId: string) =>
    state.session?.chatId === chatId
      ? state.current.stage !== 'talking'
      : state.callIn(chatId).phase === 'ringing_in'
  for (const chatId of [...state.phases.keys()].filter(isUnanswered))
    if (!(await state.deps.mayPost(chatId)) && isUnanswered(chatId))
      dropCalls(state, (lost) => lost === chatId)
}

/** Ends what runs in lost chats, without telling anybody. Nobody there may hear the user any more. */
export function dropCalls(
  state: CallState,
  isLost: (chatId: string, did?: string) => boolean,
): void {
  const { session, attempt, interrupted, leftCalls } = state
  if (session && isLost(session.chatId, session.did)) close(state, session)
  // If we return to the chat later, we will have missed that the others have logged the summary.
  for (const [cid, { chatId }] of leftCalls) if (isLost(chatId)) leftCalls.delete(cid)
  dropLostNotes(state, isLost)
  if (attempt && isLost(attempt.chatId)) cancelAttempt(state)
  const isRedialLost = interrupted && isLost(interrupted.chatId, interrupted.did)
  if (isRedialLost) state.giveUpInterrupted()
  const gone = [...state.observed.keys()].filter((chatId) => isLost(chatId))
  for (const chatId of gone) state.forget(chatId, 'no seat')
  if (isRedialLost || gone.length) state.notify()
}

function checkSession(state: CallState, session: CallSession, now: number): void {
  const leaveAs = (reason: Parameters<typeof leave>[1]) =>
    void leave(state, reason).catch(logError('[CallService] Leaving a call:'))

  const hasSeat = (did: string) => state.deps.isSeated(session.chatId, did) !== false
  const gone = session.others.filter(
    (person) => !hasSeat(person.did) || participantExpired(person, now),
  )
  for (const { spot } of gone) {
    session.remove(spot)
    if (session.reached.has(spot)) state.departed.set(spot, now)
  }
  if (gone.length) state.notify()
  dropFormerAuthors(state, session).catch(logError('[CallService] Peers not read:'))

  const { stage } = state.current
  const isFull = session.fullSince && stage !== 'talking' && now - session.fullSince > FULL_GRACE_MS
  if (isFull || isDeviceTooMany(session, now)) return leaveAs('full')
  // Everybody in a call greets a newcomer at once.
  const isOver =
    stage === 'waiting' && session.others.every(({ lastSeen }) => now - lastSeen > EMPTY_CALL_MS)
  if (isOver && replaceEndedCall(state)) return
  // The caller will not come back, and anybody else would have been heard by now.
  if (isOver && session.answer?.call.hasCallerLeft) return leaveAs('deserted')
  // The user's devices do not go on by themselves with open microphones.
  const isCompanyGone = gone.some(({ isSelf }) => !isSelf || !session.others.length)
  if (isCompanyGone && session.others.every(({ isSelf }) => isSelf)) {
    // A call that never reached anybody was not cut off, and would not work the next time either.
    // Nor was it if the others have hung up or declined, perhaps on another device.
    const wasCut = gone.some(
      ({ spot, did }) => session.reached.has(spot) && hasSeat(did) && !session.leavers.has(did),
    )
    return leaveAs(wasCut ? 'interrupted' : 'deserted')
  }
  // The user's own devices may be waiting together for the others, if the chat has any.
  const hasWaitedAlone = session.everyone.size === 1 && session.hadPeers
  if (hasWaitedAlone && session.isInitiator)
    leaveIfNobodyCanAnswer(state, session).catch(logError('[CallService] Ending a call:'))
  const hadCompany = !hasWaitedAlone && (stage === 'greeted' || stage === 'talking')
  const waitsSince = session.isInitiator ? session.startedAt : session.enteredAt
  if (!hadCompany && now - waitsSince > RING_EXPIRY_MS)
    return leaveAs(session.isInitiator ? 'unanswered' : 'deserted')
  // Repeats offers that got no answer.
  reconcile(session)
}

/**
 * Whether the others connect to other devices of the user, and not to this one. They do not say so when they turn it
 * away, so it would go on trying.
 */
function isDeviceTooMany({ others, reached }: CallSession, now: number): boolean {
  const people = others.filter(({ isSelf }) => !isSelf)
  const isUnreached = ({ spot, joinedAt }: CallParticipant) =>
    !reached.has(spot) && now - joinedAt > PARTICIPANT_EXPIRY_MS
  const ownDevices = others.length - people.length
  return ownDevices >= MAX_DEVICES_PER_MEMBER && people.length > 0 && people.every(isUnreached)
}

/** Stops calling if everybody who could answer has left the chat, or may no longer publish in the channel. */
async function leaveIfNobodyCanAnswer(state: CallState, session: CallSession): Promise<void> {
  const { chatId, did, everyone } = session
  const peers = await state.deps.getChatPeers(chatId)
  // `getChatPeers` also returns nobody while the member list is not loaded, but then `isSeated` returns undefined.
  const isAlone = !peers.length && state.deps.isSeated(chatId, did) === true
  if (state.session === session && isAlone && everyone.size === 1) await leave(state, 'unanswered')
}

/** Returns whether anything changed. */
function checkObservedCalls(state: CallState, now: number): boolean {
  let isChanged = false
  for (const [chatId, call] of state.observed) {
    const silence = now - call.lastSeen
    const hasRung = call.ongoing || now - call.at > RING_EXPIRY_MS
    // A call rings on if its caller falls silent, but not if somebody had answered or left it: the caller may have hung up
    // offline, or everybody has closed the app.
    if ((hasRung || call.endsInSilence) && silence > PARTICIPANT_EXPIRY_MS) {
      const seconds = secondsBetween(call.lastSeen, now)
      isChanged = state.forget(chatId, `присутствие молчит дольше срока (${seconds} с)`)
      // The user may have closed the tab that was calling.
      if (call.own === 'tab')
        endUnfinishedCall(state).catch(logError('[CallService] Unfinished call:'))
    } else if (!call.ongoing && state.deps.isSeated(chatId, call.from) === false) {
      // Nobody here learns when a removed caller hangs up.
      isChanged = replaceCaller(state, call) || state.forget(chatId, 'caller removed')
    } else if (!call.ongoing && hasRung) {
      state.updateObserved(call, { ongoing: true })
      isChanged = true
    }
  }
  return isChanged
}

/**
 * Stops ringing for callers who have lost the right to publish in the channel, once they have fallen silent. Their events
 * are refused, so nobody here learns when they hang up.
 */
async function dropFormerCallers(state: CallState, now: number): Promise<void> {
  for (const call of state.observed.values()) {
    const { chatId, from, ongoing, callerSeen } = call
    if (ongoing || now - callerSeen <= EMPTY_CALL_MS) continue
    const isFormerAuthor = await findFormerAuthors(state, chatId)
    if (state.observed.get(chatId) !== call || !isFormerAuthor(from)) continue
    if (!replaceCaller(state, call) && state.forget(chatId, 'caller may not publish'))
      state.notify()
  }
}

function redial(state: CallState, now: number): void {
  const { interrupted, current, attempt, session, observed, deps } = state
  if (!interrupted) return
  const { chatId, did, at, until, peers, media } = interrupted
  const waited = now - at
  // The last redial may still be answered. The user's call in another chat has nothing to do with it.
  const isRedialling = (session ?? attempt)?.chatId === chatId
  // A call between the user's own devices has no peers.
  const areAllRemoved =
    peers.length > 0 && peers.every((peer) => deps.isSeated(chatId, peer) === false)
  const call = observed.get(chatId)
  // The user goes on from another tab or device. Once they hang up there, nothing is to be restored.
  const isContinued = call?.own !== undefined
  // The other device may also be restoring the call, and logs its end if that fails.
  const isInGoodHands = isContinued && (call.cid === interrupted.cid || call.redialTo !== undefined)
  if (isInGoodHands) state.giveUpInterrupted()
  else if ((isContinued || now > until || areAllRemoved) && !isRedialling)
    finishInterruptedCall(state)
  if (!state.interrupted) return state.notify()
  // Do not dial while something rings, or while the user talks elsewhere. The calls that others hold in
  // other chats may last for hours.
  const isOccupied = [...observed.values()].some(
    (call) => call.live !== false && (call.chatId === chatId || call.own || !call.ongoing),
  )
  if (current.stage !== 'idle' || isOccupied || interrupted.needsUser) return
  // Once we are online again, the history first gets the time to tell that the others have hung up.
  if (!deps.canHear(chatId)) interrupted.lastAttemptAt = now
  if (now - interrupted.lastAttemptAt < RECONNECT_ATTEMPT_MS) return
  const isOurTurn = peers.every((peer) => did < peer)
  if (!isOurTurn && waited <= RECONNECT_TAKEOVER_MS) return
  if (deps.getDidIn(chatId) !== did) return
  console.log(
    `[CallService] Дозвон в ${chatId.slice(-6)}: наш ход ${isOurTurn}, ждём ${secondsBetween(at, now)} с`,
  )
  interrupted.lastAttemptAt = now
  state.on.reconnecting.emit(chatId)
  startCall(state, chatId, media, { continuing: interrupted }).catch((error: unknown) =>
    console.warn('[CallService] Дозвон не удался, попробуем ещё:', error),
  )
}
