import type { Page } from 'playwright'
import { inject } from 'vitest'
import { type Relay, startRelay } from '@dev/relay/relay'
import { devConfig } from '../../../scripts/config-script.mjs'
import { test as people } from './people'

type Engine = typeof globalThis.engine
type Creation = Parameters<Engine['create']>[0]

/** One user's engine in a separate browser context. The relay identifies it by `name`. */
export class EngineClient {
  did = ''
  /** The user's display name, which other members may see but the relay must not. */
  readonly person: string
  /** Errors that the page threw or logged, except those about an unreachable relay. */
  readonly complaints: string[] = []

  constructor(
    readonly name: string,
    readonly page: Page,
  ) {
    this.person = `${name} Ёлкина`
    page.on('pageerror', (error) => this.complaints.push(String(error)))
    page.on('console', (line) => {
      const isExpected = /WebSocket connection|No relay can be reached/.test(line.text())
      if (line.type() === 'error' && !isExpected) this.complaints.push(line.text())
    })
  }

  /** Loads or reloads the engine page and starts the engine. */
  async open(): Promise<this> {
    await this.page.goto(inject('engine'))
    await this.page.waitForFunction(() => 'engine' in globalThis)
    const { did } = await this.page.evaluate((name) => engine.start(name), this.person)
    this.did = did
    return this
  }

  /** Runs a function in the page, where the `engine` global is available. */
  do<Result, Input>(work: (input: Input) => Result, input?: Input) {
    return this.page.evaluate(work as never, input) as Promise<Awaited<Result>>
  }

  create = (creation: Creation) => this.page.evaluate((each) => engine.create(each), creation)
  members = (chatId: string) => this.page.evaluate((chat) => engine.members(chat), chatId)
  messages = (chatId: string) => this.page.evaluate((chat) => engine.messages(chat), chatId)

  /** Invites another client to a chat and has it join. */
  async admit(guest: EngineClient, chatId: string): Promise<void> {
    const invitation = await this.page.evaluate(([chat, did]) => engine.invite(chat, did), [
      chatId,
      guest.did,
    ] as const)
    await guest.page.evaluate((each) => engine.join(each), invitation)
  }

  say(chatId: string, text: string, reply?: { to: string; quote: string }): Promise<string> {
    return this.page.evaluate(
      ([chat, words, answered]) =>
        engine.service.sendMessage(words, chat, answered?.to, undefined, answered?.quote),
      [chatId, text, reply] as const,
    )
  }
}

interface Engines {
  /** A relay used only by this test. */
  relay: Relay
  client: (name: string) => Promise<EngineClient>
}

/** `test` with fixtures for UI-less engines that talk over a dedicated relay. */
export const test = people.extend<Engines>({
  // oxlint-disable-next-line no-empty-pattern -- Vitest requires a destructuring pattern
  relay: async ({}, use) => {
    const relay = await startRelay()
    await use(relay)
    await relay.stop()
  },
  client: async ({ person, relay }, use) => {
    await use(async (name) =>
      new EngineClient(name, await person(name, devConfig(relay.url))).open(),
    )
  },
})

export { until } from '../../support/until'
