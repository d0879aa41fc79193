/*
 * Compares the message timeline with plain elements while chats are opened, messages and reactions
 * arrive, the theme changes and the list scrolls. The top level fills one database, in which three
 * of a thousand chats get messages, and opens one page that the measures share. State therefore
 * passes from run to run: `written` and `mixedWritten` hold the number of the newest message in
 * their chats, and `showRows` brings the list to a known size before a clock starts. The final
 * measure only reads what the ArrowUp measure collected.
 */
import { Dexie, type Table } from 'dexie'
import { sleep } from '@/base/sleep'
import type { MessageView } from '@/protocol/types'
import { buildReactionId, ChatDatabase } from '@/storage/database'
import { newChatRow } from '@/storage/new-chat-row'
import { setRootVariables } from '@/themes/applied-theme'
import { allTokens, BUILT_IN_THEMES } from '@/themes/built-in-themes'
import { themeService } from '@/themes/theme-service'
import { themeCssVariables } from '@/themes/theme-variables'
import { messageIdAt } from '@/views/messages/timeline/row-elements'
import { makeIdentity } from '@test/support/identity'
import { openTimelines } from '@test/support/chat/timelines'
import { bench } from '../bench'
import { longestBlockDuring, nextFrame, untilDrawn } from '../support/frame-timing'

const CHATS = 1000
/**
 * This lies 60,000 seconds back. Messages are one second apart, so number 50,000 is still 10,000
 * seconds in the past, and messages added by the runs do not get a time in the future.
 */
const START = Date.now() - 60_000_000
const chatId = (at: number) => `dev:chat-${at}:2NEpo7TZRRrL`
const BIG = { id: chatId(0), count: 50_000 }
const SMALL = { id: chatId(1), count: 50 }
/** Every third row of this chat has formats, a quote and six reactions. */
const MIXED = { id: chatId(3), count: 500 }
type Chat = typeof BIG
const MIDDLE = 25_000
/** The maximum number of rows that the timeline holds. */
const ROWS = 500

// Fixture: a thousand stored chats

const db = new ChatDatabase('bench-conversation')
const me = await makeIdentity(db, 'Anna')

/**
 * The id is the chat's id and the message number, which lets the measures name a row without
 * looking it up. `ts` is `createdAt` in microseconds. Numbers divisible by three are the user's
 * own messages, the others come from Boris.
 */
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

const MARKDOWN = '**Tea** is _ready_:\n\n- green\n- `black`\n\n> and the rain has stopped'

/**
 * Numbers 2, 5, 8 and so on up to 500 get the formats and quote the message just before them. For
 * the other numbers the condition is false, and spreading false adds nothing.
 */
const mixedMessage = (at: number): MessageView => ({
  ...message(MIXED.id, at),
  ...(at % 3 === 2 && { content: MARKDOWN, format: 'md', replyToId: `${MIXED.id} ${at - 1}` }),
})

/**
 * The id is built from message, emoji and sender, so storing the same combination twice replaces
 * the row instead of adding one.
 */
function reaction(at: number, emoji: string, senderDid: string) {
  const messageId = `${MIXED.id} ${at}`
  const id = buildReactionId(messageId, emoji, senderDid)
  return {
    id,
    chatId: MIXED.id,
    messageId,
    emoji,
    senderDid,
    senderName: '',
    createdAt: new Date(),
  }
}

await db.chats.bulkPut(
  Array.from({ length: CHATS }, (_, at) =>
    newChatRow(chatId(at), { name: `Chat ${at}`, createdAt: new Date(START) }),
  ),
)
// Numbers start at 1, so the newest row's number equals `count`. `pressOn` relies on this to name
// the row it waits for. The read cursor is put on that same row.
for (const { id, count } of [BIG, SMALL, MIXED]) {
  const build = (at: number) => (id === MIXED.id ? mixedMessage(at) : message(id, at))
  await db.messagesView.bulkPut(Array.from({ length: count }, (_, at) => build(at + 1)))
  await db.advanceReadCursor(id, me.did!, message(id, count).ts, `${id} ${count}`)
}
// Six successive reactions share a message: 0 to 5 go to message 2, 6 to 11 to message 5, and the
// last four, 996 to 999, to message 500. These are the same rows that `mixedMessage` formats.
// Number 998 gives the newest row its 🔥, the sign that `showMixedRows` waits for.
await db.reactionsView.bulkPut(
  Array.from({ length: 1000 }, (_, at) =>
    reaction(2 + 3 * Math.floor(at / 6), ['👍', '❤️', '🔥'][at % 3]!, `did:member-${at % 6}`),
  ),
)

