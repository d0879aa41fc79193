import type { Page } from 'playwright'
import { bench } from '../bench'
import { ENGINE_PATH } from '@test/e2e/support/build'
import { Stage } from '../support/stage'
import { taskTimeOf } from '../support/task-time'

const LISTED = 1000
const TALK_MS = 20_000
/** The connections have settled by then. */
const SETTLE_MS = 5000

// Three members of one chat. One of the two who call has a thousand other chats in the list.

const stage = await Stage.start()
const { link } = await stage.host(0)

async function member(): Promise<Page> {
  const { page, join } = await stage.guest(link)
  await join()
  await page.getByTestId('chat-title').waitFor()
  return page
}

async function listMoreChats(page: Page, count: number): Promise<void> {
  const tab = await page.context().newPage()
  await tab.goto(ENGINE_PATH)
  await tab.waitForFunction(() => 'engine' in globalThis)
  await tab.evaluate(async (chats) => {
    await engine.start('Boris')
    const create = (chatName: string) =>
      engine.create({ chatName, chatType: 'group', encryptionMode: 'basic', inviteMode: 'open' })
    for (let at = 0; at < chats; at += 10)
      await Promise.all(Array.from({ length: 10 }, (_, nth) => create(`Chat ${at + nth}`)))
  }, count)
  await tab.close()
  await page.reload()
  await page.getByTestId('chat-title').waitFor()
}

const callee = await member()
const withOneChat = await member()
const withManyChats = await member()
await listMoreChats(withManyChats, LISTED)
await stage.quiet(3000)

/** Returns how long the caller's main thread works while the two talk. */
async function talk(caller: Page): Promise<number> {
  await caller.bringToFront()
  await caller.getByTestId('chat-call').click()
  await callee.getByTestId('call-accept').click()
  await caller.locator('[data-testid=call-participant][data-state=connected]').nth(1).waitFor()
  await caller.waitForTimeout(SETTLE_MS)
  const taskTime = await taskTimeOf(caller)
  const taken = await taskTime(TALK_MS)
  await caller.getByTestId('call-leave').click()
  // A page that still shows this call would join it instead of starting the next one.
  for (const page of [callee, withOneChat, withManyChats])
    await page.getByTestId('call-panel').waitFor({ state: 'detached' })
  return taken
}

export default bench({
  in: 'node',
  close: () => stage.stop(),
  measures: [
    {
      name: "script time of 20 seconds' call, 1,000 chats listed, against one chat",
      atMost: 1.2,
      bare: () => talk(withOneChat),
      ours: () => talk(withManyChats),
    },
  ],
})
