/*
 * Lets tests in the browser control a relay and raw clients that run in Node. Every call crosses
 * over as a Vitest command, so the live objects stay in Node and are named here by a handle: a
 * relay by its address, a client or rule by its id. The functions below wrap those handles in
 * objects whose methods can be used almost like the real ones.
 */
import { commands } from 'vitest/browser'
import type { Message } from '@dev/relay/message'
import type {
  ClientSwitches,
  FrameMatch,
  RecordedFrame,
  RelayOptions,
  RuleAction,
  RuleMatch,
  Switches,
} from '@dev/relay/relay'

/**
 * This adds types only. Each command also has to be registered under the same name in Vitest's
 * Node configuration.
 */
declare module 'vitest/browser' {
  interface BrowserCommands {
    startRelay(options: RelayOptions): Promise<string>
    callRelay(url: string, method: string, ...args: unknown[]): Promise<unknown>
    relayFrames(url: string): Promise<RecordedFrame[]>
    addRelayRule(url: string, match: RuleMatch, action: RuleAction): Promise<string>
    removeRelayRule(id: string): Promise<void>
    callRelayClient(url: string, name: string, method: string, ...args: unknown[]): Promise<void>
    connectRawClient(url: string): Promise<number>
    callRawClient(id: number, method: string, ...args: unknown[]): Promise<unknown>
  }
}

/** Starts a relay in Node and returns a proxy for it, whose methods all return promises. */
export async function startRelay(options: RelayOptions = {}) {
  const url = await commands.startRelay(options)
  return {
    url,
    // The address remains the handle after a stop, so the same proxy can start the relay again.
    stop: () => commands.callRelay(url, 'stop'),
    start: () => commands.callRelay(url, 'start'),
    set: (switches: Partial<Switches>) => commands.callRelay(url, 'set', switches),
    seen: (...wanted: [match: FrameMatch, withinMs?: number]) =>
      commands.callRelay(url, 'seen', ...wanted) as Promise<RecordedFrame>,
    frames: () => commands.relayFrames(url),
    // Resolves to a function that removes this rule, so the caller need not keep the id.
    async rule(match: RuleMatch, action: RuleAction) {
      const id = await commands.addRelayRule(url, match, action)
      return () => commands.removeRelayRule(id)
    },
    client: (name: string) => clientSwitches(url, name),
  }
}

/** Connects a test client from Node and returns a proxy for it. */
export async function connectFromNode(url: string) {
  const id = await commands.connectRawClient(url)
  return {
    enter: (chatId: string) => commands.callRawClient(id, 'enter', chatId),
    sendText: (text: string) => commands.callRawClient(id, 'sendText', text),
    // The cast is a promise to the compiler; the command itself returns an unknown value.
    next: (type: string) => commands.callRawClient(id, 'next', type) as Promise<Message>,
    close: () => commands.callRawClient(id, 'close'),
  }
}

function clientSwitches(url: string, name: string) {
  // Binds the relay and client name once and takes the argument types from the real method, so a
  // changed signature shows up as a type error in the tests.
  const call =
    <Method extends keyof ClientSwitches>(method: Method) =>
    (...args: Parameters<ClientSwitches[Method]>) =>
      commands.callRelayClient(url, name, method, ...args)
  return {
    cut: call('cut'),
    pause: call('pause'),
    resume: call('resume'),
    withdraw: call('withdraw'),
    send: call('send'),
    tellEvicted: call('tellEvicted'),
  }
}