/** The same database opened with plain Dexie, for the baselines. */
const plain = new Dexie(db.name, { cache: 'disabled' }) as Dexie & {
  messagesView: Table<MessageView, string>
}
// No version is declared here, so Dexie takes the schema from the existing database. The database
// must have been created by the writes above before this opens it.
await plain.open()
/**
 * The two key bounds keep the range within one chat whatever its `pos` values are. The rows come
 * with the highest `pos` first, so `limit` keeps the end of the chat and not its beginning.
 */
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

const slotOf = (id: string) => document.querySelector(`[data-slot="${id}"]`)
/**
 * A row counts as soon as a part of it lies inside the scroller. With a scroller from 0 to 700, a
 * row from 690 to 740 is in view, and one from 700 to 750 is not. A row that is absent or hidden
 * by CSS visibility is not in view either.
 */
function isInView(id: string): boolean {
  const slot = slotOf(id)
  if (!slot?.checkVisibility({ visibilityProperty: true })) return false
  const [row, room] = [slot, scroller()].map((element) => element.getBoundingClientRect())
  return row!.bottom > room!.top && row!.top < room!.bottom
}

/**
 * Chat 2 has no messages. Opening it first makes the timed step a real change of chat even if `id`
 * was open before, and the pause keeps the work of that first change out of the figure.
 */
async function pressOn({ id, count }: Chat): Promise<number> {
  await page.open(chatId(2))
  await new Promise((resolve) => setTimeout(resolve, 200))
  return untilDrawn(
    () => page.open(id),
    () => isInView(`${id} ${count}`),
  )
}

/** Shows the newest `limit` rows of a chat. */
async function showRows(limit: number, { id }: Chat = BIG): Promise<void> {
  // A chat that is already open is not opened again. The empty action turns `untilDrawn` into a
  // plain wait for the scroller to stop being busy.
  if (store.currentChat?.id !== id) {
    await page.open(id)
    await untilDrawn(
      () => {},
      () => scroller().ariaBusy === 'false',
    )
  }
  const chatWindow = store.windowOf(id)!
  const win = chatWindow.requestWindow({ limit }, { kind: 'bottom' })
  await chatWindow.waitForWindowAnswer(win, 5000)
  await untilDrawn(() => page.list().scrollToBottom())
  // The figures are only comparable for the stated number of rows, so a list of another size ends
  // the run instead of giving a misleading result.
  const held = store.messages.length
  if (held !== limit) throw new Error(`The list holds ${held} rows`)
}

// Baseline: plain elements with the same text

const bareRoom = document.body.appendChild(document.createElement('div'))
bareRoom.style.cssText = 'width: 800px; height: 700px; overflow: auto'
const elementOf = ({ content }: Pick<MessageView, 'content'>) => {
  const element = document.createElement('div')
  element.textContent = content
  return element
}
/**
 * Replacing all children also removes what an earlier baseline left in the room.
 */
function fill(count: number): void {
  const elements = Array.from({ length: count }, (_, at) => elementOf(message(BIG.id, at)))
  bareRoom.replaceChildren(...elements)
}
const drawNewest = async () => bareRoom.replaceChildren(...(await newestRows(20)).map(elementOf))

/**
 * `untilDrawn` waits for a condition, so the end of the asynchronous work is turned into a flag.
 * The flag is set only when the work succeeds.
 */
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

/**
 * The element is appended synchronously, so there is nothing to wait for and the condition holds
 * from the start.
 */
function bareBlocking(): Promise<number> {
  fill(ROWS)
  return longestBlockDuring(
    () => bareRoom.append(elementOf(message(BIG.id, 0))),
    () => true,
  )
}

