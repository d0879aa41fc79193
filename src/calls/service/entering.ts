import { logError } from '@/base/errors'
import { randomUuid } from '@/base/uuid'
import {
  buildCallDeclineEnvelope,
  buildCallEnterEnvelope,
  buildCallOfferEnvelope,
} from '@/protocol/events/builders'
import type { LocalStreamHandle } from '../audio/types'
import { cancelAttempt, close, leave } from './leaving'
import {
  addParticipant,
  type ConnectionParts,
  openMesh,
  reconcile,
  sendHeartbeat,
  startHeartbeat,
} from './participants'
import { CallSession, type InterruptedCall } from './session'
import type { CallAttempt, CallState } from './state'
import type { CallMedia, JoinOptions, KeptChoices, ObservedCall } from './types'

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
  const isBusy = state.session || state.attempt?.call || state.attempt?.chatId === chatId
  if (isBusy) throw new Error('Already in a call')
  cancelAttempt(state)
  state.unavailable.delete(chatId)
  const kept = continuing?.kept ?? { listenOnly, isMuted: false, hasCamera: media === 'video' }
  const attempt: CallAttempt = { chatId, since: Date.now() }
  state.attempt = attempt
  const connecting = prepareConnections(state, chatId)
  let microphone: LocalStreamHandle | undefined
  try {
    // A redial repeats for minutes. While nobody can be reached, it must not open the microphone.
    if (continuing) await connecting
    if (state.attempt !== attempt) return undefined
    microphone = await openMicrophone(state, kept)
  } catch (error) {
    if (state.attempt !== attempt) return undefined
    state.attempt = undefined
    throw error
  }
  if (state.attempt !== attempt) {
    microphone?.stop()
    return undefined
  }
  state.attempt = undefined
  return beginCall(state, { chatId, media, kept, microphone }, connecting)
}

type OwnCall = Pick<NewSession, 'chatId' | 'media' | 'kept' | 'microphone'>

/** Offers a new call to the chat, or enters the one that has appeared there in the meantime. */
async function beginCall(
  state: CallState,
  call: OwnCall,
  connecting: ConnectionParts,
): Promise<string | undefined> {
  const { chatId, kept, microphone } = call
  const rival = state.observed.get(chatId)
  if (rival?.live && !rival.own) {
    await enterCall(state, rival, kept, microphone, connecting)
    return undefined
  }
  const session = openSession(state, {
    ...call,
    cid: randomUuid().replaceAll('-', ''),
    startedAt: Date.now(),
    entered: undefined,
  })
  return offerCall(state, session, connecting)
}

async function offerCall(
  state: CallState,
  session: CallSession,
  connecting: ConnectionParts,
): Promise<string | undefined> {
  const { chatId, cid, media, did, device } = session
  const offer = buildCallOfferEnvelope(did, cid, media, device)
  try {
    await openMesh(state, session, connecting)
    if (session.isClosed) return undefined
    session.offering = state.deps.sendCallEvent(offer, chatId)
    // The heartbeat makes it ring, and does not wait until the offer is logged.
    session.isEntering = false
    startHeartbeat(state, session)
    state.notify()
    await session.offering
  } catch (error) {
    if (session.isClosed) return undefined
    if (session.offering)
      state.deps.sendEnvelope(buildCallDeclineEnvelope(did, cid, 'failed', device), chatId)
    close(state, session)
    throw error
  }
  if (session.isClosed) return undefined
  // Members who are in another call do not ring for the offer, only for a heartbeat.
  sendHeartbeat(state, session)
  logEntry(state, session)
  return cid
}

/**
 * Accepts the chat's incoming call, or joins the one in progress. With `orCall`, a new call takes the
 * place of one in progress that turns out to be over.
 */
export async function acceptCall(
  state: CallState,
  chatId: string,
  { listenOnly = false, orCall = false }: JoinOptions & { orCall?: boolean } = {},
): Promise<void> {
  const busyChat = state.session?.chatId ?? (state.attempt?.call && state.attempt.chatId)
  if (busyChat === chatId) return
  if (busyChat !== undefined) throw new Error(`Already in a call in the chat ${busyChat}`)
  const call = state.observed.get(chatId)
  if (!call) throw new Error('No incoming call in this chat')
  cancelAttempt(state)
  // Joining the very call that was cut off restores it, so it has not ended.
  if (state.interrupted?.cid === call.cid) state.interrupted = undefined
  // A caller who gives up, or our own call on another device that has ended, is not called back.
  state.replaceableCid = orCall && call.ongoing && !call.own ? call.cid : undefined
  const hasCamera = call.media === 'video' && !listenOnly
  await answerCall(state, call, call.kept ?? { listenOnly, isMuted: false, hasCamera })
}

