import { logError } from '@/base/errors'
import { randomUuid } from '@/base/uuid'
import {
  addressCallEvent,
  buildCallDeclineEnvelope,
  buildCallOfferEnvelope,
} from '@/protocol/events/builders'
import type { LocalStreamHandle } from '../audio/types'
import { noteEmptyCall, peopleHeardInCall } from './company'
import { takeOverRestoring } from './interrupted'
import { cancelAttempt, close, leave } from './leaving'
import {
  addParticipant,
  type ConnectionParts,
  logEntry,
  openMesh,
  reconcile,
  sendHeartbeat,
  setMuted,
  startHeartbeat,
} from './participants'
import { type Answer, CallSession, type InterruptedCall } from './session'
import type { CallAttempt, CallState } from './state'
import type { CallMedia, JoinOptions, KeptChoices, ObservedCall } from './types'
import { endCallBeforeNext, prepareLastEnd, resumeTalk } from './unfinished-call'

/**
 * Starts a call. If another member's call appears in the chat while the microphone is being opened,
 * that one is joined instead. Resolves to the id of the new call, if there is one.
 */
export async function startCall(
  state: CallState,
  chatId: string,
  media: CallMedia,
  { listenOnly = false, continuing }: JoinOptions & { continuing?: InterruptedCall } = {},
): Promise<string | undefined> {
  const isBusy = state.session || state.answer || state.attempt?.chatId === chatId
  if (isBusy) throw new Error('Already in a call')
  cancelAttempt(state)
  state.unavailable.delete(chatId)
  const kept = continuing?.kept ?? { listenOnly, isMuted: false, hasCamera: media === 'video' }
  const attempt = state.begin(chatId)
  if (!continuing) takeFromTabs(state, chatId)
  state.notify()
  const connecting = prepareConnections(state, chatId)
  const open = async () => {
    // A redial repeats for minutes. While nobody can be reached, it must not open the microphone.
    if (continuing) await connecting
    return state.attempt === attempt ? openMicrophone(state, chatId, kept) : undefined
  }
  return proceed(state, attempt, { media, kept, connecting, opening: open() })
}

/**
 * Accepts the chat's incoming call, or joins the one in progress. With `orNew`, a new call takes the
 * place of one in progress that turns out to be over.
 */
export async function acceptCall(
  state: CallState,
  chatId: string,
  { listenOnly = false, orNew = false }: JoinOptions & { orNew?: boolean } = {},
): Promise<void> {
  const busyChat = state.session?.chatId ?? state.answer?.call.chatId
  if (busyChat === chatId) return
  if (busyChat !== undefined) throw new Error(`Already in a call in the chat ${busyChat}`)
  const call = state.observed.get(chatId)
  if (!call) throw new Error('No incoming call in this chat')
  cancelAttempt(state)
  // Joining the very call that was cut off restores it, so it has not ended.
  if (state.interrupted?.cid === call.cid) state.giveUpInterrupted()
  const hasCamera = call.media === 'video' && !listenOnly
  takeFromTabs(state, chatId, call.cid)
  await answerCall(state, call, call.kept ?? { listenOnly, isMuted: false, hasCamera }, {
    // A caller who gives up, or our own call on another device that has ended, is not called back.
    orNew: orNew && call.ongoing === true && !call.own,
  })
}

/** Makes the other tabs give up their calls, or the user would be heard in both. */
function takeFromTabs(state: CallState, chatId: string, cid?: string): void {
  state.begunAt = Date.now() + Math.random()
  state.deps.tabs.announce({ kind: 'begun', chatId, cid, at: state.begunAt })
}

/** Enters an observed call. `microphone` is one that is still open from another call. */
export async function answerCall(
  state: CallState,
  call: ObservedCall,
  kept: KeptChoices,
  {
    microphone,
    orNew = false,
  }: { microphone?: LocalStreamHandle | undefined; orNew?: boolean } = {},
): Promise<void> {
  const { chatId, cid, media, at: startedAt } = call
  const attempt = state.begin(chatId, { call, orNew })
  state.forget(chatId, 'answered')
  state.unavailable.delete(chatId)
  // The other tabs stop ringing now, not only once the user has allowed the microphone.
  if (!call.own) state.deps.tabs.announce({ kind: 'taken', chatId, cid, startedAt })
  state.notify()
  const connecting = prepareConnections(state, chatId)
  const opening = microphone ? Promise.resolve(microphone) : openMicrophone(state, chatId, kept)
  await proceed(state, attempt, { media, kept, connecting, opening })
}

