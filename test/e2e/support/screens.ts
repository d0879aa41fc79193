import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type BrowserContext, type BrowserContextOptions, chromium, type Page } from 'playwright'
import { expect, inject, test as base } from 'vitest'
import { type Relay, startRelay } from '@dev/relay/relay'
import { configScript, devConfig } from '../../../scripts/config-script.mjs'
import { chromiumOptions } from '../../../scripts/setup.mjs'
import { until } from '../../support/until'

export const PHONE: BrowserContextOptions = {
  viewport: { width: 390, height: 844 },
  hasTouch: true,
  isMobile: true,
}
export const DESKTOP: BrowserContextOptions = { viewport: { width: 1280, height: 800 } }

/** Somebody who does what the screens offer, in a browser profile of their own. */
export class Visitor {
  /** Errors that their pages told of, but for a relay that is away. */
  readonly complaints: string[] = []

  constructor(
    readonly name: string,
    readonly page: Page,
    readonly context: BrowserContext,
  ) {
    this.watch(page)
  }

  watch(page: Page): void {
    page.on('pageerror', (error) => this.complaints.push(String(error)))
    page.on('console', (line) => {
      const isExpected = /WebSocket connection|No relay can be reached/.test(line.text())
      if (line.type() === 'error' && !isExpected) this.complaints.push(line.text())
    })
  }

  /** Turns to this window, or to another program. */
  focus = (hasFocus: boolean): Promise<void> =>
    this.page.evaluate((has) => {
      // A browser without a screen never loses the focus.
      document.hasFocus = () => has
      dispatchEvent(new Event(has ? 'focus' : 'blur'))
    }, hasFocus)

  see = (testId: string) => this.page.getByTestId(testId)

  // ── Into a chat ──

  async introduceThemselves(): Promise<void> {
    await this.see('avatar-name-input').fill(this.name)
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

  /** Chooses a chat in the list, which a phone has to open first. */
  async choose(title: string): Promise<void> {
    const row = this.page.locator('[data-testid^=chat-row-]').filter({ hasText: title })
    if (!(await row.isVisible())) await this.see('chat-back').click()
    await row.click()
    await this.isIn(title)
  }

  // ── Messages ──

  /** The row of a message with just this text. */
  message = (text: string) =>
    this.page
      .locator('[data-testid^=message-]')
      .filter({ has: this.page.getByTestId('msg-text').getByText(text, { exact: true }) })

  /** What the timeline shows, from the oldest row. */
  texts = () => this.see('msg-text').allInnerTexts()

  async say(text: string): Promise<void> {
    await this.see('message-input').fill(text)
    await this.see('send-button').click()
  }

  /** Does something as this person in a tab that has `engine` in place of screens. */
  async withoutScreens<Answer, Input>(
    work: (input: Input & { chat: string }) => Promise<Answer>,
    input: Input,
  ): Promise<Answer> {
    const chat = new URL(this.page.url()).searchParams.get('chatId')!
    const tab = await this.context.newPage()
    await tab.goto(inject('engine'))
    await tab.waitForFunction(() => 'engine' in globalThis)
    await tab.evaluate((name) => engine.start(name), this.name)
    const answer = await tab.evaluate(work as never, { ...input, chat })
    await tab.close()
    return answer as Answer
  }

  /** Writes numbered messages faster than any hand. */
  count = (from: number, to: number): Promise<void> =>
    this.withoutScreens(
      async ({ chat, first, last }) => {
        const sending: Promise<unknown>[] = []
        for (let number = first; number <= last; number++)
          sending.push(engine.service.sendMessage(`${number}`, chat))
        await Promise.all(sending)
        // The relay's answers come to this tab alone.
        const isWaiting = ({ status }: { status: string }) => status === 'pending'
        while (await engine.db.messagesView.filter(isWaiting).count())
          await new Promise((resolve) => setTimeout(resolve, 50))
      },
      { first: from, last: to },
    )

  /** Chooses in the menu of a message. */
  async act(text: string, action: 'reply' | 'copy' | 'edit' | 'delete'): Promise<void> {
    const bubble = this.message(text).getByTestId('msg-text')
    if (this.page.viewportSize()!.width > 500) await bubble.click({ button: 'right' })
    else await this.press(bubble)
    await this.see(`context-menu-${action}`).click()
    if (action === 'delete')
      await this.see('message-delete-confirm').getByRole('button', { name: 'Delete' }).click()
  }

  /** Holds a finger on something until its menu opens. */
  private async press(target: ReturnType<Page['locator']>): Promise<void> {
    const box = (await target.boundingBox())!
    const point = { x: box.x + box.width / 2, y: box.y + box.height / 2 }
    const session = await this.context.newCDPSession(this.page)
    await session.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [point] })
    await this.page.waitForTimeout(600)
    await session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
    await session.detach()
  }
}

interface Screens {
  /** A relay of this test alone, with all its switches. */
  relay: Relay
  visitor: (name: string, device: BrowserContextOptions) => Promise<Visitor>
}

/** A test in which people use the screens on devices of their own, over a relay of their own. */
export const test = base.extend<Screens>({
  // oxlint-disable-next-line no-empty-pattern -- the runner reads here which fixtures are asked for
  relay: async ({}, use) => {
    const relay = await startRelay()
    await use(relay)
    await relay.stop()
  },
  visitor: async ({ relay }, use) => {
    const ends: (() => Promise<void>)[] = []
    await use(async (name, device) => {
      const profile = await mkdtemp(join(tmpdir(), 'kiv-profile-'))
      const context = await chromium.launchPersistentContext(profile, {
        ...chromiumOptions(),
        ...device,
        baseURL: inject('page'),
        locale: 'en',
        userAgent: name,
        permissions: ['clipboard-read', 'clipboard-write'],
      })
      ends.push(async () => {
        await context.close()
        await rm(profile, { recursive: true, force: true })
      })
      const config = configScript(devConfig(relay.url))
      await context.route('/config.js', (route) =>
        route.fulfill({ contentType: 'text/javascript', body: config }),
      )
      // Below the runner's own limit, whose message would not tell what was missing.
      context.setDefaultTimeout(60_000)
      const [page = await context.newPage()] = context.pages()
      // Two windows cannot both have the focus of one screen, and without it nothing is seen.
      const session = await context.newCDPSession(page)
      await session.send('Emulation.setFocusEmulationEnabled', { enabled: true })
      return new Visitor(name, page, context)
    })
    await Promise.all(ends.map((end) => end()))
  },
})

/** Waits until all of them see the same texts. */
export const agree = (people: readonly Visitor[], texts: readonly string[], withinMs?: number) =>
  until(async () => {
    for (const person of people) expect(await person.texts()).toEqual(texts)
  }, withinMs)

/** Two people in one chat: Anna with a phone, Boris at a desk. They do only what the screens offer. */
export async function inOneChat(visitor: Screens['visitor'], title = 'Tea') {
  const [anna, boris] = await Promise.all([visitor('Anna', PHONE), visitor('Boris', DESKTOP)])
  await anna.page.goto('/')
  await anna.introduceThemselves()
  await anna.createChat(title)
  await boris.page.goto(await anna.copyLink())
  await boris.introduceThemselves()
  await boris.isIn(title)
  await anna.see('chat-subtitle').getByText('2 of 2').waitFor()
  return { anna, boris, both: [anna, boris] as const }
}

/** Where the rows stand that are in view, in whole pixels, and how far each has got. */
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
