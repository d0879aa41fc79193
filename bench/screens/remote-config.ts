/*
 * Checks that a slow remote configuration holds up a reload by little more than its own request.
 * The stage's server answers both `/config.js` and the remote address, and `reload` swaps the
 * former before it loads the page again.
 */
import { bench } from '../bench'
import { Stage } from '../support/stage'
import { configScript, devConfig } from '../../scripts/config-script.mjs'

const CONFIG_PATH = '/remote-config'

const stage = await Stage.start()
const { link } = await stage.host(0)
const { page, join } = await stage.guest(link)
await join()
await page.getByTestId('chat-title').waitFor()
await stage.quiet(1000)

const config = devConfig(stage.relay.url)
const configUrl = new URL(CONFIG_PATH, stage.server.url).href
stage.server.answer(CONFIG_PATH, { body: configScript(config), delayMs: 200 })

/** Reloads the page and returns the milliseconds until the chat list is rendered. */
async function reload(script: object): Promise<number> {
  stage.server.answer('/config.js', { body: configScript(script) })
  await page.goto('/', { waitUntil: 'commit' })
  return page.evaluate(async () => {
    while (!document.querySelector('[data-testid^=chat-row-]'))
      await new Promise(requestAnimationFrame)
    // The page's clock starts with its navigation, so this value covers the whole load.
    return performance.now()
  })
}

export default bench({
  in: 'node',
  close: () => stage.stop(),
  measures: [
    {
      name: 'reload until the chat list, with a remote configuration that takes 200 ms',
      atMost: 1.05,
      async bare() {
        // The two are timed one after the other and added: a reload of 400 ms and a fetch of 210
        // ms give 610 ms.
        const taken = await reload(config)
        return taken + (await page.evaluate(fetchOnce, configUrl))
      },
      ours: () => reload({ ...config, configUrl }),
    },
  ],
})

/**
 * Runs inside the page, so it can use only its argument and browser globals. `no-store` makes each
 * call wait for the server's delay.
 */
async function fetchOnce(url: string): Promise<number> {
  const start = performance.now()
  await (await fetch(url, { cache: 'no-store' })).text()
  return performance.now() - start
}
