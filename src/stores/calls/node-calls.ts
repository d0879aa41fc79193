import { shallowReactive } from 'vue'
import { requestNativeMicrophone } from '@/calls/native-calls'
import { NO_ACTIONS, unavailableCallView } from '@/calls/service/idle-view'
import type { CallOverview, CallPhase, CallView } from '@/calls/service/types'
import type { CommandParams, NodeClient, StopWatch } from '@/client/contract/types'
import type { CallPhase as NodeCallPhase, CallValue } from '@/client/contract/views'
import { nodeFacade } from '@/client/node/current-node'

type CallCommand = Extract<keyof CommandParams, `call.${string}`>

const views = shallowReactive(new Map<string, CallValue>())
/** The views that are not idle. Of a thousand watched chats, hardly one has a call. */
const calls = shallowReactive(new Map<string, CallValue>())
const watches = new Map<string, StopWatch>()

/** Returns the node's call of a chat, and watches it from then on. */
export function viewFor(chatId: string): CallView {
  const node = nodeFacade()
  if (!chatId || !node?.supports('call')) return unavailableCallView(chatId, 'no-calls')
  watchChat(node, chatId)
  const view = views.get(chatId)
  return callViewFromNode(chatId, view ?? idleNodeCall(chatId))
}

export function overview(): CallOverview {
  let active: CallView | null = null
  const incoming: CallView[] = []
  for (const [chatId, value] of calls) {
    const view = callViewFromNode(chatId, value)
    if (view.phase === 'ringing_in') incoming.push(view)
    else if (view.phase === 'active' || view.phase === 'answering') active = view
    else if (view.phase === 'ringing_out') active ??= view
  }
  return { active, incoming, reconnecting: null }
}

/** Watches exactly these chats. */
export function watchNodeCallViews(chatIds: readonly string[]): void {
  const node = nodeFacade()
  if (!node?.supports('call')) return
  const wanted = new Set(chatIds)
  for (const [chatId, stop] of watches) {
    if (wanted.has(chatId)) continue
    stop()
    watches.delete(chatId)
    views.delete(chatId)
    calls.delete(chatId)
  }
  for (const chatId of wanted) watchChat(node, chatId)
}

function watchChat(node: NodeClient, chat: string): void {
  if (watches.has(chat)) return
  // A first value may arrive during the call to `watch`.
  watches.set(chat, () => {})
  watches.set(
    chat,
    node.watch('call', { chat }, (value) => take(chat, value), { origin: 'auto' }),
  )
}

function take(chatId: string, value: CallValue): void {
  views.set(chatId, value)
  if (value.phase === 'idle') calls.delete(chatId)
  else calls.set(chatId, value)
}

/**
 * Sends a command to the node. Throws an error that begins with the command's name. A refused
 * microphone has the same error name as in the page, by which the user is told the reason.
 */
export async function send<Name extends CallCommand>(
  name: Name,
  params: CommandParams[Name],
  { needsMicrophone = false } = {},
): Promise<void> {
  if (needsMicrophone && (await requestNativeMicrophone()) === false)
    throw new DOMException(`${name}: нет разрешения на микрофон`, 'NotAllowedError')
  const answer = await nodeFacade()?.command(name, params)
  if (!answer) throw new Error(`${name}: unavailable`)
  if (!answer.ok) throw new Error(`${name}: ${answer.message || answer.code}`)
}

// ── The node's value as a call view ──

const PHASES: Readonly<Record<NodeCallPhase, CallPhase>> = {
  idle: 'idle',
  'ringing-out': 'ringing_out',
  'ringing-in': 'ringing_in',
  answering: 'answering',
  active: 'active',
  elsewhere: 'elsewhere',
}

const PEER_STATES: readonly string[] = [
  'new',
  'connecting',
  'connected',
  'disconnected',
  'failed',
  'closed',
] satisfies RTCPeerConnectionState[]

const isPeerState = (state: string): state is RTCPeerConnectionState => PEER_STATES.includes(state)

const idleNodeCall = (chatId: string): CallValue => ({
  chatId,
  phase: 'idle',
  joinable: false,
  muted: false,
  participants: [],
})

function callViewFromNode(chatId: string, value: CallValue): CallView {
  const { callerDid, callerName = '', startedAt, answering, joinable, listenOnly } = value
  const ownDid = value.participants.find(({ self }) => self)?.did
  return {
    chatId,
    phase: PHASES[value.phase],
    media: 'audio',
    startedAt,
    answering,
    joinable,
    live: value.live !== false,
    muted: value.muted,
    listenOnly,
    unavailable: value.unavailable,
    participants: value.participants.map((person) => ({
      did: person.did,
      device: undefined,
      spot: person.self ? '' : person.did,
      isSelf: person.did === ownDid,
      isThisDevice: person.self,
      name: '',
      joinedAt: 0,
      lastSeen: 0,
      state: isPeerState(person.state) ? person.state : 'new',
      stateSince: 0,
      muted: person.muted === true,
      listenOnly: person.listenOnly === true,
    })),
    // The sound flows in the node.
    remoteStreams: [],
    caller: callerDid === undefined ? undefined : { did: callerDid, name: callerName },
    actions: nodeCallActions(value),
  }
}

function nodeCallActions({ phase, joinable, unavailable }: CallValue): CallView['actions'] {
  const rings = phase === 'ringing-in'
  const isAvailable = unavailable === undefined
  return {
    ...NO_ACTIONS,
    canCall: isAvailable && phase === 'idle',
    canAnswer: isAvailable && (rings || (phase === 'elsewhere' && joinable)),
    canDecline: rings || phase === 'answering',
    canHangUp: phase === 'ringing-out' || phase === 'active' || phase === 'answering',
  }
}