/** Makes an answer that waits for the microphone enter another call of the same chat. */
export function redirectAnswer(state: CallState, call: Parameters<CallState['observe']>[0]): void {
  state.redirect({ call: state.observe(call), orNew: false })
  state.forget(call.chatId, 'answered')
  state.notify()
}

interface Preparations {
  media: CallMedia
  kept: KeptChoices
  connecting: ConnectionParts
  opening: Promise<LocalStreamHandle | undefined>
}

/**
 * Waits for the microphone, and then starts or enters the call for which it is needed by then.
 * Resolves to the id of a new call.
 */
async function proceed(
  state: CallState,
  attempt: CallAttempt,
  { media, kept, connecting, opening }: Preparations,
): Promise<string | undefined> {
  const { chatId } = attempt
  let microphone: LocalStreamHandle | undefined
  try {
    microphone = await opening
  } catch (error) {
    if (state.attempt !== attempt) return undefined
    if (state.answer) state.unavailable.set(chatId, 'no-mic')
    cancelAttempt(state)
    throw error
  }
  if (state.attempt !== attempt) {
    microphone?.stop()
    return undefined
  }
  const { answer } = state
  if (answer?.call.own && answer.call.redialTo) takeOverRestoring(state, answer.call, kept)
  else if (answer) {
    await enterCall(state, answer, kept, microphone, connecting)
    return undefined
  }
  return beginCall(state, { chatId, media, kept, microphone }, connecting)
}

type NewCall = Pick<NewSession, 'chatId' | 'media' | 'kept' | 'microphone'>

/** Offers a new call to the chat, or enters the one that has appeared there in the meantime. */
async function beginCall(
  state: CallState,
  call: NewCall,
  connecting: ConnectionParts,
): Promise<string | undefined> {
  const { chatId, kept, microphone } = call
  const rival = state.observed.get(chatId)
  // Another tab may have told only now that the user is calling already.
  if (rival?.own === 'tab' || (rival?.live && !rival.own)) {
    await enterCall(state, { call: rival, orNew: false }, kept, microphone, connecting)
    return undefined
  }
  const session = openSession(state, {
    ...call,
    cid: randomUuid().replaceAll('-', ''),
    startedAt: Date.now(),
    answer: undefined,
  })
  return offerCall(state, session, connecting)
}

async function offerCall(
  state: CallState,
  session: CallSession,
  connecting: ConnectionParts,
): Promise<string | undefined> {
  const { chatId, cid, media, did, device, addressees } = session
  const offer = addressCallEvent(buildCallOfferEnvelope(did, cid, media, device), addressees)
  try {
    await openMesh(state, session, connecting)
    if (!session.restores) await endCallBeforeNext(state, chatId)
    if (state.session !== session) return undefined
    session.offering = state.deps.sendCallEvent(offer, chatId)
    noteEmptyCall(state.company, chatId, cid)
    // The heartbeat makes it ring, and does not wait until the offer is logged.
    state.announce()
    startHeartbeat(state, session)
    state.notify()
    // The others' phones ring already, so the user may close the page before the offer is logged.
    prepareLastEnd(state, session).catch(logError('[CallService] End not prepared:'))
    await session.offering
  } catch (error) {
    if (state.session !== session) return undefined
    if (session.offering)
      state.deps.sendEnvelope(buildCallDeclineEnvelope(did, cid, 'failed', device), chatId)
    close(state, session)
    throw error
  }
  if (state.session !== session) return undefined
  // Members who are in another call do not ring for the offer, only for a heartbeat.
  sendHeartbeat(state, session)
  // An attempt to restore a call is repeated for minutes. Until somebody answers, only its offer and its end
  // are logged.
  if (!session.restores) logEntry(state, session)
  return cid
}

async function enterCall(
  state: CallState,
  answer: Answer,
  kept: KeptChoices,
  microphone: LocalStreamHandle | undefined,
  connecting: ConnectionParts,
): Promise<void> {
  const { chatId, cid, media, at: startedAt, from, fromDevice, own } = answer.call
  const session = openSession(state, { chatId, cid, media, startedAt, answer, kept, microphone })
  resumeTalk(session)
  // A tab that has just been opened may not know yet that another one is in the call.
  state.deps.tabs.announce({ kind: 'taken', chatId, cid, startedAt, takeover: true })
  try {
    await openMesh(state, session, connecting)
  } catch (error) {
    if (state.session !== session) return
    state.unavailable.set(chatId, 'no-media')
    close(state, session)
    throw error
  }
  if (state.session !== session) return
  if (!own) addParticipant(state, session, { did: from, device: fromDevice })
  // The others may have vanished unnoticed. Then they are to be called back, although they never greet this device.
  else for (const did of peopleHeardInCall(state, chatId, cid).heard) session.everyone.add(did)
  state.announce()
  startHeartbeat(state, session)
  logEntry(state, session)
  state.notify()
  reconcile(session)
  if (session.isInitiator)
    prepareLastEnd(state, session).catch(logError('[CallService] End not prepared:'))
}

