/*
 * Checks what a person meets when opening the app without an identity: the welcome card, its
 * language, the creation of the identity, and what the page does when storage, the relay or a code
 * chunk fails. Tests take pages from the `person` fixture, or from `visitor` where browser options
 * matter. The mailbox pool appears later than the identity, so a test that reads or leaves behind
 * its key waits for `hasMailbox` first. Browser APIs that must be broken from the start are
 * replaced in init scripts, which have to be added before the navigation and run again on a
 * reload.
 */
import type { BrowserContextOptions, Page } from 'playwright'
import { describe, expect, inject, onTestFinished } from 'vitest'
import { startRelay } from '@dev/relay/relay'
import { devConfig } from '../../scripts/config-script.mjs'
import { DEFAULT_PASSWORD } from '@/keys/sealed/sealing'
import { until } from '../support/until'
import { readTable, test as people } from './support/people'
import { WAIT_LIMIT_MS } from '../support/wait-limit.mjs'

/** Adds a `visitor` fixture that opens a page with custom browser options. */
const test = people.extend<{ visitor: (options: BrowserContextOptions) => Promise<Page> }>({
  // Hands the test a function instead of a page, because options such as the locale are fixed when
  // a context is created. Each call makes a context of its own, so storage is not shared between
  // calls. The options are spread last and can override `baseURL`.
  visitor: async ({ browser }, use) => {
    await use(async (options) => {
      const context = await browser.newContext({ baseURL: inject('page'), ...options })
      onTestFinished(() => context.close())
      context.setDefaultTimeout(WAIT_LIMIT_MS)
      return context.newPage()
    })
  },
})

const card = (page: Page) => page.getByTestId('welcome-card')

/**
 * Needs a page that has been opened and has no identity yet. It resolves once the card has left
 * the DOM, which does not mean that the mailbox pool exists.
 */
async function makeIdentity(page: Page, name = 'Anna') {
  await page.getByTestId('avatar-name-input').fill(name)
  await page.getByTestId('join-chat-button').click()
  await card(page).waitFor({ state: 'detached' })
}

/**
 * Waits for the mailbox pool, which is created after the identity is shown, and checks that its key
 * is stored encrypted.
 */
const hasMailbox = (page: Page) =>
  expect
    .poll(() => readTable(page, 'pools'))
    .toContainEqual(expect.objectContaining({ type: 'vault', sealed: expect.anything() }))

describe('the first visit', () => {
  // A row holds the browser locale, the expected title and the expected value of the language
  // select. For example, es-MX ends up at es-AR, another variant of the same language, while pt
  // ends up at English.
  test.for([
    ['es-MX', 'Te damos la bienvenida a KIV Chat', 'es-AR'],
    ['ru', 'Добро пожаловать в KIV Chat', 'ru'],
    ['pt', 'Welcome to KIV Chat', 'en'],
  ] as const)(
    "shows the welcome card in the browser's language: %s",
    async ([locale, title, code], { visitor }) => {
      const page = await visitor({ locale })
      await page.goto('/')
      await page.getByText(title).waitFor()
      expect(await page.getByTestId('avatar-language-select').inputValue()).toBe(code)
    },
  )

  test('creates one identity on a double click, and never shows the welcome card again', async ({
    person,
  }) => {
    const page = await person('anna')
    // Count every time the welcome card is rendered, however briefly.
    await page.addInitScript(() => {
      // The counter lives on the page's global object. A reload discards it and runs this script
      // again, so the count after the reload starts at 0.
      const shown = { cards: 0 }
      Object.assign(globalThis, { shown })
      // This counts batches of DOM changes during which a card is present, not cards. One card can
      // therefore raise the count several times, and the check below asks just for more than 0.
      new MutationObserver(() => {
        if (document.querySelector('[data-testid=welcome-card]')) shown.cards++
      }).observe(document, { childList: true, subtree: true })
    })
    await page.goto('/')
    await page.getByTestId('avatar-name-input').fill('Anna')
    // Both clicks happen in one synchronous script, so no timer or network reply can come between
    // them. Two clicks sent from the test would give the page time to react to the first.
    await page.getByTestId('join-chat-button').evaluate((button: HTMLButtonElement) => {
      button.click()
      button.click()
    })
    await card(page).waitFor({ state: 'detached' })
    // Shows that the observer works. Without this, the 0 expected after the reload would prove
    // nothing.
    expect(await page.evaluate('shown.cards')).toBeGreaterThan(0)

    await page.reload()
    await page.getByTestId('chat-view').waitFor({ state: 'attached' })
    // Leaves time for a card that is rendered late, after the chat view.
    await page.waitForTimeout(500)
    expect(await page.evaluate('shown.cards')).toBe(0)
    // `toMatchObject` also compares the length of the array, so a second avatar from the second
    // click would fail here.
    expect(await readTable(page, 'avatars')).toMatchObject([{ name: 'Anna', isDefault: true }])
    await hasMailbox(page)
    // Comes after `hasMailbox`, because a `pools` table that is still empty would pass without
    // having been tested.
    for (const table of ['coldKeys', 'hotKeys', 'pools'])
      expect(JSON.stringify(await readTable(page, table))).not.toMatch(/privateKey/i)
  })

  test('creates an identity while the relay is unresponsive', async ({ person }) => {
    const relay = await startRelay()
    onTestFinished(() => relay.stop())
    // The relay is this test's own, so stalling it holds up nobody else. It is stalled before the
    // page opens, so creating the identity cannot rely on any answer from it.
    relay.set({ stalled: true })
    const page = await person('anna', devConfig(relay.url))
    await page.goto('/')
    await card(page).waitFor()
    await makeIdentity(page)
  })
})

