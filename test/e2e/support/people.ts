import { chromium, type Browser, type BrowserContext, type Page } from 'playwright'
import { inject, test as base } from 'vitest'
import { configScript } from '../../../scripts/config-script.mjs'
import { chromiumOptions } from '../../../scripts/setup.mjs'
import { WAIT_LIMIT_MS } from '../../support/wait-limit.mjs'

interface People {
  browser: Browser
  /**
   * Opens a blank page in a new browser context; `goto('/')` loads the app. Relays identify its
   * connections by `name`. `config` replaces the default configuration, which points to the shared
   * relay.
   */
  person: (name: string, config?: object) => Promise<Page>
}

/** `test` with a fixture that gives each user a separate browser context. */
export const test = base.extend<People>({
  browser: [
    // oxlint-disable-next-line no-empty-pattern -- Vitest requires a destructuring pattern
    async ({}, use) => {
      const browser = await chromium.launch(chromiumOptions())
      await use(browser)
      await browser.close()
    },
    { scope: 'file' },
  ],
  person: async ({ browser }, use) => {
    const contexts: BrowserContext[] = []
    await use(async (name, config) => {
      const context = await browser.newContext({ baseURL: inject('page'), userAgent: name })
      contexts.push(context)
      context.setDefaultTimeout(WAIT_LIMIT_MS)
      if (config)
        await context.route('/config.js', (route) =>
          route.fulfill({ contentType: 'text/javascript', body: configScript(config) }),
        )
      return context.newPage()
    })
    await Promise.all(contexts.map((context) => context.close()))
  },
})

/** Reads all rows of a table directly from the page's IndexedDB. */
export const readTable = (page: Page, table: string) =>
  page.evaluate(
    (name) =>
      new Promise<unknown[]>((done, failed) => {
        const opening = indexedDB.open('ChatDB')
        opening.onerror = () => failed(opening.error)
        opening.onsuccess = () => {
          const reading = opening.result.transaction(name).objectStore(name).getAll()
          reading.onsuccess = () => {
            opening.result.close()
            done(reading.result)
          }
        }
      }),
    table,
  )
