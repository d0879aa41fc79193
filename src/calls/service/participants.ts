import { logError } from '@/base/errors'
import {
  addressCallEvent,
  buildCallDeclineEnvelope,
  buildCallEnterEnvelope,
  buildCallJoinEnvelope,
  buildCallSignalEnvelope,
} from '@/protocol/events/builders'
import { deviceOfSpot, didOfSpot, spotOf } from '@/protocol/events/calls'
import {
  EMPTY_CALL_MS,
  GREETING_MS,
  HEARTBEAT_MS,
  MAX_DEVICES_PER_MEMBER,
  MESH_LIMITS,
  PARTICIPANT_EXPIRY_MS,
  PEER_FAILED_GRACE_MS,
  PEER_RECOVERY_MS,
  RECONNECT_WINDOW_MS,
} from './call-timing'
import type { CreateMeshSession } from '../mesh/types'
import type { CallDeps } from './call-deps'
import { finishInterruptedCall } from './interrupted'
import type { CallSession } from './session'
import type { CallState } from './state'
import type { CallParticipant } from './types'
import { noteCall } from './unfinished-call'

/** Loads the code for connections before it is needed. A failure is repeated and reported then. */
export const preloadMesh = (deps: CallDeps): void => void deps.loadMesh().catch(() => {})

/** The code for connections, and the servers that help to establish them. */
export type ConnectionParts = Promise<[CreateMeshSession, RTCIceServer[]]>

/** Connects a call to its participants, now and as they come and go. */
export async function openMesh(
  state: CallState,
  session: CallSession,
  connecting: ConnectionParts,
): Promise<void> {
  const [createMeshSession, iceServers] = await connecting
  if (state.session !== session) return
  const { chatId, cid, did, device } = session
  const update = (spot: string, patch: Partial<CallParticipant>) => {
    if (state.session === session && session.update(spot, patch)) state.notify()
  }
  session.mesh = createMeshSession({
    selfSpot: session.spot,
    iceServers,
    receiveOnly: session.listenOnly,
    isVideo: session.media === 'video',
    sendSignal(spot, signal) {
      if (state.session !== session) return
      const [to, toDevice] = [didOfSpot(spot), deviceOfSpot(spot)]
      const event = buildCallSignalEnvelope(did, cid, to, signal, device, toDevice)
      state.deps.sendEnvelope(event, chatId, to)
    },
    onRemoteStream(spot, stream) {
      // Only those who are shown may be heard.
      const sender = session.participants.get(spot)
      if (state.session !== session || !sender || sender.listenOnly) return
      session.streams.set(spot, stream)
      state.notify()
    },
    onPeerClosed(spot) {
      if (state.session === session && session.streams.delete(spot)) state.notify()
    },
    onPeerReplaced: (spot) => update(spot, { listenOnly: false }),
    onLinkSample: (spot, { state: quality }) => update(spot, { quality }),
    onPeerState(spot, link, failure) {
      const known = session.participants.get(spot)
      if (state.session !== session || !known) return
      // The browser reports this while we try to restore a failed connection, also if nobody is there any more.
      if (known.state === 'failed' && link === 'disconnected') return
      // If nothing is heard of the other device at all, the path is not to blame.
      const isPresent = Date.now() - known.lastSeen <= EMPTY_CALL_MS
      const trouble = isPresent ? failure : undefined
      if (link === 'connected') {
        session.reached.add(spot)
        // If the call was already running when we joined, the others' heartbeats tell when the talk began.
        const isJoining = session.answer?.call.ongoing
        // The user's own devices may both be waiting for the others to answer.
        const isTalk = !known.isSelf || !state.deps.hasPeers(chatId)
        const since = Date.now()
        const noteTalk = () => {
          if (!session.noteTalk(since)) return
          sendHeartbeat(state, session)
          state.notify()
        }
        if (isTalk && !isJoining) noteTalk()
        // If they do not tell, they have joined only now as well.
        else if (isTalk)
          session.after(GREETING_MS, () => {
            if (session.secondsTalked === undefined) noteTalk()
          })
        welcomeCompany(state)
        state.connect()
      }
      const stateSince = known.state === link ? known.stateSince : Date.now()
      // Quality is not measured while the connection is lost, so don't keep the last value.
      const quality = link === 'disconnected' || link === 'failed' ? 'bad' : known.quality
      session.trouble = trouble ?? session.trouble
      update(spot, { state: link, stateSince, quality, trouble })
      // The user's other device can leave now.
      if (session.turn && link === 'connected' && !known.isSelf) sendHeartbeat(state, session)
    },
  })
  if (session.microphone) session.mesh.setLocalStream(session.microphone.stream)
  reconcile(session)
}

/** Opens and closes connections so that they match the participants. */
export function reconcile(
  { mesh, participants }: CallSession,
  options?: { stalledAfterMs: number },
): void {
  mesh
    ?.reconcile(participants.keys(), options)
    .catch(logError('[CallService] Сведение меша не прошло:'))
}

// ── Heartbeats ──

export function startHeartbeat(state: CallState, session: CallSession): void {
  sendHeartbeat(state, session)
  session.after(HEARTBEAT_MS, () => startHeartbeat(state, session))
}

