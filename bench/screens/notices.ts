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
  for (const member of [host.page, tab]) await member.evaluate(untilJoined, ids)
  await tab.evaluate(joinSilentChats, CHATS - SPEAKING - 1)
  await tab.close()
  return ids
}

async function untilJoined(ids: readonly string[]): Promise<void> {
  for (const id of ids)
    while ((await engine.members(id)).length < 2)
      await new Promise((later) => setTimeout(later, 100))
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

/** Adds chats of which the user is the only member. */
async function joinSilentChats(count: number): Promise<void> {
  const createdAt = new Date(Date.now() - 1e9)
  const ids = Array.from({ length: count }, (_, at) => `dev:silent-${at}:2NEpo7TZRRrL`)
  const { did } = (await engine.db.avatars.toCollection().first())!
  const seat = (await engine.db.chatIntroductions.where({ avatarDid: did }).first())!
  await engine.db.chatIntroductions.bulkPut(
    ids.map((chatId) => ({ ...seat, chatId, id: seat.id.replace(seat.chatId, chatId) })),
  )
  await engine.db.chats.bulkPut(
    ids.map((id, at) => ({
      id,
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
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable', { timeDomain: 'threadTicks' })
  const scriptTime = async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'ScriptDuration')!.value * 1000
  }
  const before = await scriptTime()
  const ids = await host.page.evaluate(sendMessages, {
    chats: speaking,
    count: SPEAKING * MESSAGES_EACH,
    gapMs: GAP_MS,
  })
  await untilStored(page, ids)
  // Until the last card has gone.
  await sleep(5000)
  const taken = (await scriptTime()) - before
  await session.detach()
  return taken
}

/** Sends one message to each chat after the other, and returns their ids. */
async function sendMessages({ chats, count, gapMs }: Burst): Promise<string[]> {
  const sending: Promise<string>[] = []
  for (let at = 0; at < count; at++) {
    sending.push(engine.service.sendMessage(`Message ${at}`, chats[at % chats.length]!))
    await new Promise((later) => setTimeout(later, gapMs))
  }
  return Promise.all(sending)
}

interface Burst {
  chats: string[]
  count: number
  gapMs: number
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
