import { sleep } from '@/base/sleep'
import { ENGINE_PATH } from '@test/e2e/support/build'
import { bench } from '../bench'
import { Stage, untilStored } from '../support/stage'

const CHATS = 1000
const SPEAKING = 20
const MESSAGES_EACH = 10
const GAP_MS = 10

declare global {
  /** How often Vue has rendered the root component again. */
  var rootUpdates: number
}

const stage = await Stage.start()
const host = await stage.host(0)
const { page, join } = await stage.guest(host.link)
await join()
await page.getByTestId('chat-title').waitFor()
const openChat = page.url()
await page.goto('about:blank')
const speaking = await joinMoreChats()
await page.goto(openChat)
await stage.quiet(3000)

/** The page's root updates in each run with notices. The second measure reports them. */
const updates: number[] = []

/** Adds the guest to the host's chats, and to others that stay silent. */
async function joinMoreChats(): Promise<string[]> {
  const tab = await page.context().newPage()
  await tab.goto(ENGINE_PATH)
  await tab.waitForFunction(() => 'engine' in globalThis)
  const { did } = await tab.evaluate(() => engine.start('Boris'))
  const ids = await host.page.evaluate(createChats, SPEAKING)
  for (const id of ids) {
    const invitation = await host.page.evaluate(([chat, guest]) => engine.invite(chat, guest), [
      id,
      did,
    ] as const)
    await tab.evaluate((each) => engine.join(each), invitation)
  }
  await tab.evaluate(listSilentChats, CHATS - SPEAKING - 1)
  await tab.close()
  return ids
}

async function createChats(count: number): Promise<string[]> {
  const ids: string[] = []
  while (ids.length < count)
    ids.push(
      await engine.create({
        chatName: `Chat ${ids.length}`,
        chatType: 'group',
        encryptionMode: 'basic',
        inviteMode: 'open',
      }),
    )
  return ids
}

async function listSilentChats(count: number): Promise<void> {
  const createdAt = new Date(Date.now() - 1e9)
  await engine.db.chats.bulkPut(
    Array.from({ length: count }, (_, at) => ({
      id: `dev:silent-${at}:2NEpo7TZRRrL`,
      name: `Silent ${at}`,
      createdAt,
      lastActivity: createdAt,
      unreadCount: 0,
      isArchived: false,
      isPinned: false,
    })),
  )
}

async function switchNotices(isOn: boolean): Promise<void> {
  await page.goto('/profile/notifications')
  const toggle = page.getByTestId('toggle-notifications')
  await toggle.waitFor()
  if ((await toggle.getAttribute('aria-checked')) !== String(isOn)) await toggle.click()
  await page.locator(`[data-testid=toggle-notifications][aria-checked=${isOn}]`).waitFor()
  await sleep(1000) // Leaving the page any earlier could cut off the saving.
  await page.goto(openChat)
  await page.getByTestId('chat-title').waitFor()
  // The cards are hidden while the user writes.
  await page.getByTestId('message-input').blur()
  await page.evaluate(countRootUpdates)
  await stage.quiet(2000)
  await sleep(1000)
}

/** Returns how long scripts run in the page while the messages arrive. */
async function receive(): Promise<number> {
  const sealed = await host.page.evaluate(
    async ([ids, count]) => Promise.all(ids.map((id) => engine.seal(id, count))),
    [speaking, MESSAGES_EACH] as const,
  )
  // One message of each chat after the other.
  const frames = Array.from({ length: MESSAGES_EACH }, (_, at) =>
    sealed.map((of) => of[at]!),
  ).flat()
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable', { timeDomain: 'threadTicks' })
  const scriptTime = async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'ScriptDuration')!.value * 1000
  }
  const before = await scriptTime()
  const start = performance.now()
  for (const [at, frame] of frames.entries()) {
    await sleep(start + at * GAP_MS - performance.now())
    stage.relay.client('guest').send(frame)
  }
  await untilStored(
    page,
    frames.map(({ id }) => id),
  )
  // Until the last card has gone.
  await sleep(5000)
  const taken = (await scriptTime()) - before
  await session.detach()
  return taken
}

export default bench({
  in: 'node',
  close: () => stage.stop(),
  measures: [
    {
      name: `script time of ${SPEAKING * MESSAGES_EACH} messages in ${SPEAKING} of ${CHATS} chats, against notices switched off`,
      atMost: 1.3,
      async bare() {
        await switchNotices(false)
        return receive()
      },
      async ours() {
        await switchNotices(true)
        const taken = await receive()
        updates.push(await page.evaluate(() => rootUpdates))
        return taken
      },
    },
    {
      name: 'renderings of the root component meanwhile',
      atMost: 0,
      unit: 'times',
      ours: () => updates.shift(),
    },
  ],
})

function countRootUpdates(): void {
  globalThis.rootUpdates = 0
  // Vue keeps the root component in the element it is mounted on, and its "updated" hooks in `u`.
  const { _vnode } = document.querySelector('#app') as unknown as {
    _vnode: { component: { u: (() => void)[] | null } }
  }
  ;(_vnode.component.u ??= []).push(() => rootUpdates++)
}
