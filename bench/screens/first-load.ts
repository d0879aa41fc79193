import { gzipSync } from 'node:zlib'
import { bench } from '../bench'
import { Stage } from '../support/stage'

const stage = await Stage.start()
const { link } = await stage.host(0)
const { page, join } = await stage.guest(link)
await join()
await page.getByTestId('chat-title').waitFor()

const firstLoad = await gzipSize(await namedInPage())
const untilChatList = await gzipSize(await loadedUntilChatList())

// These limits are final: a new feature must load on first use.
export default bench({
  in: 'node',
  close: () => stage.stop(),
  measures: [
    {
      name: 'scripts and styles of the first load, gzip',
      atMost: 400,
      unit: 'KB',
      ours: () => firstLoad,
    },
    {
      name: 'all that is loaded until the chat list is rendered, gzip',
      atMost: 580,
      unit: 'KB',
      ours: () => untilChatList,
    },
  ],
})

/** Returns the entry script, its static imports and the style sheets. */
async function namedInPage(): Promise<string[]> {
  const html = await (await page.request.get('/')).text()
  return html.match(/\/assets\/[^"]+\.(?:js|css)/g) ?? []
}

async function loadedUntilChatList(): Promise<string[]> {
  await page.goto('/', { waitUntil: 'commit' })
  return page.evaluate(async () => {
    while (!document.querySelector('[data-testid^=chat-row-]'))
      await new Promise(requestAnimationFrame)
    return performance.getEntriesByType('resource').map(({ name }) => name)
  })
}

/** Returns the compressed size of the files at these addresses, in KB. */
async function gzipSize(addresses: readonly string[]): Promise<number> {
  let bytes = 0
  for (const address of new Set(addresses))
    bytes += gzipSync(await (await page.request.get(address)).body()).length
  return bytes / 1000
}
