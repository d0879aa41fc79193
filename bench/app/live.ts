import type { Page } from 'playwright'
import { bench } from '../bench'
import { bareStore } from '../support/bare-store'
import { watchBlocks } from '../support/longest-block'
import { Stage, untilStored } from '../support/stage'

const MESSAGES = 500

const stage = await Stage.start()
const model = await stage.host(1)
/** The longest main-thread task (ms) in each `receiveBurst` run. The second measure reports it. */
const blocks: number[] = []

export default bench({
  in: 'node',
  close: () => stage.stop(),
  measures: [
    {
      name: `${MESSAGES} live messages, from the first frame until all are stored and the newest is rendered`,
      atMost: 3,
      bare: () => bareStore(stage, model, MESSAGES),
      ours: receiveBurst,
    },
    { name: 'the longest block of the page meanwhile', atMost: 100, ours: () => blocks.shift() },
  ],
})

async function receiveBurst(): Promise<number> {
  const host = await stage.host(1)
  const { page, join } = await stage.guest(host.link)
  await join()
  await page.getByTestId('msg-text').waitFor()
  await stage.quiet(2000)
  // Sealed in advance and sent by the relay, so that only the receiver is measured.
  const frames = await host.page.evaluate(([chatId, count]) => engine.seal(chatId, count), [
    host.chatId,
    MESSAGES,
  ] as const)
  await host.page.context().close()
  const ids = frames.map(({ id }) => id)

  const longestBlock = await watchBlocks(page)
  const start = performance.now()
  for (const frame of frames) stage.relay.client('guest').send(frame)
  await untilStored(page, ids)
  await untilRendered(page, ids.at(-1)!)
  const taken = performance.now() - start
  blocks.push(await longestBlock())
  await page.context().close()
  return taken
}

/** The timeline stays at the first new message of a burst until "Back to latest" is pressed. */
const untilRendered = (page: Page, id: string): Promise<void> =>
  page.evaluate(async (selector) => {
    for (let isPressed = false; !document.querySelector(selector);) {
      const button = document.querySelector<HTMLElement>('[data-testid=back-to-latest]')
      if (button && !isPressed) {
        isPressed = true
        button.click()
      }
      await new Promise(requestAnimationFrame)
    }
    await new Promise(requestAnimationFrame)
  }, `[data-testid="message-${id}"]`)