test('asks for a custom password only once per load, including for the mailbox key', async ({
  person,
}) => {
  const page = await person('anna')
  await page.goto('/')
  await makeIdentity(page)
  await hasMailbox(page)
  // The app page is left for the engine page, which changes the password in the same browser
  // context. The mailbox row must be stored by then, since leaving the app would interrupt its
  // creation.
  await page.goto(inject('engine'))
  await page.waitForFunction(() => 'engine' in globalThis)
  // The function runs in the browser and cannot see the test's variables, so the old password is
  // passed in as `from`.
  await page.evaluate(async (from) => {
    const { id } = await engine.start('Anna')
    await engine.service.keys.coldKeys.changePassword!(id, from, 'tulip')
  }, DEFAULT_PASSWORD)

  const dialog = page.getByTestId('key-unlock-dialog')
  // Answers the dialog and then watches for half a second that it does not come back, as it would
  // if the mailbox key asked separately.
  const asked = async (button: 'Cancel' | 'Unlock') => {
    await dialog.getByRole('button', { name: button }).click()
    await dialog.waitFor({ state: 'hidden' })
    await page.waitForTimeout(500)
    expect(await dialog.isVisible()).toBe(false)
  }
  await page.goto('/')
  await asked('Cancel')
  // A new load may ask again. The cancelled dialog before it and the unlocked one after it are
  // each expected once.
  await page.reload()
  await dialog.locator('input').fill('tulip')
  await asked('Unlock')
})

test('keeps the identity across a reload when localStorage is denied', async ({ person }) => {
  const page = await person('anna')
  // The getter makes the mere access to `localStorage` throw, not just a read of an item. It is in
  // force on both loads, so the identity has to survive without it.
  await page.addInitScript(() =>
    Object.defineProperty(globalThis, 'localStorage', {
      get() {
        throw new DOMException('Denied', 'SecurityError')
      },
    }),
  )
  await page.goto('/')
  await makeIdentity(page)
  await page.reload()
  await page.getByTestId('chat-view').waitFor({ state: 'attached' })
  await page.waitForTimeout(300)
  expect(await card(page).count()).toBe(0)
})

test.for(['/', '/join/dev:chat:1?key=1'])(
  'says at %s that it cannot store anything',
  async (path, { person }) => {
    const page = await person('anna')
    // Makes every attempt to open an IndexedDB database throw at once, before the app has stored
    // anything. The second path is a join link, so the message has to show there too.
    await page.addInitScript(() => {
      IDBFactory.prototype.open = () => {
        throw new DOMException('Denied', 'SecurityError')
      }
    })
    await page.goto(path)
    await card(page).getByText('has to store data').waitFor()
  },
)

test('says that there is no space left for an identity', async ({ person }) => {
  const page = await person('anna')
  await page.goto('/')
  await page.getByTestId('avatar-name-input').fill('Anna')
  // If the start itself can store nothing, the page says something else.
  await until(async () => expect(await readTable(page, 'localUsers')).toHaveLength(1))
  // Replaced on the prototype after the start, which also affects databases that are already open,
  // because methods are looked up when called. Reads go on working. A reload would undo this,
  // since it is not an init script.
  await page.evaluate(() => {
    const refuse = () => {
      throw new DOMException('Full', 'QuotaExceededError')
    }
    Object.assign(IDBObjectStore.prototype, { add: refuse, put: refuse })
  })
  await page.getByTestId('join-chat-button').click()
  await page.getByText('Failed to create avatar: no space left on the device').waitFor()
})

test('still creates an identity when the services chunk fails to load', async ({ person }) => {
  const page = await person('anna')
  const told: string[] = []
  page.on('console', (line) => line.type() === 'error' && told.push(line.text()))
  await page.route('**/assets/services-*.js', (route) => route.abort())
  await page.goto('/')
  // The page reloads once if code is missing. That would clear a form that is being filled in.
  await page.waitForFunction(() => {
    // The `goto` above is recorded as `navigate`, so `reload` appears only once the page has
    // reloaded itself.
    const [load] = performance.getEntriesByType('navigation')
    return load instanceof PerformanceNavigationTiming && load.type === 'reload'
  })
  await makeIdentity(page)
  await until(() => expect(told.join('\n')).toContain('[App] chat services'))
})

test('redirects a legacy chat URL without breaking the Back button', async ({ person }) => {
  const page = await person('anna')
  await page.goto('/?chatId=dev:first:1')
  await page.getByTestId('chat-view').waitFor({ state: 'attached' })
  // The id is percent-encoded in the old path: `dev%3Asecond%3A1` must become `dev:second:1`. The
  // other parameter and the hash have to survive the redirect.
  await page.goto('/chat/dev%3Asecond%3A1?x=1#f')
  await page.waitForURL('**/?x=1&chatId=dev:second:1#f')
  // The redirect must replace its history entry. If it added one, going back would reach the old
  // address, which would redirect forward again.
  await page.goBack()
  await page.waitForURL('**/?chatId=dev:first:1')
})