/** Shows the mixed chat, and waits until its reactions have been read and drawn. */
async function showMixedRows(): Promise<void> {
  await showRows(ROWS, MIXED)
  await untilDrawn(
    () => {},
    () => scroller().textContent.includes('🔥'),
  )
  await sleep(1100) // A second arrival within a second would count as a burst, and not be followed.
}

/** Returns the duration of each frame until `isDone` holds. */
async function frameTimes(isDone: (elapsed: number) => boolean): Promise<number[]> {
  // The wait for one frame lets the clock start at a frame boundary. `before` is moved on by each
  // duration and so stands at the end of the last frame. Frames that end 16 and 33 ms after the
  // start give 16 and 17, and `isDone` is asked with 0, 16 and 33. If it holds at once the result
  // is empty.
  const times: number[] = []
  await nextFrame()
  const start = performance.now()
  for (let before = start; !isDone(before - start); before += times.at(-1)!) {
    await nextFrame()
    times.push(performance.now() - before)
  }
  return times
}

const HELD_PX_PER_MS = 1.2
/**
 * Needs at least one time: `reduce` has no initial value and throws on an empty array.
 */
const mean = (times: number[]) => times.reduce((sum, time) => sum + time) / times.length

/** Holds ArrowUp from the newest to the oldest of the mixed rows. Returns the frames' durations. */
async function holdArrowUp(): Promise<number[]> {
  // One keydown stands for the whole hold. The keyup follows only when the oldest row held by the
  // store has an element, which ends the frame loop.
  dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowUp', repeat: true }))
  const oldest = store.messages[0]!.id
  const times = await frameTimes(() => Boolean(slotOf(oldest)))
  dispatchEvent(new KeyboardEvent('keyup', { key: 'ArrowUp' }))
  return times
}

/** Shows 500 rows, and returns the base that the page does not have. */
async function showRowsForTheme(): Promise<'dark' | 'light'> {
  await showRows(ROWS)
  return themeService.currentId() === 'dark' ? 'light' : 'dark'
}

/**
 * Runs increment these before use, so that each new message gets an unused number and becomes the
 * newest of its chat.
 */