/** Enters an observed call. `microphone` is one that is still open from another call. */
export async function answerCall(
  state: CallState,
  call: ObservedCall,
  kept: KeptChoices,
  microphone?: LocalStreamHandle,
): Promise<void> {
  const { chatId, cid, at: startedAt } = call
  const attempt: CallAttempt = { chatId, since: Date.now(), call }
  state.attempt = attempt
  state.forget(chatId, 'answered')
  state.unavailable.delete(chatId)
  // The other tabs stop ringing now, not only once the user has allowed the microphone.
  if (!call.own) state.deps.tabs.announce({ kind: 'taken', chatId, cid, startedAt })
  state.notify()
  const connecting = prepareConnections(state, chatId)
  try {
    microphone ??= await openMicrophone(state, kept)
  } catch (error) {
    if (state.attempt !== attempt) return
    state.unavailable.set(chatId, 'no-mic')
    cancelAttempt(state)
    throw error
  }
  if (state.attempt !== attempt) return microphone?.stop()
  state.attempt = undefined
  if (attempt.call) await enterCall(state, attempt.call, kept, microphone, connecting)
  else await beginCall(state, { chatId, media: call.media, kept, microphone }, connecting)
}

/** Makes an answer that waits for the microphone enter another call of the same chat. */
export function redirectAnswer(
  state: CallState,
  attempt: CallAttempt,
  call: Parameters<CallState['observe']>[0],
): void {
  attempt.call = state.observe(call)
  state.forget(call.chatId, 'answered')
  state.notify()
}

async function enterCall(
  state: CallState,
  call: ObservedCall,
  kept: KeptChoices,
  microphone: LocalStreamHandle | undefined,
  connecting: ConnectionParts,
): Promise<void> {
  const { chatId, cid, media, at: startedAt, from, fromDevice, own } = call
  const session = openSession(state, {
    chatId,
    cid,
    media,
    startedAt,
    entered: call,
    kept,
    microphone,
  })
  if (own === 'tab')
    state.deps.tabs.announce({ kind: 'taken', chatId, cid, startedAt, takeover: true })
  try {
    await openMesh(state, session, connecting)
  } catch (error) {
    if (session.isClosed) return
    state.unavailable.set(chatId, 'no-media')
    close(state, session)
    throw error
  }
  if (session.isClosed) return
  if (!own) addParticipant(state, session, { did: from, device: fromDevice })
  session.isEntering = false
  startHeartbeat(state, session)
  logEntry(state, session)
  state.notify()
  reconcile(session)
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
  const goOn = () =>
    answerCall(state, call, choices, microphone).catch(
      logError('[CallService] Встречный звонок не принят:'),
    )
  // The others in the old call hear of the new one before we leave. Otherwise they would be alone, hang
  // up, and then be called again.
  leave(state, 'switched', goOn).catch(logError('[CallService] Leaving for another call:'))
}

/**
 * Starts a new call in the place of one that was over before we reached anybody there, if the user has
 * asked for that. Returns whether it does.
 */
export function replaceEndedCall(state: CallState, chatId: string, cid: string): boolean {
  const { attempt, session, deps } = state
  if (state.replaceableCid !== cid || session?.wasConnected) return false
  state.replaceableCid = undefined
  if (attempt) {
    // The microphone that is being opened serves the new call.
    attempt.call = undefined
    deps.tabs.announce({ kind: 'idle', chatId, cid })
    state.notify()
    return true
  }
  if (!session) return false
  const { media, choices: kept } = session
  const microphone = session.takeMicrophone()
  // Then the summary falls to us.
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
  entered: ObservedCall | undefined
  kept: KeptChoices
  microphone: LocalStreamHandle | undefined
}

function openSession(state: CallState, { kept, ...call }: NewSession): CallSession {
  const { deps, interrupted } = state
  const { listenOnly, isMuted } = kept
  const [did, device] = [deps.getDidIn(call.chatId), deps.getDeviceId()]
  const redialOf = interrupted?.chatId === call.chatId ? interrupted : undefined
  const session = new CallSession({ ...call, did, device, listenOnly, isMuted, redialOf })
  state.session = session
  state.entered.add(call.cid)
  // A call that rang here is settled against ours when its next heartbeat comes.
  state.forget(call.chatId, 'entered')
  addParticipant(state, session, { did, device }, { muted: isMuted, listenOnly })
  state.notify()
  return session
}

function logEntry({ deps }: CallState, { chatId, cid, did, device }: CallSession): void {
  deps
    .sendCallEvent(buildCallEnterEnvelope(did, cid, device), chatId)
    .catch(logError('[CallService] Entry not sent:'))
}

/** Runs while the microphone is being opened. A failure counts only once the parts are needed. */
function prepareConnections({ deps }: CallState, chatId: string): ConnectionParts {
  const parts = Promise.all([deps.loadMesh(), deps.getIceServers(chatId)])
  parts.catch(() => {})
  return parts
}

async function openMicrophone(
  state: CallState,
  { listenOnly, isMuted, hasCamera }: KeptChoices,
): Promise<LocalStreamHandle | undefined> {
  if (listenOnly) return undefined
  const { deps } = state
  const microphone = await deps.openMicrophone({
    capture: (deviceId) => deps.getUserMedia(hasCamera ? 'video' : 'audio', deviceId),
    isMuted,
    async onStream(stream) {
      const { session } = state
      if (session?.microphone !== microphone) return
      await session?.mesh?.replaceLocalStream(stream)
      state.notify()
    },
  })
  return microphone
}
