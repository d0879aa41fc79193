/*
 * Measures how long a guest takes to join a chat with a long history, and reports two more figures
 * from the same runs. Each join appends its traffic and its longest block to lists in the module,
 * and the later measures take them out in order. They therefore need the joins to have run before
 * them.
 */
import { REANNOUNCE_DEBOUNCE_MS } from '@/sync/sync-context'
import { toSyncEvent } from '@/sync/wire/wire-chunks'
import { bench } from '../bench'
import { bareStore } from '../support/bare-store'
import { watchBlocks } from '../support/longest-block'
import { Stage, untilStored } from '../support/stage'

const MESSAGES = 10_000

const stage = await Stage.start()
const host = await stage.host(MESSAGES)
const log = await host.page.evaluate(() =>
  engine.db.rawEvents.where({ streamType: 'messages' }).toArray(),
)
/** The megabytes received in each run that the first measure made. */
const received: number[] = []
/** The page's longest block (ms) in each of those runs. */
const blocks: number[] = []

export default bench({
  in: 'node',
  close: () => stage.stop(),
  measures: [
    {
      name: `joining a chat of ${MESSAGES} messages, from "Join" until all are stored`,
      atMost: 2,
      bare: () => bareStore(stage, host, MESSAGES),
      ours: joinChat,
    },
    {
      name: 'received until all is quiet, against the history sent once',
      atMost: 1.5,
      unit: 'MB',
      // An encrypted frame is base64, which takes four characters for three bytes.
      bare: () => (JSON.stringify(log.map(toSyncEvent)).length * 4) / 3 / 1e6,
      // On an empty list shift gives undefined, and bench would then report elapsed time, so this
      // may run no more often than the join did.
      ours: () => received.shift(),
    },
    { name: 'the longest block of the page meanwhile', atMost: 100, ours: () => blocks.shift() },
  ],
})

async function joinChat(): Promise<number> {
  const { page, join } = await stage.guest(host.link)
  const longestBlock = await watchBlocks(page)
  const start = performance.now()
  await join()
  await untilStored(
    page,
    log.map(({ id }) => id),
  )
  const taken = performance.now() - start
  blocks.push(await longestBlock())
  // Outlasts the debounce by a second, so that traffic held back by it is still counted. The
  // joining time has been taken already.
  await stage.quiet(REANNOUNCE_DEBOUNCE_MS + 1000)
  received.push((await page.evaluate(() => socketBytes)) / 1e6)
  await page.context().close()
  return taken
}