/** Announces us to the other participants, and to the other tabs of this browser. */
export function sendHeartbeat(state: CallState, session: CallSession): void {
  const { deps, current } = state
  if (state.session !== session || current.stage === 'entering') return
  noteCall(session)
  const { chatId, cid, did, device, startedAt, isMuted: mute, listenOnly: recv } = session
  // Until somebody else hears this device, the user's other one stays in the call.
  const isHeard = session.others.some((person) => !person.isSelf && person.state === 'connected')
  const turn = isHeard && session.turn ? session.turn : undefined
  const options = { device, mute, recv, secondsTalked: session.secondsTalked, turn }
  const heartbeat = buildCallJoinEnvelope(did, cid, startedAt, options)
  deps.sendEnvelope(addressCallEvent(heartbeat, session.addressees), chatId)
  tellTabs(state, session)
}

export function setMuted(state: CallState, on: boolean): void {
  const { session } = state
  if (!session || session.listenOnly || session.isMuted === on) return
  session.isMuted = on
  session.microphone?.setMuted(on)
  session.update(session.spot, { muted: on })
  sendHeartbeat(state, session)
  state.notify()
}

/** Tells the other tabs of this browser that we are in the call. */
export function tellTabs({ deps, current }: CallState, session: CallSession): void {
  const { chatId, cid, startedAt, choices: kept, isInitiator } = session
  const isUnanswered = isInitiator && current.stage === 'waiting'
  const redialTo = session.addressees
  deps.tabs.announce({ kind: 'taken', chatId, cid, startedAt, kept, isUnanswered, redialTo })
}

// ── Who takes part ──

export interface ParticipantFlags {
  muted: boolean
  listenOnly: boolean
}

/** Adds a participant of whom there is no sign yet, such as ourselves or the caller. */
export function addParticipant(
  state: CallState,
  session: CallSession,
  { did, device }: { did: string; device: string | undefined },
  flags: ParticipantFlags = { muted: false, listenOnly: false },
): void {
  const spot = spotOf(did, device)
  const now = Date.now()
  session.everyone.add(did)
  session.participants.set(spot, {
    did,
    device,
    spot,
    isSelf: did === session.did,
    isThisDevice: spot === session.spot,
    name: state.nameOf(session.chatId, did),
    joinedAt: now,
    lastSeen: now,
    state: spot === session.spot ? 'connected' : (session.mesh?.peerState(spot) ?? 'new'),
    stateSince: now,
    ...flags,
  })
}

/**
 * Takes in a sign of life from a device in our call. A new participant is added, unless the call is
 * full. Returns whether the device takes part.
 */
export function admit(
  state: CallState,
  session: CallSession,
  person: { from: string; device: string | undefined },
  flags?: ParticipantFlags,
): boolean {
  const spot = spotOf(person.from, person.device)
  const known = session.participants.get(spot)
  session.leavers.delete(person.from)
  if (known) {
    known.lastSeen = Date.now()
    // Once somebody only listens, that holds until the connection is replaced.
    const patch = flags && { muted: flags.muted, listenOnly: known.listenOnly || flags.listenOnly }
    const isChanged = patch !== undefined && session.update(spot, patch)
    if (patch?.listenOnly) session.streams.delete(spot)
    if (isChanged) state.notify()
    welcomeCompany(state)
    return true
  }
  if (session.participants.size >= MESH_LIMITS[session.media]) {
    refuseNewcomer(state, session)
    return false
  }
  // Device ids cost nothing, so one member could otherwise take all places.
  const devices = session.others.filter(({ did }) => did === person.from)
  if (devices.length >= MAX_DEVICES_PER_MEMBER && person.from !== session.did) return false
  addParticipant(state, session, { did: person.from, device: person.device }, flags)
  welcomeCompany(state)
  noteReturn(state, session.chatId, spot)
  reconcile(session)
  // The newcomer should not have to wait for our next heartbeat to learn of us.
  sendHeartbeat(state, session)
  state.notify()
  return true
}

function refuseNewcomer({ deps, current }: CallState, session: CallSession): void {
  // Somebody who is only entering cannot tell who else came too late.
  if (!session.isInitiator && current.stage !== 'talking') return
  const { chatId, cid, did, device } = session
  deps.sendEnvelope(buildCallDeclineEnvelope(did, cid, 'full', device), chatId)
}

/** Called at every sign of another participant. It completes a redial. */
function welcomeCompany(state: CallState): void {
  const { session } = state
  if (!session || !state.greet()) return
  // Members who return to the call because we have joined it miss our first connection offer.
  session.after(GREETING_MS, () => reconcile(session, { stalledAfterMs: GREETING_MS }))
  if (state.interrupted?.chatId === session.chatId) finishInterruptedCall(state)
  if (session.isInitiator && session.restores) logEntry(state, session)
}

export function logEntry({ deps }: CallState, session: CallSession): void {
  const { chatId, cid, did, device, addressees } = session
  deps
    .sendCallEvent(addressCallEvent(buildCallEnterEnvelope(did, cid, device), addressees), chatId)
    .catch(logError('[CallService] Entry not sent:'))
}

function noteReturn({ departed, on }: CallState, chatId: string, spot: string): void {
  const leftAt = departed.get(spot)
  departed.delete(spot)
  if (leftAt !== undefined && Date.now() - leftAt <= RECONNECT_WINDOW_MS)
    on.peerReturned.emit(chatId, didOfSpot(spot))
}

/** Whether a participant is lost: without a heartbeat, or without a connection for too long. */
export function participantExpired(
  { state, lastSeen, stateSince }: CallParticipant,
  now: number,
): boolean {
  if (state === 'connected') return false
  if (state === 'new' || state === 'connecting') return now - lastSeen > PARTICIPANT_EXPIRY_MS
  return now - stateSince > (state === 'disconnected' ? PEER_RECOVERY_MS : PEER_FAILED_GRACE_MS)
}
