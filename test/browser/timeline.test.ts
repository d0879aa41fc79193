/*
 * Exercises a chat timeline in a browser with real layout: where it opens, when it follows new
 * messages, and what it counts as read. A test opens a chat of numbered messages, lets more
 * arrive, moves the view by wheel, keys or buttons, and then checks the rows in view, the read
 * position, the unread count and the receipts. `until` repeats an assertion until it holds, while
 * a fixed `sleep` gives an unwanted effect time to show or sets arrivals apart. Window focus is
 * simulated through the shared `hasFocus` spy, and a return to the window also needs a dispatched
 * focus event.
 */
import { nextTick } from 'vue'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { MessageView } from '@/protocol/types'
import { orderKeyOf } from '@/storage/messages/order'
import { requestMessageJump, requestTimeJump } from '@/stores/jump-requests'
import { sleep } from '@/base/sleep'
import { floatingPlayerBox } from '@/media/mini/floating-player-box'
import { loadScrollMemory, saveScrollMemory } from '@/views/messages/rules/scroll-memory'
import { CHAT, openTimelinePage } from './support/timeline-page'
import { until } from '../support/until'
import { WAIT_LIMIT_MS } from '../support/wait-limit.mjs'

const hasFocus = vi.spyOn(document, 'hasFocus')
// Tests change the viewport size and the focus answer, so both are set back here. A test that
// leaves the window unfocused would otherwise keep the next one from reading anything.
beforeEach(async () => {
  localStorage.clear()
  await page.viewport(390, 700)
  hasFocus.mockReturnValue(true)
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
})

const latest = page.getByTestId('back-to-latest')
const firstUnread = page.getByTestId('jump-to-unread')
const divider = page.getByTestId('new-messages-divider')

type Chat = Awaited<ReturnType<typeof openTimelinePage>>

/** Opens a chat whose 100 messages have all been read. */
async function openReadTimeline(newest: Partial<MessageView> = {}): Promise<Chat> {
  // Opens with 99 messages and lets the hundredth arrive in the open chat, so that `newest` can
  // shape that row. The wait then proves that the view itself has read it, since the cursor at
  // opening could not have reached it.
  const chat = await openTimelinePage({ messages: 99 })
  await chat.open()
  await chat.arrive(1, newest)
  await until(() => expect(chat.position()).toBe(chat.keyOf(100)))
  return chat
}

/**
 * Both ends are included: `range(396, 399)` gives 396, 397, 398 and 399.
 */
const range = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, at) => from + at)

/** Waits until a whole frame has been drawn, so that resize observers have run. */
async function afterLayout(): Promise<void> {
  // Resize observers run after the animation callbacks of a frame. One callback would therefore
  // come too early, and the second comes after the observers of the first frame.
  for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
}

/** Asserts that the rendered rows are consecutive and unique. */
function expectNoGap(chat: Chat): void {
  // Comparing in drawn order catches a wrong order as well as gaps and duplicates. With no rows at
  // all both sides are empty and the check passes, so wait for a row first. Late messages with ids
  // from 1000 up do not fit this numbering.
  const numbers = chat.numbers()
  expect(numbers).toEqual(range(numbers[0]!, numbers.at(-1)!))
}

/** Scrolls until a row is visible, asserting that the rows move only by the scrolled distance. */
async function readTo(chat: Chat, target: number, step: number): Promise<void> {
  // Collects the rows that were at least partly visible after each step. A step must be smaller
  // than the viewport, or rows could pass between two looks and appear as a gap.
  const seen = new Set(chat.touched())
  let largest = 0
  // The deadline ends the loop if the target never comes; the assertion that `seen` contains it
  // then fails.
  const end = Date.now() + WAIT_LIMIT_MS
  while (!chat.inView().includes(target) && Date.now() < end) {
    const [number = 0] = chat.inView()
    const before = chat.topOf(number)
    const moved = await chat.wheel(step)
    // Scrolling by -900 moves rows down by 900, so 900 + (-900) leaves 0. If a row above the
    // measured one grew by 40 without compensation, 40 would remain. Using the distance really
    // moved keeps this right where scrolling stops at an end.
    largest = Math.max(largest, Math.abs(chat.topOf(number) - before + moved))
    expectNoGap(chat)
    for (const each of chat.touched()) seen.add(each)
  }
  // Checked once at the end, with two pixels of tolerance for rounding.
  expect(largest).toBeLessThanOrEqual(2)
  const numbers = [...seen].toSorted((a, b) => a - b)
  expect(numbers).toContain(target)
  expect(numbers).toEqual(range(numbers[0]!, numbers.at(-1)!))
}

