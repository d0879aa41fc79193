import { Dexie, type Table } from 'dexie'
import type { MessageView } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'
import { makeIdentity } from '@test/support/identity'
import { openTimelines } from '@test/support/chat/timelines'
import { bench } from '../bench'

const CHATS = 1000
const START = Date.now() - 60_000_000
const chatId = (at: number) => `dev:chat-${at}:2NEpo7TZRRrL`
const BIG = { id: chatId(0), count: 50_000 }
const SMALL = { id: chatId(1), count: 50 }
type Chat = typeof BIG
const MIDDLE = 25_000
/** The maximum number of rows that the timeline renders. */
const ROWS = 500

// Fixture: a thousand stored chats

const db = new ChatDatabase('bench-conversation')
const me = await makeIdentity(db, 'Anna')

const message = (chat: string, at: number): MessageView => ({
  id: `${chat} ${at}`,
  chatId: chat,
  senderAvatarId: at % 3 ? 'did:boris' : me.did!,
  senderName: 'Boris',
  type: 'text',
  content: 'Tea is ready, and the rain has stopped.',
  createdAt: new Date(START + at * 1000),
  ts: (START + at * 1000) * 1000,
  status: 'sent',
})

await db.chats.bulkPut(
  Array.from({ length: CHATS }, (_, at) => ({
    id: chatId(at),
    name: `Chat ${at}`,
    createdAt: new Date(START),
    lastActivity: new Date(START),
    unreadCount: 0,
    isArchived: false,
    isPinned: false,
  })),
)
for (const { id, count } of [BIG, SMALL]) {
  await db.messagesView.bulkPut(Array.from({ length: count }, (_, at) => message(id, at + 1)))
  await db.advanceReadCursor(id, me.did!, message(id, count).ts, `${id} ${count}`)
}

/** The same database opened with plain Dexie, for the baselines. */
const plain = new Dexie(db.name, { cache: 'disabled' }) as Dexie & {
  messagesView: Table<MessageView, string>
}
await plain.open()
const newestRows = (limit: number) =>
  plain
    .table<MessageView>('messagesView')
    .where('[chatId+pos]')
    .between([BIG.id, Dexie.minKey], [BIG.id, Dexie.maxKey])
    .reverse()
    .limit(limit)
    .toArray()

// Page under test

document.hasFocus = () => true
const page = await openTimelines({ db, me, width: 800, height: 700 })
const { store, scroller } = page

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))
const nextTask = () => new Promise((resolve) => setTimeout(resolve))

/**
 * Starts `work` and returns the milliseconds until the frame in which `isDone` holds has been
 * rendered.
 */
async function untilDrawn(
  work: () => unknown,
  isDone: () => boolean = () => true,
): Promise<number> {
  await nextFrame()
  await nextTask()
  const start = performance.now()
  void work()
  do {
    await nextFrame()
    if (performance.now() - start > 20_000) throw new Error(`Never drawn: ${String(work)}`)
  } while (!isDone())
  await nextTask()
  return performance.now() - start
}

const slotOf = (id: string) => document.querySelector(`[data-slot="${id}"]`)
function isInView(id: string): boolean {
  const slot = slotOf(id)
  if (!slot?.checkVisibility({ visibilityProperty: true })) return false
  const [row, room] = [slot, scroller()].map((element) => element.getBoundingClientRect())
  return row!.bottom > room!.top && row!.top < room!.bottom
}

async function pressOn({ id, count }: Chat): Promise<number> {
  await page.open(chatId(2))
  await new Promise((resolve) => setTimeout(resolve, 200))
  return untilDrawn(
    () => page.open(id),
    () => isInView(`${id} ${count}`),
  )
}

/** Shows the newest `limit` rows of the big chat. */
async function showRows(limit: number): Promise<void> {
  if (store.currentChat?.id !== BIG.id) await pressOn(BIG)
  const chatWindow = store.windowOf(BIG.id)!
  const win = chatWindow.requestWindow({ limit }, { kind: 'bottom' })
  await chatWindow.waitForWindowAnswer(win, 5000)
  await untilDrawn(() => page.list().scrollToBottom())
  const shown = document.querySelectorAll('[data-slot]').length
  if (shown !== limit) throw new Error(`${shown} rows are shown`)
}