/**
 * Moves to another call of the same chat, because two members called at once. The user's choices stay
 * as they are, and so does the open microphone.
 */
export function switchTo(state: CallState, call: ObservedCall): void {
  const { session } = state
  if (!session) return
  const { choices } = session
  const microphone = session.takeMicrophone()
  // The summary of our old call names its participants. With the other caller among them, it does
  // not count as missed by somebody whom the user is about to talk to.
  session.everyone.add(call.from)
  const goOn = () =>
    answerCall(state, call, choices, { microphone }).catch(
      logError('[CallService] Встречный звонок не принят:'),
    )
  // The others in the old call hear of the new one before we leave. Otherwise they would be alone, hang
  // up, and then be called again.
  leave(state, 'switched', goOn).catch(logError('[CallService] Leaving for another call:'))
}

/**
 * Starts a new call in the place of the one that we are entering and that is over, if the user has
 * asked for that and we have reached nobody there. Returns whether it does.
 */
export function replaceEndedCall(state: CallState): boolean {
  const { current, session } = state
  if (current.stage === 'answering' && current.answer.orNew) {
    const { chatId, cid } = current.answer.call
    // The microphone that is being opened serves the new call.
    state.redirect()
    state.deps.tabs.announce({ kind: 'idle', chatId, cid })
    state.notify()
    return true
  }
  if (!session?.answer?.orNew || current.stage === 'talking') return false
  const { chatId, media, choices: kept } = session
  const microphone = session.takeMicrophone()
  // The last device in a call logs its end. With the others removed, that is this one.
  for (const { spot } of session.others) session.remove(spot)
  leave(state, 'switched').catch(logError('[CallService] Leaving a call that is over:'))
  beginCall(state, { chatId, media, kept, microphone }, prepareConnections(state, chatId)).catch(
    logError('[CallService] Calling anew:'),
  )
  return true
}

interface NewSession {
  chatId: string
  cid: string
  media: CallMedia
  startedAt: number
  answer: Answer | undefined
  kept: KeptChoices
  microphone: LocalStreamHandle | undefined
}

function openSession(state: CallState, { kept, ...call }: NewSession): CallSession {
  const { deps, interrupted } = state
  const { listenOnly, isMuted } = kept
  const restores = interrupted?.chatId === call.chatId ? interrupted : undefined
  const [did, device] = [deps.getDidIn(call.chatId), deps.getDeviceId()]
  const hasPeers = deps.hasPeers(call.chatId)
  const turn = state.nextTurns.get(call.cid) ?? 0
  const options = { did, device, listenOnly, isMuted, restores, hasPeers, turn }
  const session = new CallSession({ ...call, ...options })
  state.enter(session)
  // A call that rang here is settled against ours when its next heartbeat comes.
  state.forget(call.chatId, 'entered')
  addParticipant(state, session, { did, device }, { muted: isMuted, listenOnly })
  state.notify()
  return session
}

/** Runs while the microphone is being opened. A failure counts only once the parts are needed. */
function prepareConnections({ deps }: CallState, chatId: string): ConnectionParts {
  const parts = Promise.all([deps.loadMesh(), deps.getIceServers(chatId)])
  parts.catch(() => {})
  return parts
}

async function openMicrophone(
  state: CallState,
  chatId: string,
  { listenOnly, isMuted, hasCamera }: KeptChoices,
): Promise<LocalStreamHandle | undefined> {
  if (listenOnly) return undefined
  const { deps } = state
  try {
    const microphone = await deps.openMicrophone({
      capture: (deviceId) => deps.getUserMedia(hasCamera ? 'video' : 'audio', deviceId),
      isMuted,
      async onStream(stream) {
        const { session } = state
        if (session?.microphone !== microphone) return
        await session?.mesh?.replaceLocalStream(stream)
        state.notify()
      },
      onLost() {
        const { session } = state
        if (!session || session.microphone !== microphone || session.isMuted) return
        setMuted(state, true)
        state.on.microphoneLost.emit(chatId)
      },
    })
    return microphone
  } catch (error) {
    if (state.interrupted?.chatId === chatId) state.interrupted.needsUser = true
    throw error
  }
}
