import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import {
  type BrowserContext,
  type BrowserContextOptions,
  chromium,
  type LaunchOptions,
  type Locator,
  type Page,
} from 'playwright'
import { expect, inject } from 'vitest'
import { servePage } from '@dev/page/serve'
import { type Relay, startRelay } from '@dev/relay/relay'
import { devConfig } from '../../../scripts/config-script.mjs'
import { chromiumOptions } from '../../../scripts/setup.mjs'
import { until } from '../../support/until'
import { WAIT_LIMIT_MS } from '../../support/wait-limit.mjs'
import { isBehindNode, LOCK_PASSWORD, type NodeAccount, startNodeAccount } from './behind-node'
import { ENGINE_PATH } from './build'
import { test as people } from './people'

export const PHONE: BrowserContextOptions = {
  viewport: { width: 390, height: 844 },
  hasTouch: true,
  isMobile: true,
}
export const DESKTOP: BrowserContextOptions = { viewport: { width: 1280, height: 800 } }

/** How many of the last console lines of each user a failed test prints. */
const PRINTED_LINES = 80

/** A user who drives the app's UI in a separate browser profile. */
export class Visitor {
  /** Errors that the user's pages threw or logged, except those about an unreachable relay. */
  readonly complaints: string[] = []
  /** Everything that the user's pages logged, with the time of day. */
  readonly log: string[] = []

  constructor(
    readonly name: string,
    readonly page: Page,
    readonly context: BrowserContext,
    readonly node?: NodeAccount,
  ) {
    this.watch(page)
  }

  /** The page whose database holds the user's account. */
  get account(): Page {
    return this.node?.engine.page ?? this.page
  }

  /** The fields in which a new local node's password is chosen, together with the first identity. */
  get lockFields(): string[] {
    return this.node ? ['lock-password-input', 'lock-password-repeat'] : []
  }

  watch(page: Page): void {
    page.on('pageerror', (error) => this.complaints.push(String(error)))
    page.on('console', (line) => {
      this.log.push(`${new Date().toISOString().slice(11, 23)} ${line.text().slice(0, 300)}`)
      const isExpected = /WebSocket connection|No relay can be reached/.test(line.text())
      if (line.type() === 'error' && !isExpected) this.complaints.push(line.text())
    })
  }

  /** Returns what the user sees and what the user's pages logged last, to explain a failed test. */
  async report(): Promise<string> {
    const shown = await this.page
      .locator('body')
      .innerText({ timeout: 5000 })
      .catch((error: unknown) => `nothing: ${String(error)}`)
    const log = this.log.slice(-PRINTED_LINES).join('\n')
    return `${this.name} sees, at ${this.page.url()}:\n${shown}\n\n${this.name}'s console:\n${log}`
  }

  /** Simulates the window gaining or losing the focus. */
  focus = (hasFocus: boolean): Promise<void> =>
    this.page.evaluate((has) => {
      // A headless browser never loses the focus, so fake it.
      document.hasFocus = () => has
      dispatchEvent(new Event(has ? 'focus' : 'blur'))
    }, hasFocus)

  see = (testId: string) => this.page.getByTestId(testId)

  // ── Creating and opening chats ──

  async createIdentity(): Promise<void> {
    await this.see('avatar-name-input').fill(this.name)
    for (const field of this.lockFields) await this.see(field).fill(LOCK_PASSWORD)
    await this.see('join-chat-button').click()
  }

  async createChat(title: string): Promise<void> {
    const ways = this.page.locator(
      '[data-testid=pool-welcome-create]:visible, [data-testid=sidebar-create-chat]:visible',
    )
    await ways.first().click()
    await this.see('chat-name-input').locator('input').fill(title)
    await this.see('create-chat-submit').click()
    await this.isIn(title)
  }

  isIn = (title: string) => this.see('chat-title').getByText(title, { exact: true }).waitFor()

  async copyLink(): Promise<string> {
    await this.see('chat-invite').click()
    await this.see('generate-invite-button').click()
    await this.see('invite-modal').getByRole('button', { name: 'Copy' }).click()
    const link = await this.page.evaluate(() => navigator.clipboard.readText())
    await this.see('invite-modal-close').click()
    await this.see('invite-modal').waitFor({ state: 'hidden' })
    return link
  }

  /** Opens an invite link, and passes the landing page that a browser shows for it. */
  async openInvite(link: string): Promise<void> {
    await this.page.goto(link)
    await this.see('continue-in-browser-button').click()
  }

  /** Selects a chat in the list, opening the list first on a phone. */
  async choose(title: string): Promise<void> {
    const row = this.page.locator('[data-testid^=chat-row-]').filter({ hasText: title })
    await row.or(this.see('chat-back')).filter({ visible: true }).first().waitFor()
    if (!(await row.isVisible())) await this.see('chat-back').click()
    await row.click()
    await this.isIn(title)
  }

  // ── Messages ──

  /** Locates the row of the message with exactly this text. */
  message = (text: string) =>
    this.page
      .locator('[data-testid^=message-]')
      .filter({ has: this.page.getByTestId('msg-text').getByText(text, { exact: true }) })

