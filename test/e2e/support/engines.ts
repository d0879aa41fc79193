import type { Page } from 'playwright'
import { inject } from 'vitest'
import { type Relay, startRelay } from '@dev/relay/relay'
import { devConfig } from '../../../scripts/config-script.mjs'
import { test as people } from './people'

type Engine = typeof globalThis.engine
type Creation = Parameters<Engine['create']>[0]

/** One person's engine, in a browser context of its own. The relay knows it by the name. */
export class Client {
  did = ''
  /** What others may learn, and the relay may not. */
  readonly person: string
  /** Errors that the page told of, but for a relay that is away. */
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

  /** Opens the page, or opens it again. */
  async open(): Promise<this> {
    await this.page.goto(inject('engine'))
    await this.page.waitForFunction(() => 'engine' in globalThis)
    const { did } = await this.page.evaluate((name) => engine.start(name), this.person)
    this.did = did
    return this
  }

  /** Runs a function in the page, where `engine` is. */
  do<Answer, Input>(work: (input: Input) => Answer, input?: Input) {
    return this.page.evaluate(work as never, input) as Promise<Awaited<Answer>>
  }

  create = (creation: Creation) => this.page.evaluate((each) => engine.create(each), creation)
  members = (chatId: string) => this.page.evaluate((chat) => engine.members(chat), chatId)
  messages = (chatId: string) => this.page.evaluate((chat) => engine.messages(chat), chatId)

  /** Lets somebody else into a chat. */
  async admit(guest: Client, chatId: string): Promise<void> {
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
  /** A relay of this test alone, with all its switches. */
  relay: Relay
  client: (name: string) => Promise<Client>
}

/** A test in which engines without screens talk over a relay of their own. */
export const test = people.extend<Engines>({
  // oxlint-disable-next-line no-empty-pattern -- the runner reads here which fixtures are asked for
  relay: async ({}, use) => {
    const relay = await startRelay()
    await use(relay)
    await relay.stop()
  },
  client: async ({ person, relay }, use) => {
    await use(async (name) => new Client(name, await person(name, devConfig(relay.url))).open())
  },
})

export { until } from '../../support/until'
