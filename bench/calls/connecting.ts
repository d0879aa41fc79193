/*
 * Measures how fast a call starts to ring and how fast an answered one carries sound, between two
 * members of one chat. Each baseline does comparable steps by hand on the same two pages. These
 * pages serve all runs, so each run ends its call or closes its connections once the time is
 * taken.
 */
import { bench } from '../bench'
import {
  answer,
  closeByHand,
  connectByHand,
  openCaller,
  prepareByHand,
  untilHears,
} from '../support/callers'
import { Stage } from '../support/stage'

const stage = await Stage.start()
const { link, chatId } = await stage.host(0)
const [caller, callee] = [await openCaller(stage, link), await openCaller(stage, link)]
await stage.quiet(3000)
let said = 0

/**
 * Waits until the panel is gone on both pages, so that the next run does not begin while one of
 * them still shows the old call.
 */
async function hangUp(): Promise<void> {
  await caller.page.getByTestId('call-leave').click()
  await callee.page.getByTestId('call-panel').waitFor({ state: 'detached' })
  await caller.page.getByTestId('call-panel').waitFor({ state: 'detached' })
}

export default bench({
  in: 'node',
  close: () => stage.stop(),
  measures: [
    {
      name: '"Call" until it rings, against a microphone, the servers and a message',
      atMost: 1.5,
      async bare() {
        // The rising number keeps earlier messages from matching: "Message 12" is not found in
        // "Message 11" or "Message 2".
        const text = `Message ${++said}`
        const start = performance.now()
        await prepareByHand(caller, chatId)
        await caller.page.getByTestId('message-input').fill(text)
        await caller.page.getByTestId('send-button').click()
        await callee.page.getByText(text).first().waitFor()
        const taken = performance.now() - start
        await closeByHand(caller)
        return taken
      },
      async ours() {
        const start = performance.now()
        await caller.page.getByTestId('chat-call').click()
        await callee.page.getByTestId('call-accept').waitFor()
        const taken = performance.now() - start
        await hangUp()
        return taken
      },
    },
    {
      name: '"Answer" until both hear each other, against bare connections',
      atMost: 2,
      async bare() {
        // The caller is prepared before the clock starts, because in the measured case he is
        // already calling when the other answers.
        await prepareByHand(caller, chatId)
        const start = performance.now()
        await prepareByHand(callee, chatId)
        await connectByHand(caller, callee)
        await Promise.all([caller, callee].map(({ bare }) => untilHears(bare)))
        const taken = performance.now() - start
        await closeByHand(caller, callee)
        return taken
      },
      async ours() {
        await caller.page.getByTestId('chat-call').click()
        // The start time comes from answer, so whatever that does before this moment stays out of
        // the figure.
        const start = await answer(callee)
        await Promise.all([caller, callee].map(({ page }) => untilHears(page)))
        const taken = performance.now() - start
        await hangUp()
        return taken
      },
    },
  ],
})
