import { cp, mkdtemp, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { type BrowserContext, chromium, type Page } from 'playwright'
import { type ServedPage, servePage } from '@dev/page/serve'
import { type Relay, type RelayOptions, startRelay } from '@dev/relay/relay'
import { sleep } from '@/base/sleep'
import { buildPages, ENGINE_PATH } from '@test/e2e/support/build'
import { devConfig } from '../../scripts/config-script.mjs'
import { chromiumOptions } from '../../scripts/setup.mjs'

declare global {
  /** In a guest's page: how much its WebSockets have received. */
  var socketBytes: number
}

const WAIT_MS = 300_000

/** The built app on a server, a relay, and browser profiles on disk. */
export class Stage {
  /** The open browser profiles, and their folders. */
  readonly #profiles = new Map<BrowserContext, string>()

  private constructor(
    readonly relay: Relay,
    readonly server: ServedPage,
    private readonly folder: string,
  ) {}

  /** @param port that of the page's server, which decides which databases the page sees */
  static async start(relayOptions?: RelayOptions, port?: number): Promise<Stage> {
    // Avoid the system's temp folder: it may be in memory, and the databases must be on disk.
    const folder = await mkdtemp(join(process.cwd(), 'node_modules/.cache/bench-'))
    const built = join(folder, 'page')
    await buildPages(built)
    const relay = await startRelay(relayOptions)
    return new Stage(relay, await servePage(built, devConfig(relay.url), port), folder)
  }

  /**
   * Opens a blank page in a new profile, or in a copy of the one in the folder `copyOf`. The relay
   * identifies its connections by `name`. Only the whole browser shows notifications.
   */
  async newProfile(
    name: string,
    { copyOf, ...options }: { isWhole?: boolean; copyOf?: string } = {},
  ): Promise<Page> {
    const profile = await mkdtemp(`${this.folder}/user-`)
    if (copyOf) await cp(copyOf, profile, { recursive: true })
    const context = await chromium.launchPersistentContext(profile, {
      ...chromiumOptions({ ...options, hasThreadedGc: true }),
      baseURL: this.server.url,
      viewport: { width: 1280, height: 800 },
      locale: 'en',
      userAgent: name,
    })
    this.#profiles.set(context, profile)
    context.on('close', () => this.#profiles.delete(context))
    context.setDefaultTimeout(WAIT_MS)
    const [page = await context.newPage()] = context.pages()
    page.on('pageerror', (error) => console.error(error))
    // Without the focus, the app neither marks messages as read nor sends receipts.
    const session = await context.newCDPSession(page)
    await session.send('Emulation.setFocusEmulationEnabled', { enabled: true })
    return page
  }

  /** Starts a user who has the engine but no screens, in a new profile. */
  async engine(profile: string, userName: string): Promise<{ page: Page; did: string }> {
    const page = await this.newProfile(profile)
    await page.goto(ENGINE_PATH)
    await page.waitForFunction(() => 'engine' in globalThis)
    return {
      page,
      did: await page.evaluate(async (name) => (await engine.start(name)).did, userName),
    }
  }

  /** Starts a user without screens, who creates a chat with `count` messages. */
  async host(count: number): Promise<Host> {
    const { page } = await this.engine('host', 'Anna')
    const chat = await page.evaluate(async (messages) => {
      const chatId = await engine.create({
        chatName: 'Tea',
        chatType: 'group',
        encryptionMode: 'basic',
        inviteMode: 'open',
      })
      await engine.write(chatId, messages)
      const answer = await engine.client.command('invite.create', { chat: chatId, confirmed: true })
      if (!answer.ok) throw new Error(answer.message)
      return { chatId, link: answer.value.url }
    }, count)
    return { page, ...chat }
  }

  /** Opens an invite link in a new profile and fills in the form. Only "Join" is left to press. */
  async guest(link: string): Promise<{ page: Page; join: () => Promise<void> }> {
    const page = await this.newProfile('guest')
    await page.addInitScript(countSocketBytes)
    // The link itself leads to a landing page, which offers the native app first.
    await page.goto(link.replace('/invite/', '/join/'))
    await page.getByTestId('avatar-name-input').fill('Boris')
    const button = page.getByTestId('join-chat-button')
    await button.click({ trial: true })
    return { page, join: () => button.click() }
  }

  /** Waits until the relay has carried no envelope for `ms`. */
  async quiet(ms: number): Promise<void> {
    const lastAt = () => this.relay.frames.findLast(({ type }) => type === 'envelope')?.at ?? 0
    while (Date.now() - lastAt() < ms) await sleep(200)
  }

  /** Closes the browser of a page, and returns the folder that holds its profile. */
  async close(page: Page): Promise<string> {
    const folder = this.#profiles.get(page.context())!
    await page.context().close()
    return folder
  }

  async stop(): Promise<void> {
    await Promise.all([...this.#profiles.keys()].map((context) => context.close()))
    await Promise.all([this.server.close(), this.relay.stop()])
    await rm(this.folder, { recursive: true, maxRetries: 5 })
  }
}

function countSocketBytes(): void {
  globalThis.socketBytes = 0
  globalThis.WebSocket = class extends WebSocket {
    constructor(url: string | URL) {
      super(url)
      this.addEventListener('message', ({ data }) => (socketBytes += String(data).length))
    }
  }
}

export interface Host {
  page: Page
  chatId: string
  link: string
}

/** Waits until the page's timeline and search index each hold a row for the given messages. */
export const untilStored = (page: Page, ids: readonly string[]): Promise<void> =>
  page.evaluate(async (missing) => {
    const result = <Value>(request: IDBRequest<Value>) =>
      new Promise<Value>((resolve) => (request.onsuccess = () => resolve(request.result)))
    const db = await result(indexedDB.open('ChatDB'))
    // A search row is written after its message. Probing one id at a time keeps the wait cheap.
    const rows = () => db.transaction('messageSearch').objectStore('messageSearch')
    while (missing.length) {
      if (await result(rows().getKey(missing[0]!))) {
        const stored = new Set(await result(rows().getAllKeys()))
        missing = missing.filter((id) => !stored.has(id))
      } else await new Promise((later) => setTimeout(later, 20))
    }
    db.close()
  }, ids)