  /** Returns the texts in the timeline, oldest first. */
  texts = () => this.see('msg-text').allInnerTexts()

  /** Turns the mouse wheel over the timeline and waits until scrolling has stopped. */
  async scroll(distance: number): Promise<void> {
    const timeline = this.see('messages-scroll-wrapper')
    await timeline.hover()
    await this.page.mouse.wheel(0, distance)
    await timeline.evaluate(async (scroller) => {
      for (let stillFrames = 0; stillFrames < 12;) {
        const { scrollTop } = scroller
        await new Promise(requestAnimationFrame)
        stillFrames = scroller.scrollTop === scrollTop ? stillFrames + 1 : 0
      }
    })
  }

  async say(text: string): Promise<void> {
    await this.leaveDialogs()
    await this.see('message-input').fill(text)
    await this.see('send-button').click()
  }

  async sendFiles(files: Parameters<Locator['setInputFiles']>[0], caption?: string): Promise<void> {
    await this.leaveDialogs()
    await this.see('file-input').setInputFiles(files)
    if (caption) await this.see('file-preview-message').fill(caption)
    await this.see('file-preview-send').click()
  }

  /**
   * Waits until no dialog and no phone's chat list is closing: it would take the focus back, and typed
   * text with it.
   */
  private async leaveDialogs(): Promise<void> {
    const areClosed = () =>
      !document.querySelector('ion-modal:not(.overlay-hidden), ion-menu.show-menu')
    await this.page.waitForFunction(areClosed, undefined, { polling: 100 })
  }

  /** Leaves the composer, which hides the notice cards while it has the focus. */
  async stopWriting(): Promise<void> {
    // A new chat takes the focus only once its dialog has closed.
    await this.page.locator('[data-testid=message-input]:focus').waitFor()
    await this.see('message-input').blur()
  }

  /**
   * Runs a function as this user in a temporary tab that has the `engine` global and no UI. Its
   * messages have been sent when this returns.
   */
  async withEngine<Result, Input>(
    work: (input: Input & { chat: string }) => Promise<Result>,
    input: Input,
  ): Promise<Result> {
    const chat = new URL(this.page.url()).searchParams.get('chatId')!
    const tab = await this.account.context().newPage()
    await tab.goto(new URL(`/${ENGINE_PATH}`, this.account.url()).href)
    // The tab may lie behind another, where no frames are drawn.
    await tab.waitForFunction(() => 'engine' in globalThis, undefined, { polling: 100 })
    await tab.evaluate((name) => engine.start(name), this.name)
    const answer = await tab.evaluate(work as never, { ...input, chat })
    await tab.evaluate(async () => {
      // Other tabs never hear of a change that this one stores while it closes.
      const { messagesView } = engine.db
      const isWaiting = async () => {
        const unsent = engine.service.state.localOps.getPending().map(({ message }) => message.id)
        const stored = await messagesView.bulkGet(unsent)
        // The other tab may have sent a message that was still waiting when this one started.
        const isUnsent = stored.some((row) => row?.status !== 'sent')
        return isUnsent || (await messagesView.filter(({ status }) => status === 'pending').count())
      }
      while (await isWaiting()) await new Promise((resolve) => setTimeout(resolve, 50))
    })
    await tab.close()
    return answer as Result
  }

  /** Sends the numbers `from` to `to` as messages, all at once. */
  sendNumbers = (from: number, to: number): Promise<void> =>
    this.withEngine(
      async ({ chat, first, last }) => {
        const sending: Promise<unknown>[] = []
        for (let number = first; number <= last; number++)
          sending.push(engine.service.sendMessage(`${number}`, chat))
        await Promise.all(sending)
      },
      { first: from, last: to },
    )

  /** Picks an action from a message's context menu. */
  async useMessageMenu(text: string, action: string): Promise<void> {
    await this.openMessageMenu(text)
    if (action === 'pin' || action === 'details') await this.see('context-menu-more').click()
    await this.see(`context-menu-${action}`).click()
    if (action === 'delete')
      await this.see('message-delete-confirm').getByRole('button', { name: 'Delete' }).click()
  }

  async openMessageMenu(text: string): Promise<void> {
    const bubble = this.message(text).getByTestId('msg-text')
    if (this.page.viewportSize()!.width > 500) await bubble.click({ button: 'right' })
    else await this.press(bubble)
  }

  /**
   * Clicks an element that also knows a long press. On a busy machine, an ordinary click can last so
   * long that the page takes it for one, so this gives both halves the same time.
   */
  async tap(target: Locator): Promise<void> {
    await target.hover()
    const { x, y, width, height } = (await target.boundingBox())!
    const session = await this.context.newCDPSession(this.page)
    const press = {
      x: x + width / 2,
      y: y + height / 2,
      button: 'left',
      clickCount: 1,
      timestamp: Date.now() / 1000,
    } as const
    await session.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...press })
    await session.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...press })
    await session.detach()
  }

  /** Long-presses an element to open its context menu. */
  private async press(target: ReturnType<Page['locator']>): Promise<void> {
    const box = (await target.boundingBox())!
    const point = { x: box.x + box.width / 2, y: box.y + box.height / 2 }
    const session = await this.context.newCDPSession(this.page)
    await session.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [point] })
    await this.page.locator('[data-testid^=context-menu-]:visible').first().waitFor()
    await session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
    await session.detach()
  }
}

