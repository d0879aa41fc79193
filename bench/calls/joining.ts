/*
 * Measures how long a fifth person waits to hear the four who already talk. The five pages are
 * opened once and serve all runs, four as the standing call and one as the newcomer. Both sides
 * prepare the four before the clock starts and end everything after it has stopped.
 */
import { bench } from '../bench'
import {
  answer,
  type Caller,
  closeByHand,
  connectByHand,
  openCaller,
  prepareByHand,
  untilHears,
} from '../support/callers'
import { Stage } from '../support/stage'

const stage = await Stage.start()
const { link, chatId } = await stage.host(0)
const newcomer = await openCaller(stage, link)
const talking: Caller[] = []
for (let count = 0; count < 4; count++) talking.push(await openCaller(stage, link))
const everyone = [...talking, newcomer]
await stage.quiet(3000)

export default bench({
  in: 'node',
  close: () => stage.stop(),
  measures: [
    {
      name: 'The fifth person\'s "Join" until he hears four, against bare connections',
      atMost: 3,
      async bare() {
        await Promise.all(talking.map((caller) => prepareByHand(caller, chatId)))
        const start = performance.now()
        await prepareByHand(newcomer, chatId)
        // Makes four connections, each between the newcomer and one of the others. The four are
        // not connected to each other here.
        await Promise.all(talking.map((caller) => connectByHand(caller, newcomer)))
        await untilHears(newcomer.bare, talking.length)
        const taken = performance.now() - start
        await closeByHand(...everyone)
        return taken
      },
      async ours() {
        const [first, ...others] = talking
        await first!.page.getByTestId('chat-call').click()
        for (const caller of others) await answer(caller)
        // Each of the four must hear the other three first, so that the newcomer joins a complete
        // call.
        await Promise.all(talking.map(({ page }) => untilHears(page, others.length)))
        const start = await answer(newcomer)
        await untilHears(newcomer.page, talking.length)
        const taken = performance.now() - start
        // The last one leaves by himself.
        for (const { page } of talking) await page.getByTestId('call-leave').click()
        // The newcomer is checked too, so that the next run starts with no page in a call.
        for (const { page } of everyone)
          await page.getByTestId('call-panel').waitFor({ state: 'detached' })
        return taken
      },
    },
  ],
})
