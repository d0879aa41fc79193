import { rm } from 'node:fs/promises'
import { chromium, type BrowserContext, type Page } from 'playwright'
import { chromiumOptions } from '../../../scripts/setup.mjs'
import type { NodeContent } from '../content/content'
import { isFrame, Refused, textOf, type Frame } from '../frame'

/** The development server bundles the app's packages before it serves the first page. */
const START_MS = 300_000

export interface EngineOptions {
  /** The address of the engine's page. Invite links lead to its host. */
  url: string
  /** Where the browser keeps the account. */
  folder: string
  /** Further options of the browser. */
  browser?: LaunchOptions
  /** Called with each browser before it loads the engine's page. */
  prepare?: (browser: BrowserContext) => Promise<void>
}

type LaunchOptions = Parameters<typeof chromium.launchPersistentContext>[1]

/** The app's own engine, which runs without screens in a hidden browser. */
export class BrowserEngine implements NodeContent {
  views: readonly string[] = []
  commands: readonly string[] = []
  readonly #watchers = new Map<number, (state: Frame) => void>()
  readonly #options: EngineOptions
  #context!: BrowserContext
  #wiping: Promise<void> | undefined
  #page!: Page
  #nextWatch = 1
  #hasProfile = false

  private constructor(options: EngineOptions) {
    this.#options = options
  }

  static async start(options: EngineOptions): Promise<BrowserEngine> {
    const engine = new BrowserEngine(options)
    await engine.#open()
    return engine
  }

  async #open(): Promise<void> {
    const { url, folder, browser, prepare } = this.#options
    this.#context = await chromium.launchPersistentContext(folder, {
      ...chromiumOptions({ hasThreadedGc: true }),
      ...browser,
    })
    await prepare?.(this.#context)
    const page = this.#context.pages()[0] ?? (await this.#context.newPage())
    this.#page = page
    page.on('pageerror', (error) => console.error('[node] engine:', error.message))
    await page.exposeFunction('showState', (watch: number, state: string) =>
      this.#watchers.get(watch)?.(JSON.parse(state) as Frame),
    )
    // The development server asks for a reload when code has changed, which would end all watches.
    await page.routeWebSocket(
      ({ host }) => host === new URL(url).host,
      () => {},
    )
    await page.goto(url, { timeout: START_MS })
    await page.waitForFunction(() => 'nodeEngine' in globalThis, undefined, { timeout: START_MS })
    const { views, commands } = await page.evaluate(() => {
      const { views, commands } = globalThis.nodeEngine
      return { views, commands }
    })
    Object.assign(this, { views, commands })
    await new Promise<void>((resolve) => {
      this.watch('profile', {}, ({ self }) => {
        this.#hasProfile = isFrame(self)
        resolve()
      })
    })
  }

  /** The page in which the engine runs. */
  get page(): Page {
    return this.#page
  }

  hasProfile(): boolean {
    return this.#hasProfile
  }

  watch(view: string, params: Frame, onState: (state: Frame) => void): () => void {
    if (!this.views.includes(view)) throw new Refused('unsupported', `no view "${view}"`)
    const id = this.#nextWatch++
    this.#watchers.set(id, onState)
    const start = ([id, view, params]: [number, string, Frame]) =>
      globalThis.nodeEngine.watch(id, view as 'chats', params)
    this.#page.evaluate(start, [id, view, params] as [number, string, Frame]).catch(logFailure)
    return () => {
      this.#watchers.delete(id)
      this.#page.evaluate((id) => globalThis.nodeEngine.unwatch(id), id).catch(logFailure)
    }
  }

  async command(name: string, params: Frame): Promise<Frame> {
    if (!this.commands.includes(name)) throw new Refused('unknown_command')
    const run = ([name, params]: [string, Frame]) =>
      globalThis.nodeEngine.command(name as 'send', params, 'user')
    const text = await this.#page.evaluate(run, [name, params] as [string, Frame])
    const { result, refusal } = JSON.parse(text) as { result: Frame; refusal?: Frame }
    if (refusal) {
      const present = refusal.present as { id: string; name: string } | undefined
      throw new Refused(
        textOf(refusal.code),
        textOf(refusal.message),
        present ? { present } : undefined,
      )
    }
    return result
  }

  describeBytes(...asked: [chat: string, file: string]) {
    return this.#page.evaluate((asked) => globalThis.nodeEngine.describeBytes(...asked), asked)
  }

  async readBytes(...asked: [file: string, offset: number, length: number]): Promise<Buffer> {
    const read = (range: typeof asked) => globalThis.nodeEngine.readBytes(...range)
    return Buffer.from(await this.#page.evaluate(read, asked), 'base64')
  }

  wipe(): Promise<void> {
    this.#wiping = this.#startAfresh()
    return this.#wiping
  }

  async #startAfresh(): Promise<void> {
    await this.#context.close()
    await rm(this.#options.folder, { recursive: true, force: true })
    await this.#open()
  }

  /** Waits for a running wipe, which would otherwise fail in the middle. */
  async close(): Promise<void> {
    await this.#wiping?.catch(() => {})
    await this.#context.close()
  }
}

/** A watch may end because its page was closed. */
function logFailure(error: Error): void {
  if (!/closed/.test(error.message)) console.error('[node] engine:', error.message)
}