interface Screens {
  /** Runs the visitors' pages in the whole browser, which shows system notifications. */
  isWholeBrowser: boolean
  /** A relay used only by this test. */
  relay: Relay
  /**
   * The address of the app for this relay. Answering the requests for config.js would do the same,
   * but a browser whose requests are answered by the test caches nothing and takes longer for each.
   */
  site: string
  /**
   * Opens a user's browser. Users share one process, each with storage of their own, except those
   * who need `options` of their own or a whole browser.
   */
  visitor: (
    name: string,
    device: BrowserContextOptions,
    options?: LaunchOptions,
  ) => Promise<Visitor>
}

/** `test` with fixtures for users who drive the UI on separate devices, over a dedicated relay. */
export const test = people.extend<Screens>({
  isWholeBrowser: false,
  // oxlint-disable-next-line no-empty-pattern -- Vitest requires a destructuring pattern
  relay: async ({}, use) => {
    const relay = await startRelay()
    await use(relay)
    await relay.stop()
  },
  site: async ({ relay }, use) => {
    const server = await servePage(inject('folder'), devConfig(relay.url))
    await use(server.url)
    await server.close()
  },
  visitor: async ({ browser, relay, site, isWholeBrowser, task }, use) => {
    const ends: (() => Promise<void>)[] = []
    const visitors: Visitor[] = []
    await use(async (name, device, options) => {
      const settings: BrowserContextOptions = {
        ...device,
        baseURL: site,
        locale: 'en',
        userAgent: name,
        // A shell brings the page itself, and lets it play files from the node's address.
        bypassCSP: isBehindNode(name),
        permissions: ['clipboard-read', 'clipboard-write'],
      }
      const hasOwnBrowser = isWholeBrowser || options
      const profile = hasOwnBrowser && (await mkdtemp(join(tmpdir(), 'kiv-profile-')))
      const context = profile
        ? await launchProfile(profile, isWholeBrowser, { ...options, ...settings })
        : await browser.newContext(settings)
      const node = isBehindNode(name)
        ? await startNodeAccount(context, name, relay.url, site)
        : undefined
      ends.push(async () => {
        try {
          await node?.close()
        } finally {
          await context.close()
          if (profile) await rm(profile, { recursive: true, force: true })
        }
      })
      // Shorter than the test timeout, so that a failure names what it was waiting for.
      context.setDefaultTimeout(WAIT_LIMIT_MS)
      const [page = await context.newPage()] = context.pages()
      // Only one window can have the real focus, and messages are not marked as read without it.
      const session = await context.newCDPSession(page)
      await session.send('Emulation.setFocusEmulationEnabled', { enabled: true })
      const visitor = new Visitor(name, page, context, node)
      visitors.push(visitor)
      return visitor
    })
    if (task.result?.state === 'fail') for (const each of visitors) console.log(await each.report())
    await Promise.all(ends.map((end) => end()))
  },
})

function launchProfile(
  folder: string,
  isWhole: boolean,
  options: LaunchOptions & BrowserContextOptions,
): Promise<BrowserContext> {
  const usual = chromiumOptions({ isWhole })
  const args = [...usual.args, ...(options.args ?? [])]
  return chromium.launchPersistentContext(folder, { ...usual, ...options, args })
}

/** Like `test`, in browsers that show system notifications. */
export const testInWholeBrowser = test.extend({ isWholeBrowser: true })

/** Waits until every user's timeline shows exactly these texts. */
export const waitForTexts = (people: readonly Visitor[], texts: readonly string[]) =>
  until(async () => {
    for (const person of people) expect(await person.texts()).toEqual(texts)
  })

/** Sets up two users in one chat through the UI: Anna on a phone and Boris on a desktop. */
export async function setUpTwoUserChat(visitor: Screens['visitor'], title = 'Tea') {
  const [anna, boris] = await Promise.all([visitor('Anna', PHONE), visitor('Boris', DESKTOP)])
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat(title)
  await boris.openInvite(await anna.copyLink())
  await boris.createIdentity()
  await boris.isIn(title)
  await anna.see('chat-subtitle').getByText('2 of 2').waitFor()
  return { anna, boris, both: [anna, boris] as const }
}

/** Returns the first line, delivery status and pixel position of each visible message. */
export const rowsInView = ({ page }: Visitor) =>
  page.evaluate(() =>
    [
      ...document.querySelectorAll<HTMLElement>(
        '[data-testid^=message-]:has([data-testid=msg-text])',
      ),
    ]
      .map((row) => ({ row, top: Math.round(row.getBoundingClientRect().top) }))
      .filter(({ top }) => top > 60 && top < innerHeight - 80)
      .map(({ row, top }) => [row.innerText.split('\n')[0], row.dataset.status, top]),
  )
