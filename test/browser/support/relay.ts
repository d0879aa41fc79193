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

declare module 'vitest/browser' {
  interface BrowserCommands {
    startRelay(options: RelayOptions): Promise<string>
    turnRelay(url: string, verb: string, ...args: unknown[]): Promise<unknown>
    relayFrames(url: string): Promise<RecordedFrame[]>
    addRelayRule(url: string, match: RuleMatch, action: RuleAction): Promise<string>
    removeRelayRule(id: string): Promise<void>
    turnRelayClient(url: string, name: string, verb: string, ...args: unknown[]): Promise<void>
    visitRelay(url: string): Promise<number>
    turnVisitor(id: number, verb: string, ...args: unknown[]): Promise<unknown>
  }
}

/** Starts a relay in Node. Its handle is the same as there, but every answer is a promise. */
export async function startRelay(options: RelayOptions = {}) {
  const url = await commands.startRelay(options)
  return {
    url,
    stop: () => commands.turnRelay(url, 'stop'),
    start: () => commands.turnRelay(url, 'start'),
    set: (switches: Partial<Switches>) => commands.turnRelay(url, 'set', switches),
    seen: (...wanted: [match: FrameMatch, withinMs?: number]) =>
      commands.turnRelay(url, 'seen', ...wanted) as Promise<RecordedFrame>,
    frames: () => commands.relayFrames(url),
    async rule(match: RuleMatch, action: RuleAction) {
      const id = await commands.addRelayRule(url, match, action)
      return () => commands.removeRelayRule(id)
    },
    client: (name: string) => clientSwitches(url, name),
  }
}

/** A visitor whose socket is in Node. */
export async function visitFromNode(url: string) {
  const id = await commands.visitRelay(url)
  return {
    enter: (chatId: string) => commands.turnVisitor(id, 'enter', chatId),
    say: (text: string) => commands.turnVisitor(id, 'say', text),
    next: (type: string) => commands.turnVisitor(id, 'next', type) as Promise<Message>,
    close: () => commands.turnVisitor(id, 'close'),
  }
}

function clientSwitches(url: string, name: string) {
  const turn =
    <Verb extends keyof ClientSwitches>(verb: Verb) =>
    (...args: Parameters<ClientSwitches[Verb]>) =>
      commands.turnRelayClient(url, name, verb, ...args)
  return {
    cut: turn('cut'),
    pause: turn('pause'),
    resume: turn('resume'),
    withdraw: turn('withdraw'),
    send: turn('send'),
    tellEvicted: turn('tellEvicted'),
  }
}
