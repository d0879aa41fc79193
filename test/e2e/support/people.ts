import { chromium, type Browser, type BrowserContext, type Page } from 'playwright'
import { inject, test as base } from 'vitest'
import { configScript } from '../../../scripts/config-script.mjs'
import { chromiumOptions } from '../../../scripts/setup.mjs'

interface People {
  browser: Browser
  /**
   * A blank page in a browser context of this person's own; `goto('/')` opens the app.
   * Relays know the connections made there by the person's name.
   * A configuration takes the place of the one that names the common relay.
   */
  person: (name: string, config?: object) => Promise<Page>
}

/** A test in which people use the app, each with storage of their own. */
export const test = base.extend<People>({
  browser: [
    // oxlint-disable-next-line no-empty-pattern -- the runner reads here which fixtures are asked for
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
      if (config)
        await context.route('/config.js', (route) =>
          route.fulfill({ contentType: 'text/javascript', body: configScript(config) }),
        )
      return context.newPage()
    })
    await Promise.all(contexts.map((context) => context.close()))
  },
})

/** The rows of a table, as the page's own database has them. */
export const rowsOf = (page: Page, table: string) =>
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