// Baseline: plain elements with the same text

const bareRoom = document.body.appendChild(document.createElement('div'))
bareRoom.style.cssText = 'width: 800px; height: 700px; overflow: auto'
const elementOf = ({ content }: Pick<MessageView, 'content'>) => {
  const element = document.createElement('div')
  element.textContent = content
  return element
}
function fill(count: number): void {
  const elements = Array.from({ length: count }, (_, at) => elementOf(message(BIG.id, at)))
  bareRoom.replaceChildren(...elements)
}
const drawNewest = async () => bareRoom.replaceChildren(...(await newestRows(20)).map(elementOf))

async function bareReading(work: () => Promise<void>): Promise<number> {
  let isDone = false
  return untilDrawn(
    () => work().then(() => (isDone = true)),
    () => isDone,
  )
}

async function bareAppending(): Promise<number> {
  fill(ROWS)
  return untilDrawn(() => bareRoom.append(elementOf(message(BIG.id, 0))))
}

let written = BIG.count

/** Returns the longest time for which the main thread was blocked until `isDone` holds. */
async function blockedBy(work: () => unknown, isDone: () => boolean): Promise<number> {
  await nextFrame()
  await nextTask()
  let longest = 0
  let before = performance.now()
  const { port1, port2 } = new MessageChannel()
  const turn = () => {
    const now = performance.now()
    longest = Math.max(longest, now - before)
    before = now
    port2.postMessage(0)
  }
  port1.addEventListener('message', turn)
  port1.start()
  turn()
  await untilDrawn(work, isDone)
  port1.close()
  return longest
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'opening a chat of 50,000 messages until its newest rows are rendered',
      atMost: 3,
      bare: () => bareReading(drawNewest),
      ours: () => pressOn(BIG),
    },
    {
      name: 'the same against a chat of 50 messages',
      atMost: 1.3,
      bare: () => pressOn(SMALL),
      ours: () => pressOn(BIG),
    },
    {
      name: 'jump to its middle, and back to the newest',
      atMost: 3,
      bare: () =>
        bareReading(async () => {
          await drawNewest()
          await nextFrame()
          await drawNewest()
        }),
      async ours() {
        await showRows(20)
        const middle = `${BIG.id} ${MIDDLE}`
        const there = await untilDrawn(
          () => page.list().jumpToMessage(middle),
          () => isInView(middle),
        )
        const back = await untilDrawn(
          () => document.querySelector<HTMLElement>('[data-testid="back-to-latest"]')!.click(),
          () => isInView(`${BIG.id} ${written}`),
        )
        return there + back
      },
    },
    {
      name: '50 older rows prepended to 450',
      atMost: 5,
      bare() {
        fill(ROWS - 50)
        return bareReading(async () => {
          const rows = await newestRows(ROWS)
          bareRoom.prepend(...rows.slice(0, 50).map(elementOf))
        })
      },
      async ours() {
        await showRows(ROWS - 50)
        scroller().scrollTop = -5000
        return untilDrawn(
          () => store.windowOf(BIG.id)!.growTimelineWindow(),
          () => document.querySelectorAll('[data-slot]').length === ROWS,
        )
      },
    },
    {
      name: 'sending a message until it is rendered, 500 rows on screen',
      atMost: 5,
      bare: bareAppending,
      async ours() {
        await showRows(ROWS)
        const own = { ...message(BIG.id, ++written), senderAvatarId: me.id }
        const figure = await untilDrawn(
          () => page.state.messageListRegistry.get(BIG.id)!.insert({ ...own, status: 'pending' }),
          () => isInView(own.id),
        )
        await db.persistMessages([{ message: own }])
        return figure
      },
    },
    {
      name: 'an incoming message, 500 rows on screen: time the page is blocked',
      atMost: 5,
      async bare() {
        fill(ROWS)
        return blockedBy(
          () => bareRoom.append(elementOf(message(BIG.id, 0))),
          () => true,
        )
      },
      async ours() {
        await showRows(ROWS)
        const foreign = { ...message(BIG.id, ++written), senderAvatarId: 'did:boris' }
        return blockedBy(
          () => db.persistMessages([{ message: foreign }]),
          () => isInView(foreign.id),
        )
      },
    },
  ],
})
