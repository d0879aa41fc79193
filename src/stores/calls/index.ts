import { shallowRef } from 'vue'
import { unavailableCallView } from '@/calls/service/idle-view'
import { callService } from '@/calls/service/page-service'
import type {
  CallOverview,
  CallPhase,
  CallService,
  CallView,
  JoinOptions,
} from '@/calls/service/types'
import { nodeFacade } from '@/client/node/current-node'

// The calls of this device, wherever they run: in this page, or in a local node.

export { callService }

type NodeCalls = typeof import('./node-calls')

const nodeCalls = shallowRef<NodeCalls | null>(null)

/** Loads the code that reads a local node's calls. Does nothing without a node. */
export async function loadNodeCalls(): Promise<void> {
  if (nodeFacade()) nodeCalls.value ??= await import('./node-calls')
}

const NO_CALLS: CallOverview = { active: null, incoming: [], reconnecting: null }

/** Returns the state of a chat's call, reactively. */
export const callViewFor = (chatId: string): CallView =>
  (nodeFacade() ? nodeCalls.value?.viewFor(chatId) : callService()?.viewFor(chatId)) ??
  unavailableCallView(chatId, 'no-signalling')

/** Returns the phase of a chat's call. Changes only with that phase, so a long list can read it. */
export const callPhaseOf = (chatId: string): CallPhase =>
  (nodeFacade() ? nodeCalls.value?.viewFor(chatId).phase : callService()?.phaseOf(chatId)) ?? 'idle'

export const callOverview = (): CallOverview =>
  (nodeFacade() ? nodeCalls.value?.overview() : callService()?.overview()) ?? NO_CALLS

/** Reads the node's calls of exactly these chats from now on. Does nothing without a node. */
export const watchNodeCalls = (chatIds: readonly string[]): void =>
  nodeCalls.value?.watchNodeCallViews(chatIds)

/** What the user can do with calls. Each command rejects with an error that says what failed. */
export const callCommands = {
  start: (chat: string) =>
    run(
      (node) => node.send('call.start', { chat }, { needsMicrophone: true }),
      (calls) => calls.call(chat),
    ),
  accept: (chat: string, { listenOnly = false }: JoinOptions = {}) =>
    run(
      (node) =>
        node.send(
          'call.accept',
          { chat, ...(listenOnly && { recv: true }) },
          { needsMicrophone: !listenOnly },
        ),
      (calls) => calls.acceptCall(chat, { listenOnly }),
    ),
  decline: (chat: string) =>
    run(
      (node) => node.send('call.decline', { chat }),
      (calls) => calls.declineCall(chat),
    ),
  leave: (chat: string) =>
    run(
      (node) => node.send('call.leave', { chat }),
      (calls) => calls.leaveCall(),
    ),
  setMuted: (chat: string, on: boolean) =>
    run(
      (node) => node.send('call.mute', { chat, on }),
      (calls) => calls.setMuted(on),
    ),
}

/** Leaves the call of one chat and answers the one of another. */
export async function switchCall(from: string, to: string, options?: JoinOptions): Promise<void> {
  await callCommands.leave(from)
  await callCommands.accept(to, options)
}

async function run(
  inNode: (node: NodeCalls) => Promise<void>,
  inPage: (calls: CallService) => Promise<void> | void,
): Promise<void> {
  if (nodeFacade()) return inNode(await import('./node-calls'))
  const calls = callService()
  if (!calls) throw new Error('CallService not initialized')
  await inPage(calls)
}