describe('a long history', () => {
  it('opens at the newest row and scrolls through without gaps or jumps', async () => {
    await page.viewport(390, 1300)
    const chat = await openTimelinePage({ messages: 1000, height: 1200 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(1000))
    // Steps of 900 in a list 1200 high leave 300 pixels of overlap between one view and the next.
    await readTo(chat, 300, -900)
    await readTo(chat, 1000, 900)
  })

  it('draws the first two rows of a chat when they alone are loaded last', async () => {
    // The window grows from 20 rows in steps of 50, so the last step brings only two.
    const chat = await openTimelinePage({ messages: 172 })
    // 20 + 50 + 50 + 50 makes 170, so rows 1 and 2 are left for the last load.
    await chat.open()
    await until(() => expect(chat.inView()).toContain(172))
    await readTo(chat, 1, -500)
  })

  it('opens at a linked message, returns from a jump and then follows new messages again', async () => {
    const chat = await openTimelinePage({ messages: 1000 })
    await chat.open({ openAtMessageId: 'm200' })
    await until(() => expect(chat.inView()).toContain(200))
    expectNoGap(chat)
    expect(await chat.list().jumpToMessage('m700')).toBe(true)
    // Checked without waiting: the row must already be in view when the promise of `jumpToMessage`
    // resolves.
    expect(chat.inView()).toContain(700)
    await expect.element(latest).toBeVisible()
    // The first press goes back to where the jump began, and the second goes on to the newest row.
    await latest.click()
    await until(() => expect(chat.inView()).toContain(200))
    await latest.click()
    await until(() => expect(chat.inView()).toContain(1000))
    expectNoGap(chat)
    // An unknown id answers false and leaves the view where it was.
    expect(await chat.list().jumpToMessage('gone')).toBe(false)
    expect(chat.inView()).toContain(1000)
    await expect.element(latest).not.toBeInTheDocument()
    // Rows shown within a second of another message count as a burst, which the view does not
    // follow. The pause makes the next arrival a single message.
    await sleep(1100)
    await chat.arrive(1)
    await until(() => expect(chat.inView()).toContain(1001))
  })

  it('shows no row below the jump button', async () => {
    const chat = await openTimelinePage({ messages: 1000 })
    await chat.open({ openAtMessageId: 'm200' })
    await expect.element(latest).toBeVisible()
    const { left, top } = latest.element().getBoundingClientRect()
    // The point lies one pixel inside the button's corner. `elementsFromPoint` also lists what the
    // button covers, so a row reaching beneath it would be found.
    const below = document.elementsFromPoint(left + 1, top + 1)
    expect(below).toContain(latest.element())
    expect(below.filter((element) => element.closest('[data-slot]'))).toHaveLength(0)
  })

  it('moves the jump button clear of the floating mini player, and back', async () => {
    const chat = await openTimelinePage({ messages: 1000 })
    await chat.open({ openAtMessageId: 'm200' })
    await expect.element(latest).toBeVisible()
    const bottom = () => latest.element().getBoundingClientRect().bottom
    // The player is given the button's own rectangle, so the two overlap completely until the
    // button moves up. Clearing the shared box at the end brings the button back and also keeps
    // the player out of later tests.
    const [usual, player] = [bottom(), latest.element().getBoundingClientRect()]
    floatingPlayerBox.value = player
    await until(() => expect(bottom()).toBeLessThan(player.top))
    floatingPlayerBox.value = undefined
    await until(() => expect(bottom()).toBe(usual))
  })
})

describe('rows outside the viewport', () => {
  it('are not drawn, except those that hold the focus or the text selection', async () => {
    const chat = await openTimelinePage({ messages: 400 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(400))
    const focused = chat.slot(399).querySelector<HTMLElement>('[tabindex="-1"]')!
    focused.focus()
    // The selection starts in row 396 and ends in row 398, and the focus is in row 399. Removing
    // any of these rows from the document would lose the focus or part of the selected text.
    getSelection()!.setBaseAndExtent(chat.slot(396), 0, chat.slot(398), 0)
    const selected = String(getSelection())
    await until(async () => {
      await chat.wheel(-2000)
      expect(chat.inView()[0]).toBeLessThan(200)
    })
    // Rows 396 to 398 remain for the selection and 399 for the focus. Their former neighbours,
    // such as 395 and 400, must be gone.
    await until(() =>
      expect(chat.numbers().filter((number) => number > 300)).toEqual(range(396, 399)),
    )
    expect(chat.numbers().length).toBeLessThan(60)
    // Compares the element itself, so a row that was removed and drawn again would not pass.
    expect(document.activeElement).toBe(focused)
    expect(String(getSelection())).toBe(selected)
  })
})

describe('jump requests', () => {
  it('open a chat at the requested row despite unread rows, and are handled only once', async () => {
    const chat = await openTimelinePage({ messages: 900, read: 800 })
    // The requested key lies a little before message 100, and the view is expected to go to that
    // message. The request is made before opening, where it has to win over the first unread row,
    // 801.
    requestTimeJump(CHAT, chat.keyOf(100) - 1000_000)
    await chat.open()
    await until(() => expect(chat.slot(100)?.querySelector('.target')).toBeTruthy())
    expect(chat.inView()).toContain(100)
    requestMessageJump(CHAT, 'm500')
    await until(() => expect(chat.inView()).toContain(500))
    await chat.leave()
    await chat.open()
    // Both requests are used up by now, so the chat opens at its first unread row as usual.
    await until(() => expect(chat.inView()).toContain(801))
  })
})

describe('keys', () => {
  it('scroll by a step, a page and a day, return to the newest row, and spare an inactive pane', async () => {
    const chat = await openTimelinePage({ messages: 600, minutesApart: 10 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(600))
    // The offset is 0 at the newest row, so its absolute value is the distance from there,
    // whichever sign the scroller uses.
    const scrolled = () => Math.abs(chat.scroller().scrollTop)
    await userEvent.keyboard('{PageUp}')
    await until(() => expect(scrolled()).toBe(540))
    await userEvent.keyboard('{ArrowUp}')
    // One arrow step adds 64 pixels to the page already scrolled: 540 + 64 = 604.
    await until(() => expect(Math.abs(scrolled() - 604)).toBeLessThanOrEqual(2))

    // Space and Enter act on the row at the centre.
    const { left, top, width, height } = chat.scroller().getBoundingClientRect()
    const [x, y] = [left + width / 2, top + height / 2]
    const slotsOf = (rows: Iterable<Element | null | undefined>) =>
      [...rows].map((row) => row?.getAttribute('data-slot'))
    // Comparing lists also proves that exactly one row carries the cursor. If no row were at the
    // centre, the right side would be a list holding undefined, which an empty left side does not
    // equal.
    await until(() =>
      expect(slotsOf(document.querySelectorAll('[data-cursor=true]'))).toEqual(
        slotsOf([document.elementFromPoint(x, y)?.closest('[data-slot]')]),
      ),
    )

    const dayOf = (number: number) => chat.message(number).createdAt.toDateString()
    await userEvent.keyboard('{End}')
    await until(() => expect(scrolled()).toBe(0))
    // Ten minutes apart means 6 messages an hour and 144 a day, so the number 144 before the
    // topmost row falls on the previous day. `first` is the earliest message of that day, and Home
    // must bring it to the top.
    const dayBefore = dayOf(chat.touched()[0]! - 24 * 6)
    const first = range(1, 600).find((number) => dayOf(number) === dayBefore)!
    await userEvent.keyboard('{Home}')
    await until(() => expect(chat.inView()[0]).toBe(first))

    // The same key that worked above must now leave the view alone. The sleep gives a wrong scroll
    // time to happen.
    await chat.open({ isInactive: true })
    const before = chat.topOf(first)
    await userEvent.keyboard('{End}')
    await sleep(300)
    expect(Math.abs(chat.topOf(first) - before)).toBeLessThanOrEqual(2)
  })
})

/** Returns the numbers in a range whose messages were sent by others. */
const foreign = (from: number, to: number) => range(from, to).filter((number) => number % 7)

describe('unread messages', () => {
  it('opens at the unread divider and marks as read only what was seen', async () => {
    // More unread messages than one window holds.
    const chat = await openTimelinePage({ messages: 900, read: 304 })
    await chat.open()
    await until(() => expect(chat.inView()[0]).toBe(305))
    await expect.element(divider).toBeVisible()
    // The row after the last whole one may be partly visible, so the one after that is the first
    // surely unseen. If 305 to 312 are in view, `next` is 314.
    const next = chat.inView().at(-1)! + 2
    await until(() => expect(chat.position()).toBeGreaterThan(chat.keyOf(305)))
    // Long enough for rows outside the view to be marked, if anything did so by mistake.
    await sleep(1700)
    expect(chat.position()).toBeLessThan(chat.keyOf(next))
    expect(chat.seen()).not.toContain(next)

    await readTo(chat, 900, 300)
    await until(() => expect(chat.unread()).toBe(0))
    // Rows scrolled past too quickly get no receipt, and none gets two.
    await until(() => expect(chat.seen().length).toBeGreaterThan(450))
    expect(new Set(chat.seen()).size).toBe(chat.seen().length)
    // Own messages get no receipt. Of the 596 numbers from 305 to 900, 85 are multiples of seven,
    // which leaves 511 that may have one; more than 450 of them are required above.
    expect(foreign(305, 900)).toEqual(expect.arrayContaining(chat.seen()))
  })

  it('opens at the unread divider also if the device takes long to load the many events of a call', async () => {
    const chat = await openTimelinePage({ messages: 99 })
    const initiator = 'did:kiv:boris-0'
    const call = {
      cid: 'c',
      chatId: CHAT,
      initiator,
      media: 'audio',
      startedAt: Date.now(),
    } as const
    await chat.arrive(10)
    // The events are numbered 110 to 259 and share one `cid`, so they belong to a single call. The
    // first unread message, 100, lies before all of them and has to be reached through several
    // slow loads.
    await chat.arrive(150, { type: 'call', call: { ...call, participants: [initiator] } })
    await chat.arrive(10)
    await until(() => expect(chat.unread()).toBeGreaterThan(10))
    // Bound before the spy replaces the method; otherwise the replacement would call itself.
    const read = chat.db.getMessagesBefore.bind(chat.db)
    vi.spyOn(chat.db, 'getMessagesBefore').mockImplementation(async (...range) => {
      await sleep(1200)
      return read(...range)
    })
    await chat.open()
    await until(() => expect(chat.inView()[0]).toBe(100))
    await expect.element(divider).toBeVisible()
  })

  it('stay unread until the chat shows the first of them, however long the device takes to load it', async () => {
    const chat = await openTimelinePage({ messages: 200, read: 100 })
    const read = chat.db.getMessagesBefore.bind(chat.db)
    vi.spyOn(chat.db, 'getMessagesBefore').mockImplementation(async (...range) => {
      await sleep(6500)
      return read(...range)
    })
    await chat.open()
    await until(() => expect(chat.inView()[0]).toBe(101))
    await sleep(1000)
    // The rows of the first screen from 101 on may have been read during the last second, so the
    // bound lies well below them and not at 101.
    expect(chat.position()).toBeLessThan(chat.keyOf(120))
  })

  it('get no read receipt while their sender is blocked, because they are blurred', async () => {
    const chat = await openTimelinePage({ messages: 100, read: 94, blocked: ['did:kiv:boris-0'] })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(97))
    await until(() => expect(chat.seen()).toContain(95))
    // Senders change every eight numbers: 96 >> 3 is 12, and 12 % 3 is 0, so from 96 on the
    // messages of others come from the blocked boris-0. Message 95 gives 11 % 3 = 2 and comes from
    // boris-2, which is why it gets its receipt.
    expect(chat.seen().filter((number) => number > 95)).toEqual([])
  })

  it('stay unread while they are hidden below the jump button', async () => {
    const chat = await openTimelinePage({ messages: 200 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(200))
    await chat.wheel(-700)
    await chat.arrive(10, { content: 'tea' })
    await until(() => expect(chat.numbers()).toContain(210))
    await expect.element(latest).toBeVisible()
    const row = chat.slot(201).lastElementChild!.getBoundingClientRect()
    const hidden = latest.element().getBoundingClientRect()
    // Brings the top of row 201 level with the top of the button. With the row at 900 and the
    // button at 640, a wheel of 260 does it. The row is then within the viewport but still not
    // readable.
    await chat.wheel(row.top - hidden.top)
    await sleep(1000)
    expect(chat.touched().at(-1)).toBe(201)
    expect(chat.seen()).not.toContain(201)

    // One more row height lifts the row clear of the button, and now the receipt must come.
    await chat.wheel(row.height)
    await until(() => expect(chat.seen()).toContain(201))
  })

  it('stay unread while only their upper edge shows at the end of the timeline', async () => {
    const chat = await openTimelinePage({ messages: 100, read: 99 })
    // Without focus nothing is read while the chat opens at its end. Focus comes back only after
    // the view has moved up, so the sole chance to read message 100 is by its upper edge.
    hasFocus.mockReturnValue(false)
    await chat.open()
    await until(() => expect(chat.inView()).toContain(100))
    await chat.wheel(-79)
    hasFocus.mockReturnValue(true)
    window.dispatchEvent(new Event('focus'))
    await sleep(1000)
    expect(chat.touched()).toContain(100)
    expect(chat.position()).toBeLessThanOrEqual(chat.keyOf(99))
    // Scrolling back the same distance shows the whole row. This proves that the row was held back
    // by its position and not by the earlier loss of focus.
    await chat.wheel(79)
    await until(() => expect(chat.position()).toBeGreaterThanOrEqual(chat.keyOf(100)))
  })

  it('are marked as read once, although the newest is dated in the future', async () => {
    const chat = await openTimelinePage({ messages: 100, read: 99 })
    // Dated one day ahead, so the newest message sorts after everything that is dated now.
    const createdAt = new Date(Date.now() + 86_400_000)
    await chat.arrive(1, { createdAt, ts: createdAt.getTime() * 1000 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(101))
    await until(() => expect(chat.position()).toBeGreaterThanOrEqual(chat.keyOf(100)))
    await sleep(1000)
    // The position must have come to rest. If the future date made the row look unread again after
    // each mark, the value would change during the next half second.
    const position = chat.position()
    await sleep(500)
    expect(chat.position()).toBe(position)
    expect(chat.unread()).toBe(0)
  })

  it('stay unread if the user leaves the chat from a dialog that covers them', async () => {
    const chat = await openTimelinePage({ messages: 100 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(100))
    await until(() => expect(chat.unread()).toBe(0))
    const cover = chat.state.chatViewLanes.claimOverlay('dialog')
    chat.state.chatViewLanes.setOverlay(cover, true)
    await chat.arrive(1)
    await until(() => expect(chat.inView()).toContain(101))
    chat.state.chatViewLanes.setOverlay(cover, false)
    // A single tick separates uncovering from leaving, so the row is uncovered without having been
    // shown for any time.
    await nextTick()
    await chat.leave()
    await sleep(500)
    expect(chat.position()).toBeLessThanOrEqual(chat.keyOf(100))
  })

  it('do not lead away from a message that is opened from the menu, which covers the timeline until then', async () => {
    const chat = await openTimelinePage({ messages: 100, read: 20 })
    const { chatViewLanes } = chat.state
    const menu = chatViewLanes.claimOverlay('menu')
    chatViewLanes.setOverlay(menu, true)
    await chat.open({ openAtMessageId: 'm80' })
    await until(() => expect(chat.scroller().getAttribute('aria-busy')).toBe('false'))
    expect(chat.inView()).toContain(80)
    // Uncovering is also the moment at which unread rows are brought into view, and the first of
    // them here is 21. The linked message has to win over it.
    chatViewLanes.setOverlay(menu, false)
    await sleep(500)
    expect(chat.inView()).toContain(80)
  })

  it('are shown when the user chooses the chat again in the menu under which they came', async () => {
    const chat = await openTimelinePage({ messages: 100 })
    await chat.open()
    await until(() => expect(chat.unread()).toBe(0))
    const { chatViewLanes } = chat.state
    const menu = chatViewLanes.claimOverlay('menu')
    chatViewLanes.setOverlay(menu, true)
    await afterLayout()
    // The view does not follow several at once.
    await chat.arrive(4, { content: 'tea '.repeat(100) })
    await until(() => expect(chat.unread()).toBe(4))
    expect(chat.inView()).not.toContain(102)
    // The chat is chosen while the menu still covers the timeline, as a user would do it. The view
    // moves to the first unread row, 101, once the menu is gone.
    chat.store.reopenChat(CHAT)
    chatViewLanes.setOverlay(menu, false)
    await until(() => expect(chat.inView()[0]).toBe(101))
  })

  it('stay unread while the timeline is covered or unfocused, and are shown when the user returns', async () => {
    const chat = await openTimelinePage({ messages: 100 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(100))
    const cover = chat.state.chatViewLanes.claimOverlay('dialog')
    chat.state.chatViewLanes.setOverlay(cover, true)
    await chat.arrive(1)
    await until(() => expect(chat.inView()).toContain(101))
    await sleep(1000)
    // Focus is taken away before the cover is lifted, so there is no moment at which message 101
    // is both uncovered and in a focused window.
    hasFocus.mockReturnValue(false)
    chat.state.chatViewLanes.setOverlay(cover, false)
    for (const next of [102, 103, 104]) {
      // What is shown within a second after another message is a burst, which the view does not follow.
      await sleep(1050)
      await chat.arrive(1, { content: 'tea '.repeat(200) })
      // Each of these tall rows comes singly and is followed, so together they push 101 out of the
      // view. The return to it below is therefore a real move.
      await until(() => expect(chat.touched().at(-1)).toBe(next))
    }
    expect(chat.position()).toBeLessThanOrEqual(chat.keyOf(100))
    expect(chat.seen()).not.toContain(101)

    hasFocus.mockReturnValue(true)
    window.dispatchEvent(new Event('focus'))
    await until(() => expect(chat.inView()[0]).toBe(101))
    await expect.element(divider).toBeVisible()
    await until(() => expect(chat.position()).toBeGreaterThanOrEqual(chat.keyOf(101)))
    await sleep(1000)
    // None of 101 to 104 is the user's own, so four were unread. With 101 at the top, the tall
    // rows at the end are still out of view and must stay unread.
    expect(chat.unread()).toBeGreaterThanOrEqual(2)
  })
})

describe('scroll position', () => {
  it('stays in place when messages arrive while scrolled up, and leaves them unread', async () => {
    const chat = await openTimelinePage({ messages: 200 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(200))
    await until(() => expect(chat.unread()).toBe(0))
    await chat.wheel(-700)
    const [first = 0] = chat.inView()
    const before = chat.topOf(first)
    // Thirty rounds of ten add messages 201 to 500. The position is checked after each round,
    // because a jump that is corrected later would escape a single check at the end.
    for (let turn = 0; turn < 30; turn++) {
      await chat.arrive(10)
      await sleep(10)
      expect(Math.abs(chat.topOf(first) - before)).toBeLessThanOrEqual(2)
    }
    await sleep(1000)
    expect(Math.abs(chat.topOf(first) - before)).toBeLessThanOrEqual(2)
    expectNoGap(chat)
    expect(chat.position()).toBeLessThanOrEqual(chat.keyOf(200))
    // Of these 300 messages 43 are multiples of seven and thus the user's own, which leaves 257
    // unread. The button stops counting at 99.
    await until(() => expect(chat.unread()).toBe(foreign(201, 500).length))
    await expect.element(latest).toHaveTextContent('99+')
    await readTo(chat, 300, 500)
  })

  it.each<[string, (chat: Chat) => Promise<void> | void]>([
    ['by "Jump to unread"', () => firstUnread.click()],
    ['by opening the chat again', ({ store }) => store.reopenChat(CHAT)],
  ])(
    'leaves messages unread that come late above the view, until the user is there %s',
    async (_, lead) => {
      const chat = await openReadTimeline()
      // The late messages get the time of message 50 plus 1, 2 and 3, so they sort between 50 and
      // 51, far above the view. Their ids from 1001 up tell them apart from the numbered rows.
      // Built from number 50, they come from another sender and so count as unread.
      const late = [1, 2, 3].map((at) =>
        chat.message(50, { id: `m${1000 + at}`, ts: chat.message(50).ts + at }),
      )
      await chat.db.persistMessages(late.map((message) => ({ message })))
      await chat.state.readCursors.handleLateMessages(CHAT, late)
      await until(() => expect(chat.unread()).toBe(3))
      await sleep(1000)
      await chat.arrive(1)
      // Reading message 101 moves the position past the late messages too, yet the three must stay
      // unread: a position above them does not prove that they were seen.
      await until(() => expect(chat.position()).toBeGreaterThan(chat.keyOf(100)))
      await sleep(1000)
      expect(chat.unread()).toBe(3)
      const menu = chat.state.chatViewLanes.claimOverlay('menu')
      const cover = async (isCovered: boolean) => {
        chat.state.chatViewLanes.setOverlay(menu, isCovered)
        await afterLayout()
      }
      // Covering and uncovering the timeline must not lead to the late messages by itself. Only
      // the action passed as `lead` may do that.
      for (const isCovered of [true, false]) await cover(isCovered)
      expect(chat.inView()).toContain(101)

      await cover(true)
      await lead(chat)
      await cover(false)
      await until(() => expect(chat.seen()).toContain(1001))
      // The late messages need not be at the end to count as read: they have been seen, and the
      // way back to the newest row clears the rest.
      await latest.click()
      await until(() => expect(chat.unread()).toBe(0))
    },
  )

  it('leaves a message unread that comes late while the read position is being stored', async () => {
    const chat = await openReadTimeline()
    const { readCursors } = chat.state
    const late = chat.message(50, { id: 'm1050', ts: chat.message(50).ts + 1 })
    const advance = readCursors.advanceCursor.bind(readCursors)
    // Puts the late message in exactly between the decision to advance and the storing of the new
    // position. Only the first call is replaced, so later marks go straight through.
    vi.spyOn(readCursors, 'advanceCursor').mockImplementationOnce(async (...mark) => {
      await chat.db.persistMessages([{ message: late }])
      await readCursors.handleLateMessages(CHAT, [late])
      return advance(...mark)
    })
    await sleep(1000)
    await chat.arrive(1)
    await until(() => expect(chat.position()).toBeGreaterThan(chat.keyOf(100)))
    // The new position lies beyond the late message, so it can remain unread only by being listed
    // in `late`.
    expect(readCursors.getCursor(CHAT)?.late).toMatchObject([{ id: 'm1050' }])
  })

  it('counts beside the jump buttons what is unread below the view, and what came late above it', async () => {
    const chat = await openReadTimeline()
    const late = chat.message(50, { id: 'm1050', ts: chat.message(50).ts + 1 })
    await chat.db.persistMessages([{ message: late }])
    await chat.state.readCursors.handleLateMessages(CHAT, [late])
    await until(() => expect(chat.unread()).toBe(1))
    // Forty pixels off the end is enough to keep the next two messages below the view, so they are
    // neither followed nor read.
    await chat.wheel(-40)
    await chat.arrive(2)
    // Three unread in all: two below the view, counted at the button for the newest row, and one
    // late message above, counted at the other button.
    await until(() => expect(chat.unread()).toBe(3))
    await expect.element(latest).toHaveTextContent('2')
    await expect.element(firstUnread).toHaveTextContent('1')
    // The user reads it on another device.
    await chat.state.readCursors.removeLate(CHAT, [late.id])
    await expect.element(firstUnread).not.toBeInTheDocument()
    await expect.element(latest).toHaveTextContent('2')
  })

  it('counts a late message in view as read, and leaves another one unread far above', async () => {
    const chat = await openReadTimeline()
    // Message 1050 sorts after 50 and stays far above, while 1098 sorts between 98 and 99 and
    // appears in the view at the end. Of the two, 1050 must remain unread.
    for (const at of [50, 98]) {
      const late = chat.message(50, { id: `m${1000 + at}`, ts: chat.message(at).ts + 1 })
      await chat.db.persistMessages([{ message: late }])
      await chat.state.readCursors.handleLateMessages(CHAT, [late])
      await until(() => expect(chat.unread()).toBeGreaterThan(0))
    }
    await until(() => expect(chat.inView()).toContain(1098))
    await sleep(2000)
    expect(chat.unread()).toBe(1)
    expect(chat.state.readCursors.getCursor(CHAT)?.late).toMatchObject([{ id: 'm1050' }])
  })

  it('counts a late message as read that is partly in view above the newest one', async () => {
    const chat = await openReadTimeline({ content: 'tea '.repeat(150) })
    const ts = chat.message(99).ts + 1
    const late = chat.message(50, { id: 'm1099', ts, content: 'tea '.repeat(2000) })
    await chat.db.persistMessages([{ message: late }])
    await chat.state.readCursors.handleLateMessages(CHAT, [late])
    // The late text is so long that its row fills the space above message 100 and reaches beyond
    // the upper edge. These two rows are all that is in view.
    await until(() => expect(chat.touched()).toEqual([1099, 100]))
    await until(() => expect(chat.state.readCursors.getCursor(CHAT)?.late ?? []).toEqual([]))
    await until(() => expect(chat.unread()).toBe(0))
    // Being partly in view is enough to count the message as read for the user, but its sender
    // gets no receipt.
    expect(chat.seen()).not.toContain(1099)
  })

  it('counts late messages as read that come into the view together with newer ones, which push them out', async () => {
    const chat = await openReadTimeline()
    const late = chat.message(50, { id: 'm1099', ts: chat.message(99).ts + 1 })
    const newer = range(101, 108).map((number) =>
      chat.message(number, { senderAvatarId: chat.me.did! }),
    )
    // The late message and eight own ones are stored in one batch. The view follows its own
    // messages to 108, and 1099, which sorts between 99 and 100, is pushed out above.
    await chat.db.persistMessages([late, ...newer].map((message) => ({ message })))
    await until(() => expect(chat.inView()).toContain(108))
    expect(chat.touched()).not.toContain(1099)
    // Reported as late only once it has left the view. It must still be recognised as having come
    // in together with the rows the view moved to.
    await chat.state.readCursors.handleLateMessages(CHAT, [late])
    await until(() => expect(chat.state.readCursors.getCursor(CHAT)?.late ?? []).toEqual([]))
    await until(() => expect(chat.unread()).toBe(0))
    expect(chat.seen()).not.toContain(1099)
  })

  it('leaves missed messages unread if so many come at once that the view shows only the last of them', async () => {
    const chat = await openReadTimeline()
    const { readCursors } = chat.state
    // Builds 61 messages: m1000 just after message 50, and m1001 to m1060 one microsecond apart
    // between 99 and 100. The fill turns the sixty numbers into sixty times 99, while `place`
    // keeps ids and times distinct.
    const missed = [50, ...range(1, 60).fill(99)].map((at, place) =>
      chat.message(50, { id: `m${1000 + place}`, ts: chat.message(at).ts + 1 + place }),
    )
    for (const late of [missed.slice(0, 1), missed.slice(1)]) {
      await chat.db.persistMessages(late.map((message) => ({ message })))
      await readCursors.handleLateMessages(CHAT, late)
      await until(() => expect(chat.unread()).toBeGreaterThan(0))
    }
    await until(() => expect(chat.inView()).toContain(1060))
    await sleep(1000)
    // With 60 rows inserted above message 100, the view shows the last of them, such as m1060. The
    // first, m1001, has never been visible and must still be listed.
    expect(readCursors.getCursor(CHAT)?.late?.map(({ id }) => id)).toContain('m1001')
  })

  it.each([
    { messages: 99, read: 40, place: 60, where: 'among the loaded rows' },
    { messages: 800, read: 740, place: 100, where: 'above them' },
  ])(
    'leads to the messages that came late, and counts each as read once it was seen: $where',
    async ({ messages, read, place }) => {
      const chat = await openTimelinePage({ messages, read })
      await chat.open()
      await until(() => expect(chat.inView()).toContain(read + 1))
      // Going to the end marks everything as read, though most rows in between were never shown.
      // From here on the unread count consists of late messages alone.
      chat.list().scrollToBottom()
      await until(() => expect(chat.unread()).toBe(0))
      // The user has passed over the messages between these two, so that they have no receipt.
      for (const id of ['m20', `m${messages}`])
        chat.state.receiptCache.addReceipt(id, chat.me.did!, 'Anna', new Date(), CHAT)
      // With place 60 the ids are m1060, m1061, m1062, m1075 and m1076: three close together and
      // two about fifteen rows further down. The gap keeps them from all being visible at once.
      const late = [0, 1, 2, 15, 16].map((more) => {
        const ts = chat.message(place + more).ts + 1
        return chat.message(50, { id: `m${1000 + place + more}`, ts })
      })
      await chat.db.persistMessages(late.map((message) => ({ message })))
      await chat.state.readCursors.handleLateMessages(CHAT, late)
      await until(() => expect(chat.unread()).toBe(5))

      await expect.element(firstUnread).toHaveTextContent('5')
      await firstUnread.click()
      await until(() => expect(chat.inView()).toContain(1000 + place))
      await until(() => expect(chat.unread()).toBeLessThan(5))
      // The last two are still below the view after the jump, so they may not be counted as read
      // along with the first three.
      expect(chat.unread()).toBeGreaterThanOrEqual(2)
      // Each retry scrolls another 150 pixels, until the lower late messages have been seen as
      // well.
      await until(async () => {
        await chat.wheel(150)
        expect(chat.unread()).toBe(0)
      })
      expect(chat.numbers()).toContain(1016 + place)
    },
  )

  it('leaves a message unread that came late if the user only passes through the chat', async () => {
    const chat = await openReadTimeline()
    await chat.leave()
    const late = chat.message(50, { id: 'm1050', ts: chat.message(50).ts + 1 })
    await chat.db.persistMessages([{ message: late }])
    await chat.state.readCursors.handleLateMessages(CHAT, [late])
    await until(() => expect(chat.unread()).toBe(1))

    // `Date.now` stands still while timers go on, so by that clock the visit lasts no time at all.
    // The message gets its receipt but stays unread.
    const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now())
    await chat.open()
    await until(() => expect(chat.seen()).toContain(1050))
    await sleep(500)
    expect(chat.unread()).toBe(1)
    // The clock must run again before the second visit, which then lasts long enough to count.
    clock.mockRestore()
    await chat.leave()
    await chat.open()
    await until(() => expect(chat.unread()).toBe(0))
  })

  it('counts what came late as read although another such message, far above, is unreadable', async () => {
    const chat = await openTimelinePage({ messages: 800 })
    await chat.open()
    await chat.arrive(1)
    await until(() => expect(chat.position()).toBe(chat.keyOf(801)))
    await chat.leave()
    // m1100 sorts just after message 100, far above, and m1799 just after 799, near the end. Both
    // keep a sender other than the user, so both count as unread.
    const late = [100, 799].map((at) =>
      chat.message(at, { id: `m${1000 + at}`, ts: chat.message(at).ts + 1 }),
    )
    late[0]!.undecrypted = true
    await chat.db.persistMessages(late.map((message) => ({ message })))
    await chat.state.readCursors.handleLateMessages(CHAT, late)
    await until(() => expect(chat.unread()).toBe(2))

    await chat.open()
    // Message 101 stands directly below m1100. Its receipt shows that the chat has opened at the
    // unreadable message.
    await until(() => expect(chat.seen()).toContain(101))
    await latest.click()
    await until(() => expect(chat.inView()).toContain(1799))
    // The unreadable message must not hold the count above zero once the user has been to it and
    // then to the other one.
    await until(() => expect(chat.unread()).toBe(0))
  })

  it('leaves a message unread that arrives just below the view', async () => {
    const chat = await openTimelinePage({ messages: 99 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(99))
    // The view now ends 40 pixels above the newest row, so a short distance from the end must
    // already keep it from following.
    await chat.wheel(-40)
    await chat.arrive(1)
    await expect.element(latest).toHaveTextContent('1')
    await sleep(300)
    expect(chat.position()).toBeLessThanOrEqual(chat.keyOf(99))
    expect(chat.touched()).not.toContain(100)
  })

  it('leaves a message unread that arrives while the user is leaving the chat', async () => {
    const chat = await openTimelinePage({ messages: 99 })
    await chat.open()
    await until(() => expect(chat.position()).toBe(chat.keyOf(99)))
    // Set up before the message arrives, so that its row cannot be missed. Mutation observers run
    // before the next frame is painted, which lets the test leave while the row is in the document
    // but not yet on the screen.
    const drawn = new Promise<void>((resolve) => {
      const observer = new MutationObserver(() => chat.numbers().includes(100) && resolve())
      observer.observe(chat.scroller(), { childList: true, subtree: true })
      onTestFinished(() => observer.disconnect())
    })
    await chat.arrive(1)
    await drawn
    // Everything that follows the update has run, but no frame has shown the row yet.
    await nextTick()
    await chat.leave()
    await sleep(300)
    // Exact equality: the row that was only just drawn may not move the position at all.
    expect(chat.position()).toBe(chat.keyOf(99))
  })

  it.each([
    { at: 'at the end', up: 0, count: 2 },
    { at: 'just above it', up: 35, count: 1 },
  ])(
    'tells the reader and the sender alike that a short message waits below the view: $at',
    async ({ up, count }) => {
      const chat = await openTimelinePage({ messages: 99 })
      await chat.open()
      await until(() => expect(chat.inView()).toContain(99))
      // The "New messages" line stands above this message, and none above the next.
      await chat.arrive(1, { content: 'tea' })
      await until(() => expect(chat.seen()).toContain(100))
      // In the first case the view stays at the end, and the two messages are not followed because
      // they come together. In the second a single message is not followed because the view is 35
      // pixels off the end.
      await chat.wheel(-up)
      await chat.arrive(count, { content: 'tea' })
      await expect.element(latest).toHaveTextContent(String(count))
      await sleep(1600)
      expect(chat.seen()).not.toContain(101)
    },
  )

  it('counts the messages of a burst down as they are read', async () => {
    const chat = await openTimelinePage({ messages: 99 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(99))
    await chat.arrive(10)
    // Ten messages arrive, 100 to 109, and 105 is the user's own, which leaves nine to count.
    await expect.element(latest).toHaveTextContent('9')
    await chat.wheel(200)
    await until(() => expect(chat.seen()).toContain(101))
    const seen = chat.seen().filter((number) => number > 99)
    // If 100 to 103 have receipts, 9 - 4 leaves 5 unread. The receipts are read once beforehand,
    // and the count then has to catch up with them.
    await until(() => expect(chat.unread()).toBe(9 - seen.length))
  })

  it('counts a message down on the return to the window in which it has arrived', async () => {
    const chat = await openTimelinePage({ messages: 99 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(99))
    hasFocus.mockReturnValue(false)
    await chat.arrive(1, { createdAt: new Date() })
    await until(() => expect(chat.inView()).toContain(100))
    await chat.arrive(10)
    // Message 100 and the burst 101 to 110 make eleven, less the user's own 105. On the return to
    // the window, 100 alone is in view, so the count falls by one to 9.
    await until(() => expect(chat.unread()).toBe(10))
    hasFocus.mockReturnValue(true)
    window.dispatchEvent(new Event('focus'))
    await until(() => expect(chat.unread()).toBe(9))
  })

  it('stays in place when rows or the viewport are resized', async () => {
    const chat = await openTimelinePage({ messages: 200 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(200))
    // Simulate the keyboard opening. The newest row must stay visible.
    chat.room.height = 350
    await afterLayout()
    expect(chat.inView()).toContain(200)
    await chat.wheel(-900)
    const [first = 0] = chat.inView()
    const before = chat.topOf(first)
    const isStill = () => expect(Math.abs(chat.topOf(first) - before)).toBeLessThanOrEqual(2)
    chat.room.height = 600
    await afterLayout()
    isStill()
    // One row grows above the measured row and one below it. A list held by its top would shift
    // through the first, and a list held by its bottom through the second.
    await chat.db.messagesView.update(`m${first - 1}`, { content: 'tea '.repeat(100) })
    await chat.db.messagesView.update(`m${first + 2}`, { content: 'tea '.repeat(100) })
    await until(() => expect(chat.textOf(first + 2)).toContain('tea tea'))
    isStill()
    // Padding changes the height without any change in the data, so the list can notice it only by
    // observing the size of the rows.
    chat.slot(first - 1).style.paddingTop = '77px'
    chat.slot(first + 1).style.paddingTop = '99px'
    await afterLayout()
    isStill()
  })

  it('stays in place when the keyboard opens and closes at the start of the chat', async () => {
    const chat = await openTimelinePage({ messages: 60 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(60))
    await readTo(chat, 1, -500)
    // The taller viewport cannot keep the scroll offset at the first row, nor shortly below it.
    for (const distance of [-500, 150]) {
      // The first distance is cut short at the start of the chat, so the view is tested at its
      // very edge; the second puts it a little below.
      await chat.wheel(distance)
      const before = chat.topOf(3)
      for (const height of [350, 600]) {
        chat.room.height = height
        await afterLayout()
        expect(Math.abs(chat.topOf(3) - before)).toBeLessThanOrEqual(2)
      }
    }
  })

  it('follows a single new message and our own messages, but not a burst', async () => {
    const chat = await openTimelinePage({ messages: 99 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(99))
    await chat.arrive(1)
    await until(() => expect(chat.inView()).toContain(100))
    await expect.element(latest).not.toBeInTheDocument()
    await sleep(1100)
    const before = chat.topOf(100)
    // Messages 101 to 104 all come from others, so the button counts four. Row 100 must keep its
    // place while they are added below it.
    await chat.arrive(4)
    await until(() => expect(chat.numbers().at(-1)).toBe(104))
    expect(Math.abs(chat.topOf(100) - before)).toBeLessThanOrEqual(2)
    await expect.element(latest).toHaveTextContent('4')
    await latest.click()
    await until(() => expect(chat.inView()).toContain(104))
    // Three at once would be a burst from anyone else, but own messages are followed whatever
    // their number.
    await chat.arrive(3, { senderAvatarId: chat.me.id })
    await until(() => expect(chat.inView()).toContain(107))
  })

  it.each([0, 20])(
    'shows a message that is sent %i ms after a chat was opened that had been left far above its end',
    async (delay) => {
      const chat = await openTimelinePage({ messages: 1000 })
      saveScrollMemory(CHAT, { messageId: 'm100', offset: 50 })
      await chat.open()
      // With 0 or 20 milliseconds the chat is still settling at the remembered place when the
      // message is sent, so the two moves compete.
      await sleep(delay)
      await chat.arrive(1, { senderAvatarId: chat.me.id })
      chat.list().showOwnMessage(false)
      await until(() => expect(chat.inView()).toContain(1001))
      // Restoring the old place may finish later than the scroll to the new message. The second
      // check makes sure that it does not pull the view back to message 100.
      await sleep(1000)
      expect(chat.inView()).toContain(1001)
    },
  )

  it('shows a message that is sent from a dialog, although unread ones are above it', async () => {
    const chat = await openTimelinePage({ messages: 100 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(100))
    await until(() => expect(chat.unread()).toBe(0))
    const cover = chat.state.chatViewLanes.claimOverlay('dialog')
    chat.state.chatViewLanes.setOverlay(cover, true)
    await chat.arrive(30)
    await until(() => expect(chat.unread()).toBeGreaterThan(20))
    chat.state.chatViewLanes.setOverlay(cover, false)
    // Here the request comes before the message exists, unlike in the test above, where it comes
    // after. It must wait for the message, and uncovering 30 unread rows must not lead the view to
    // them instead.
    chat.list().showOwnMessage(false)
    await chat.arrive(1, { senderAvatarId: chat.me.id })
    await until(() => expect(chat.inView()).toContain(131))
    await sleep(1000)
    expect(chat.inView()).toContain(131)
  })

  it('follows a call that begins and ends while nothing is read, and the next message', async () => {
    const chat = await openTimelinePage({ messages: 99 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(99))
    hasFocus.mockReturnValue(false)
    const initiator = 'did:kiv:boris-0'
    const startedAt = Date.now()
    const call = { cid: 'c', chatId: CHAT, initiator, media: 'audio', startedAt } as const
    const begin = { ...call, participants: [initiator] }
    // Four arrivals, numbered 100 to 103: a message, the start of a call, the end of the same call
    // with a duration of 0, and another message. Sharing one `cid`, the two call events must not
    // be taken for a burst.
    const arrivals: Partial<MessageView>[] = [
      {},
      { type: 'call', call: begin },
      { type: 'call', call: { ...begin, durationSec: 0, endedTs: startedAt } },
      {},
    ]
    for (const [at, more] of arrivals.entries()) {
      await chat.arrive(1, more)
      await until(() => expect(chat.inView()).toContain(100 + at))
      // Sets the arrivals more than a second apart, so that each counts as single.
      await sleep(1100)
    }
  })

  it('still leads to a burst that is read on another device', async () => {
    const chat = await openTimelinePage({ messages: 100 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(100))
    await chat.arrive(6, { content: 'tea' })
    await until(() => expect(chat.unread()).toBeGreaterThan(3))
    // Moves the position directly, as a mark from another device would. The unread count drops to
    // 0, but the view has not moved, so the button must still lead to message 106.
    await chat.state.readCursors.advanceCursor(CHAT, chat.keyOf(106), 'm106')
    await until(() => expect(chat.unread()).toBe(0))
    await latest.click()
    await until(() => expect(chat.inView()).toContain(106))
    await expect.element(latest).not.toBeInTheDocument()
  })

  it('follows the next message once a burst was deleted', async () => {
    const chat = await openTimelinePage({ messages: 99 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(99))
    await chat.arrive(2)
    await expect.element(latest).toBeVisible()
    for (const id of ['m100', 'm101']) await chat.db.messagesView.update(id, { isDeleted: true })
    // The deleted rows are gone and 99 is the last again, yet numbering goes on: the next arrival
    // is 102.
    await until(() => expect(chat.numbers().at(-1)).toBe(99))
    await sleep(1100)
    await chat.arrive(1)
    await until(() => expect(chat.inView()).toContain(102))
  })

  it('follows the next message once a taller viewport shows the end of a burst', async () => {
    const chat = await openTimelinePage({ messages: 99, height: 350 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(99))
    await chat.arrive(2)
    await expect.element(latest).toBeVisible()
    // The user does not scroll here. The taller viewport alone brings 101 into view, and this must
    // end the burst just as scrolling to it would.
    chat.room.height = 600
    await until(() => expect(chat.inView()).toContain(101))
    await sleep(1100)
    await chat.arrive(1)
    await until(() => expect(chat.inView()).toContain(102))
  })

  it.each([30, 600])(
    'goes to the end of a burst when the jump button is pressed before the last %i are shown',
    async (hidden) => {
      const chat = await openTimelinePage({ messages: 99 })
      await chat.open()
      await until(() => expect(chat.inView()).toContain(99))
      await chat.arrive(30)
      await until(() => expect(chat.numbers().at(-1)).toBe(129))
      await expect.element(latest).toBeVisible()
      // The element is fetched beforehand so that its own `click` can run at once. A click through
      // the locator takes time, in which the new rows could be drawn.
      const button = latest.element() as HTMLElement
      await chat.arrive(hidden)
      // The messages are stored but not yet drawn, which is the state the press has to cope with.
      // It must lead to 159 or 729 and not stop at 129.
      expect(chat.numbers().at(-1)).toBe(129)
      button.click()
      await until(() => expect(chat.inView()).toContain(129 + hidden))
      // What comes once the view has rested there is a new burst.
      await sleep(1500)
      await chat.arrive(4)
      await until(() => expect(chat.numbers().at(-1)).toBe(133 + hidden))
      // The four new rows are drawn below, and the view stays where it had rested.
      expect(chat.inView()).toContain(129 + hidden)
    },
  )

  it('goes to the newest message also if the device takes long to read a burst', async () => {
    const chat = await openTimelinePage({ messages: 99 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(99))
    await chat.arrive(30)
    await expect.element(latest).toBeVisible()
    const read = chat.db.getMessagesBefore.bind(chat.db)
    vi.spyOn(chat.db, 'getMessagesBefore').mockImplementation(async (...range) => {
      await sleep(1200)
      return read(...range)
    })
    await chat.arrive(600)
    await latest.click()
    // 99 + 30 + 600 = 729. Each load takes more than a second, so the press comes long before that
    // row can be drawn.
    await until(() => expect(chat.inView()).toContain(729))
  })

  it('marks a burst as read immediately if it fits in the viewport', async () => {
    await page.viewport(390, 1300)
    const chat = await openTimelinePage({ messages: 2, height: 1200 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(2))
    await chat.arrive(3)
    await until(() => expect(chat.inView()).toContain(5))
    // The key is taken from the stored row, because its date was set when it arrived and computing
    // the message anew could give a later one.
    const newest = (await chat.db.messagesView.get('m5'))!
    await until(() => expect(chat.position()).toBeGreaterThanOrEqual(orderKeyOf(newest)))
    await until(() => expect(chat.unread()).toBe(0))
    await expect.element(latest).not.toBeInTheDocument()
  })

  it('restores the saved position when a chat is reopened, or opens at the bottom if it was left there', async () => {
    const chat = await openTimelinePage({ messages: 600 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(600))
    await readTo(chat, 400, -500)
    const [first = 0] = chat.inView()
    const before = chat.topOf(first)
    // The composer of the next chat is lower, because nothing is being replied to there.
    chat.room.height += 54
    // Lets the changed height reach the page before the chat is left. The height is set back
    // before reopening, so the remembered place must not depend on how high the list was at the
    // moment of leaving.
    await nextTick()
    await chat.leave()
    chat.room.height -= 54
    await chat.open()
    await until(() => expect(chat.inView()).toContain(first))
    await sleep(300)
    expect(Math.abs(chat.topOf(first) - before)).toBeLessThanOrEqual(2)
    expectNoGap(chat)
    await readTo(chat, 600, 500)
    // Left at the end this time, so the place remembered from the first visit must no longer
    // apply.
    await chat.leave()
    await chat.open()
    await until(() => expect(chat.inView()).toContain(600))
  })

  it.each(['opened', 'come back to'])(
    'stays at the end when a search panel closes over a chat that the user had %s and read',
    async (how) => {
      const chat = await openTimelinePage({ messages: 100, read: 60 })
      await chat.open()
      await until(() => expect(chat.inView()).toContain(61))
      // Both ways begin at the first unread row, 61. After everything has been read, the view must
      // not go back there when the panel closes.
      if (how === 'come back to') chat.store.reopenChat(CHAT)
      await readTo(chat, 100, 500)
      await until(() => expect(chat.unread()).toBe(0))
      await chat.cover()
      await until(() => expect(chat.scroller().getAttribute('aria-busy')).not.toBe('true'))
      expect(chat.inView()).toContain(100)
    },
  )

  it('forgets where a chat was left once it has opened at its end with the last unread message', async () => {
    const chat = await openTimelinePage({ messages: 18, read: 17 })
    // Message 16 is the place that would be restored. The last unread message, 18, stands at the
    // end of the chat, and showing it there must erase the old place, or a later opening would go
    // back to it.
    saveScrollMemory(CHAT, { messageId: 'm16', offset: 30 })
    await chat.open()
    await until(() => expect(chat.inView()).toContain(18))
    await until(() => expect(loadScrollMemory(CHAT)).toBe(undefined))
  })

  it('shows and marks as read messages that reach an empty chat after the opening timeout', async () => {
    const chat = await openTimelinePage({ messages: 0 })
    await chat.open()
    // Longer than the opening may take, so the list has already given up waiting when the first
    // messages arrive. They must be drawn and read all the same.
    await sleep(3200)
    await chat.arrive(60)
    await until(() => expect(chat.numbers().length).toBeGreaterThan(0))
    await until(() => expect(chat.position()).toBeGreaterThan(0))
    expectNoGap(chat)
  })
})