let written = BIG.count
let mixedWritten = MIXED.count
let reactors = 0
/** The longest task of each run that held ArrowUp. */
const longestTasks: number[] = []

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
      // The frame between the two drawings lets the first one be rendered; otherwise the second
      // would replace it before it was shown.
      bare: () =>
        bareReading(async () => {
          await drawNewest()
          await nextFrame()
          await drawNewest()
        }),
      async ours() {
        // With only the newest 20 rows held, the middle message is not in the list, and the jump
        // has to fetch it.
        await showRows(20)
        const middle = `${BIG.id} ${MIDDLE}`
        const there = await untilDrawn(
          () => page.list().jumpToMessage(middle),
          () => isInView(middle),
        )
        // The newest row is `written` and not the fixture's count, because other measures may have
        // added messages to this chat.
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
        // All 500 rows are read, but only 50 are added to the 450 elements, so the room ends with
        // as many rows as the timeline.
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
          () => store.messages.length === ROWS,
        )
      },
    },
    {
      name: 'sending a message until it is rendered, 500 rows in the list',
      atMost: 5,
      bare: bareAppending,
      async ours() {
        await showRows(ROWS)
        // The sender is set explicitly because `message` derives it from the number: 50,001 would
        // be an own message, but 50,002 would come from Boris.
        const own = { ...message(BIG.id, ++written), senderAvatarId: me.id }
        const figure = await untilDrawn(
          () => page.state.messageListRegistry.get(BIG.id)!.insert({ ...own, status: 'pending' }),
          () => isInView(own.id),
        )
        // The timed step only inserts the message into the list. It is stored afterwards, outside
        // the figure, so that the database agrees with `written` when later runs load rows.
        await db.persistMessages([{ message: own }])
        return figure
      },
    },
    {
      name: 'switching the theme over 500 rows, until painted',
      atMost: 1.3,
      async bare() {
        const base = await showRowsForTheme()
        const variables = themeCssVariables(allTokens(BUILT_IN_THEMES[base]))
        // Sets the variables without telling the theme service, whose current id stays as it was.
        // Applying that id again afterwards restores the page for the next run.
        const figure = await untilDrawn(() => setRootVariables(variables))
        await themeService.applyById(themeService.currentId())
        return figure
      },
      async ours() {
        const base = await showRowsForTheme()
        // The new theme stays applied, so the next run of this measure switches back to the other
        // base.
        return untilDrawn(
          () => themeService.applyById(base),
          () => themeService.currentId() === base,
        )
      },
    },
    {
      name: 'an incoming message, 500 rows in the list: time the page is blocked',
      atMost: 5,
      bare: bareBlocking,
      async ours() {
        await showRows(ROWS)
        const foreign = { ...message(BIG.id, ++written), senderAvatarId: 'did:boris' }
        return longestBlockDuring(
          () => db.persistMessages([{ message: foreign }]),
          () => isInView(foreign.id),
        )
      },
    },
    {
      name: 'the same with formats, quotes and reactions in every third row',
      atMost: 5,
      bare: bareBlocking,
      async ours() {
        await showMixedRows()
        // Without the override, a number divisible by three such as 501 would be the user's own
        // message and not an incoming one.
        const foreign = { ...mixedMessage(++mixedWritten), senderAvatarId: 'did:boris' }
        return longestBlockDuring(
          () => db.persistMessages([{ message: foreign }]),
          () => isInView(foreign.id),
        )
      },
    },
    {
      name: 'an incoming reaction, 500 rows with 1,000 reactions: time the page is blocked',
      atMost: 5,
      bare: bareBlocking,
      async ours() {
        await showMixedRows()
        // The reaction goes to the newest mixed message. A new guest in every run gives it a new
        // id, so `put` adds a row and does not overwrite the one from the run before.
        const added = reaction(mixedWritten, '🎉', `did:guest-${++reactors}`)
        const redrawn = new Set<string | undefined>()
        // Many changes within one row leave one entry in the set. A change for which no message id
        // is found adds undefined, which counts as an entry too.
        const observer = new MutationObserver((changes) => {
          for (const { target } of changes) redrawn.add(messageIdAt(target))
        })
        // Observing starts after the rows are shown, as their own drawing would otherwise count as
        // redrawn rows.
        observer.observe(scroller(), { subtree: true, childList: true, characterData: true })
        const figure = await longestBlockDuring(
          () => db.reactionsView.put(added),
          () => redrawn.size > 0,
        )
        observer.disconnect()
        if (redrawn.size > 1) throw new Error(`${redrawn.size} rows were drawn again`)
        return figure
      },
    },
    {
      name: 'ArrowUp held through 500 mixed rows: mean frame time',
      atMost: 1.1,
      async bare() {
        fill(ROWS)
        const start = bareRoom.scrollHeight - bareRoom.clientHeight
        // The position follows the elapsed time and not the number of frames, so slow frames do
        // not lengthen the way. From 6,000 px the top is reached after 5,000 ms. The assignment
        // returns the computed value, which may fall below 0 and then ends the loop.
        const scroll = (elapsed: number) => (bareRoom.scrollTop = start - elapsed * HELD_PX_PER_MS)
        return mean(await frameTimes((elapsed) => scroll(elapsed) <= 0))
      },
      async ours() {
        // The browser reports only tasks of 50 ms or more.
        const tasks = [0]
        const observer = new PerformanceObserver((list) =>
          tasks.push(...list.getEntries().map(({ duration }) => duration)),
        )
        await showMixedRows()
        observer.observe({ type: 'longtask' })
        const times = await holdArrowUp()
        observer.disconnect()
        // The initial 0 in `tasks` is the result when no long task was reported; `Math.max` of
        // nothing would be -Infinity.
        longestTasks.push(Math.max(...tasks))
        return mean(times)
      },
    },
    {
      name: 'the longest task in those runs (0 if none reached 50 ms)',
      atMost: 50,
      // Takes the oldest entry that is left, so the ArrowUp measure must come first and run at
      // least as often as this one.
      ours: () => longestTasks.shift()!,
    },
  ],
})
