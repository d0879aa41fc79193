import { shallowReactive } from 'vue'
import { requestNativeMicrophone } from '@/calls/native-calls'
import { NO_ACTIONS, unavailableCallView } from '@/calls/service/idle-view'
import type { CallOverview, CallPhase, CallView } from '@/calls/service/types'
import type { CommandParams, ContractClient, StopWatch } from '@/client/contract/types'
import type { CallPhase as NodeCallPhase, CallValue } from '@/client/contract/views'
import type { Calls } from '.'

type CallCommand = Extract<keyof CommandParams, `call.${string}`>

export interface NodeCalls extends Calls {
  /** Includes this chat's calls in the overview, until `forgetChat`. */
  watchChat(chatId: string): void
  forgetChat(chatId: string): void
  /**
   * Shows no call until the node tells of it again. Returns the chats in whose calls this device takes
   * part.
   */
  hideAll(): string[]
}

/** Returns the calls that run in a local node. */
export function createNodeCalls(node: ContractClient): NodeCalls {
  const views = shallowReactive(new Map<string, CallValue>())
  /** The views that are not idle. Of a thousand watched chats, hardly one has a call. */
  const running = shallowReactive(new Map<string, CallValue>())
  /**
   * The phases of the calls that the user is leaving or declining, which are no longer shown: a node that
   * is away answers only once it is back.
   */
  const ended = shallowReactive(new Map<string, NodeCallPhase>())
  const watches = new Map<string, StopWatch>()

  /** Returns the call of a chat, and watches it from then on. */
  function viewFor(chatId: string): CallView {
    if (!chatId || !node.supports('call')) return unavailableCallView(chatId, 'no-calls')
    watchChat(chatId)
    const value = ended.has(chatId) ? undefined : views.get(chatId)
    return callViewFromNode(chatId, value ?? idleNodeCall(chatId))
  }

  function overview(): CallOverview {
    let active: CallView | null = null
    const incoming: CallView[] = []
    for (const [chatId, value] of running) {
      if (ended.has(chatId)) continue
      const view = callViewFromNode(chatId, value)
      if (view.phase === 'ringing_in') incoming.push(view)
      else if (view.phase === 'active' || view.phase === 'answering') active = view
      else if (view.phase === 'ringing_out') active ??= view
    }
    return { active, incoming, reconnecting: null }
  }

  function watchChat(chat: string): void {
    if (watches.has(chat) || !node.supports('call')) return
    // A first value may arrive during the call to `watch`.
    watches.set(chat, () => {})
    watches.set(
      chat,
      node.watch('call', { chat }, (value) => take(chat, value), { origin: 'auto' }),
    )
  }

  function forgetChat(chatId: string): void {
    watches.get(chatId)?.()
    watches.delete(chatId)
    views.delete(chatId)
    running.delete(chatId)
    ended.delete(chatId)
  }

  function hideAll(): string[] {
    const own = [...running].filter(([, value]) => nodeCallActions(value).canHangUp)
    for (const calls of [views, running, ended]) calls.clear()
    return own.map(([chatId]) => chatId)
  }

  function take(chatId: string, value: CallValue): void {
    views.set(chatId, value)
    if (value.phase === 'idle') running.delete(chatId)
    else running.set(chatId, value)
    if (value.phase !== ended.get(chatId)) ended.delete(chatId)
  }

  /** Sends a command to the node. Throws an error that begins with the command's name. */
  async function send<Name extends CallCommand>(
    name: Name,
    params: CommandParams[Name],
  ): Promise<void> {
    const answer = await node.command(name, params)
    if (!answer.ok) throw new Error(`${name}: ${answer.message || answer.code}`)
  }

  async function end(name: 'call.decline' | 'call.leave', chat: string): Promise<void> {
    ended.set(chat, views.get(chat)?.phase ?? 'idle')
    try {
      await send(name, { chat })
      // The node may tell of the new phase only after this answer.
      if (ended.has(chat)) take(chat, idleNodeCall(chat))
    } finally {
      ended.delete(chat)
    }
  }

  return {
    canFailLater: true,
    viewFor,
    phaseOf: (chatId) => viewFor(chatId).phase,
    overview,
    watchChat,
    forgetChat,
    hideAll,

    async start(chat) {
      await requireMicrophone('call.start')
      await send('call.start', { chat })
    },
    async accept(chat, { listenOnly = false } = {}) {
      if (!listenOnly) await requireMicrophone('call.accept')
      await send('call.accept', { chat, ...(listenOnly && { recv: true }) })
    },
    decline: (chat) => end('call.decline', chat),
    leave: (chat) => end('call.leave', chat),
    setMuted: (chat, on) => send('call.mute', { chat, on }),
  }
}

/** Rejects with the error name of a refused microphone in the page, by which the user is told why. */
async function requireMicrophone(command: CallCommand): Promise<void> {
  if ((await requestNativeMicrophone()) === false)
    throw new DOMException(`${command}: нет разрешения на микрофон`, 'NotAllowedError')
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
      // The node does not say why a connection has failed.
      trouble: person.state === 'failed' ? 'no_route' : undefined,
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
