/*
 * Runs `createChatWindow` against a fake contract whose "timeline" answers are cut from an array
 * of numbers, so that each message's id, content and time come from one number. A test changes
 * `chat.history`, the read mark or the scroll position, then requests a window or pushes the
 * history. It must then settle, because requests reach the contract through Vue watchers and one
 * answer may lead to another request. The resulting list is compared as plain numbers, which makes
 * gaps, duplicates and lost rows visible.
 */
import { effectScope, nextTick } from 'vue'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { fakeContract } from '@test/support/fakes/contract'
import { createChatState } from '@/chat/chat-state'
import type { TimelineRow, TimelineValue, ViewParams } from '@/client/contract/types'
import type { TimelineWindow } from '../types'
import { createChatWindow } from './chat-window'
import { TimelineEdges } from './timeline-edges'
import { ChatVisits } from '../chat-visits'

const CHAT = 'chat'
const idOf = (key: number) => `m${key}`
const keyOf = ({ id }: { id: string }) => Number(id.slice(1))

/**
 * `ts` counts microseconds and `Date` takes milliseconds, hence the division by 1000. The key
 * doubles as the time, so `aroundTs: 300` aims at message 300.
 */
const rowOf = (key: number): TimelineRow => ({
  id: idOf(key),
  chatId: CHAT,
  senderAvatarId: 'somebody',
  type: 'text',
  content: `${key}`,
  createdAt: new Date(key / 1000),
  ts: key,
  status: 'sent',
})

/** Returns the slice of a history that the "timeline" view would deliver for these parameters. */
function partOf(
  history: readonly number[],
  { limit, around, aroundTs, win, chat }: ViewParams['timeline'],
): TimelineValue {
  // A centred slice has `half` rows on each side plus the anchor: limit 20 around 300 gives 290 to
  // 310, which is 21 rows.
  const half = Math.floor(limit / 2)
  // Without an anchor, `indexOf(NaN)` gives -1, as it does for an unknown id. A negative place
  // selects the newest rows, which is how a missing anchor shows itself to the window.
  const place =
    aroundTs === undefined
      ? history.indexOf(around ? Number(around.slice(1)) : NaN)
      : history.findIndex((key) => key >= aroundTs)
  const [from, to] =
    place < 0
      ? [Math.max(0, history.length - limit), history.length]
      : [Math.max(0, place - half), Math.min(history.length, place + half + 1)]
  // The request number is echoed because the window ignores values numbered lower than its current
  // request.
  return {
    chatId: chat,
    messages: history.slice(from, to).map(rowOf),
    hasOlder: from > 0,
    hasNewer: to < history.length,
    ...(win !== undefined && { win }),
  }
}

/** Sets up a timeline over a fake chat history. */
function openChat(history: number[]) {
  // The window stops its watches when its scope is disposed, so the scope has to end with the
  // test.
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const { client, push, watched } = fakeContract()
  const state = createChatState()
  const visits = new ChatVisits(state.readCursors)
  // The callbacks below read this object on every call, so a test can change the mark or the
  // unread count after the window exists.
  const chat = { history, mark: 0, unread: undefined as number | undefined }
  const timeline = scope.run(() =>
    createChatWindow(CHAT, {
      edges: new TimelineEdges(),
      contract: client,
      state,
      visits,
      readMarkFor: () => chat.mark,
      unreadIn: () => (chat.unread === undefined ? undefined : { unreadCount: chat.unread }),
    }),
  )!
  const list = state.messageListRegistry.getOrCreate(CHAT)
  // One tick is not enough: a request opens a watch, and its answer may request a further window.
  // These turns need no timers, so they also pass while timers are faked.
  const settle = async () => {
    for (let turn = 0; turn < 30; turn++) await nextTick()
  }
  return {
    chat,
    state,
    visits,
    ...timeline,
    list,
    settle,
    watched: () => watched('timeline')[0],
    keys: () => list.items.map(keyOf),
    /** Delivers the current history through the fake contract. */
    async pushHistory() {
      // Passing a function lets every watch get the slice for its own parameters. Watches opened
      // later are answered by it too, from whatever `chat.history` then holds.
      push('timeline', (params) => partOf(chat.history, params))
      await settle()
    },
  }
}

async function shownChat(history: number[]) {
  const page = openChat(history)
  await page.pushHistory()
  return page
}

const numbers = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, at) => from + at)

beforeEach(() => {
  vi.spyOn(console, 'info').mockImplementation(() => {})
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

/** A seeded pseudo-random number generator. */
function dice(seed: number): (sides: number) => number {
  let state = seed
  return (sides) => {
    // The product stays below 2^53, so the arithmetic is exact. Seed 7919 gives the state
    // 382258049 first, so `roll(2)` returns 1.
    state = (state * 48_271) % 2_147_483_647
    return state % sides
  }
}

it.each(numbers(1, 8))(
  'shows every message exactly once during random scrolling and arrivals: seed %i',
  async (seed) => {
    const roll = dice(seed * 7919)
    // A member who has just joined receives the middle of the history last.
    const late = numbers(501, 501 + roll(2) * roll(900))
    // The history starts with a gap: the first part ends at 500 or lower and the second starts at
    // 2000. Late rows run from 501 to 1400 at most, so they fall inside the gap without
    // duplicates.
    const page = await shownChat([...numbers(1, 1 + roll(500)), ...numbers(2000, 2000 + roll(400))])
    const { chat, list, state } = page
    chat.mark = chat.history.at(-1)!
    /** The row the user is looking at. */
    let at = chat.mark

    state.chatViewLanes.setFirstVisibleGetter(`sole:${CHAT}`, () => idOf(at))

    const bounds = () => list.bounds!
    // Clamps the target to the loaded rows and raises the read mark, which does not go back. The
    // last loaded row counts as the bottom only if nothing newer lies beyond the window.
    const look = (place: number) => {
      at = page.keys()[Math.min(Math.max(place, 0), list.length - 1)]!
      chat.mark = Math.max(chat.mark, at)
      const isLast = at === page.keys().at(-1)
      state.chatViewLanes.setNearBottom(CHAT, isLast && !bounds().newerBeyond)
    }
    const place = () => page.keys().indexOf(at)
    // Moves down by one row, loading more first if the user stands on the last loaded row. The row
    // reached must be the direct successor in the history, so a skipped message fails here.
    const readOn = async () => {
      const before = at
      if (place() === list.length - 1 && bounds().newerBeyond) {
        page.growPaneWindow(idOf(at))
        await page.settle()
      }
      look(place() + 1)
      if (at !== before) expect(at).toBe(chat.history[chat.history.indexOf(before) + 1])
    }
    // Goes up by 0 to 59 rows, and asks for older ones only from within the first four loaded
    // rows.
    const readUp = async () => {
      look(place() - roll(60))
      if (place() > 3 || !bounds().olderBeyond) return
      page.growPaneWindow(idOf(page.keys()[0]!))
      await page.settle()
    }
    const receive = async () => {
      const newest = chat.history.at(-1)!
      // Usually 1 to 5 messages arrive; when `roll(4)` gives 0, it is 1 to 900, which can push the
      // user's row far from the newest ones.
      chat.history = [...chat.history, ...numbers(newest + 1, newest + 1 + roll(roll(4) ? 5 : 900))]
      await page.pushHistory()
    }

    const fill = async () => {
      // Takes the newest 100 late rows first, so the gap closes from its upper end. Once `late` is
      // empty, the same history is simply delivered again.
      chat.history = [...chat.history, ...late.splice(-100)].sort((a, b) => a - b)
      await page.pushHistory()
    }

    for (let step = 0; step < 60; step++) {
      await [receive, fill, readUp, readOn, readOn][roll(5)]!()
      const keys = page.keys()
      // The list has to be an unbroken piece of the history, wherever it starts, and still hold
      // the row being viewed.
      const from = chat.history.indexOf(keys[0]!)
      expect(keys).toEqual(chat.history.slice(from, from + keys.length))
      expect(keys).toContain(at)
    }
    while (at !== chat.history.at(-1)) await readOn()
    expect(bounds().newerBeyond).toBe(false)
  },
)

it('keeps the visible row in the window while history is filled in', async () => {
  const page = await shownChat([...numbers(1, 300), ...numbers(1000, 1100)])
  page.state.chatViewLanes.setNearBottom(CHAT, false)
  page.state.chatViewLanes.setFirstVisibleGetter(`sole:${CHAT}`, () => idOf(1050))
  page.requestWindow({ limit: 420 })
  await page.settle()
  page.chat.history = numbers(1, 1100)
  await page.pushHistory()
  expect(page.keys()).toContain(1050)
})

it('keeps the visible row when a gap between it and the anchor is filled in', async () => {
  const page = await shownChat([...numbers(1, 100), ...numbers(1000, 2000)])
  // This window spans the gap: 1 to 100 and 1000 to 1250. Once the gap is filled, the same request
  // covers 750 to 1250, so row 90 stays only if the window moves.
  page.requestWindow({ limit: 500, around: idOf(1000) })
  await page.settle()
  page.state.chatViewLanes.setNearBottom(CHAT, false)
  page.state.chatViewLanes.setFirstVisibleGetter(`sole:${CHAT}`, () => idOf(90))
  page.chat.history = numbers(1, 2000)
  await page.pushHistory()
  expect(page.keys()).toContain(90)
})

it('keeps the visible row when more live messages arrive than the list holds', async () => {
  const page = await shownChat(numbers(1, 20))
  page.state.chatViewLanes.setNearBottom(CHAT, false)
  page.state.chatViewLanes.setFirstVisibleGetter(`sole:${CHAT}`, () => idOf(5))
  // The initial window asks for the newest 20 rows, which would now be 581 to 600 and leave out
  // row 5.
  page.chat.history = numbers(1, 600)
  await page.pushHistory()
  expect(page.keys()).toContain(5)
  expect(page.list.bounds?.newerBeyond).toBe(true)
})

it('lists a reply below old messages until the user reads on from there', async () => {
  const page = await shownChat(numbers(1, 1000))
  page.anchorTimelineWindow(idOf(300))
  await page.settle()
  // The reply is put into the list directly, as the window around 300 ends at 310 and does not
  // deliver it.
  page.list.insert({ ...rowOf(1001), status: 'pending' })
  page.list.update(idOf(1001), { status: 'sent' })
  page.chat.history = numbers(1, 1001)
  await page.pushHistory()
  expect(page.keys()).toEqual([...numbers(290, 310), 1001])
  // Growing a centred window widens both sides, here to 60 rows each, and the separate reply is
  // dropped because unloaded rows lie between.
  page.growPaneWindow(idOf(310))
  await page.settle()
  expect(page.keys()).toEqual(numbers(240, 360))
})

it('keeps the newest row if the user goes there before the window has moved', async () => {
  const page = await shownChat(numbers(1, 20))
  const { chatViewLanes } = page.state
  chatViewLanes.setNearBottom(CHAT, false)
  // The getter itself moves the user to the bottom, after `judge` has read the old scroll state. A
  // window chosen for row 5 must therefore not be the final one.
  chatViewLanes.setFirstVisibleGetter(`sole:${CHAT}`, () => {
    chatViewLanes.setNearBottom(CHAT, true)
    page.chat.mark = 600
    return idOf(5)
  })
  page.chat.history = numbers(1, 600)
  await page.pushHistory()
  expect(page.keys()).toContain(600)
})

describe('opening a chat', () => {
  // The limit is 20 plus the unread count while that is accepted as a window size; 700 unread rows
  // lead to a window centred on the mark instead. In the last case 23 rows would start at 978 and
  // miss 900, while 123 start at 878.
  it.each([
    { unread: 0, mark: 1000, window: { limit: 20 } },
    { unread: 3, mark: 997, window: { limit: 23 } },
    { unread: 480, mark: 520, window: { limit: 500 } },
    { unread: 700, mark: 300, window: { limit: 20, aroundTs: 300 } },
    // More messages arrived after the unread count was computed.
    { unread: 3, mark: 900, window: { limit: 123 } },
  ])(
    'shows the first unread row with $unread unread and the mark at $mark',
    async ({ unread, mark, window }) => {
      const page = await shownChat(numbers(1, 1000))
      Object.assign(page.chat, { unread, mark })
      page.aimAtUnread()
      await page.settle()
      expect(page.timelineWindow.value).toEqual(window)
      expect(page.keys()).toContain(mark)
    },
  )

  it('waits for the unread count, and does not move a window that the user has moved', async () => {
    const page = await shownChat(numbers(1, 100))
    page.chat.mark = 70
    // With no count yet, the window stays as it is and the aim is remembered; `aimLate` then asks
    // for 20 + 30 rows.
    page.aimAtUnread()
    expect(page.timelineWindow.value).toEqual({ limit: 20 })
    page.chat.unread = 30
    page.aimLate()
    expect(page.timelineWindow.value).toEqual({ limit: 50 })

    // The reset counts as a move by the user, so the next `aimAtUnread` leaves the window alone,
    // although 30 rows are still unread.
    page.resetTimelineWindow()
    page.aimAtUnread()
    expect(page.timelineWindow.value).toEqual({ limit: 20 })
  })
})

describe('jumping to a message', () => {
  it('stays in place when the message does not exist', async () => {
    const page = await shownChat(numbers(1, 1000))
    const before = page.keys()
    // The answer holds the newest rows without `m5000`, so the window goes back to the one shown
    // before, and that supersedes the waiter.
    const win = page.anchorTimelineWindow('m5000')
    await expect(page.waitForWindowAnswer(win, 1000)).resolves.toBe('superseded')
    await page.settle()
    expect(page.keys()).toEqual(before)
    expect(page.timelineWindow.value).toEqual({ limit: 20 })
  })

  it('keeps receiving new messages after a jump near the end', async () => {
    const page = await shownChat(numbers(1, 1000))
    const win = page.anchorTimelineWindow(idOf(997))
    await expect(page.waitForWindowAnswer(win, 1000)).resolves.toBe('answered')
    await page.settle()
    page.chat.history = numbers(1, 1002)
    await page.pushHistory()
    expect(page.keys()).toEqual(expect.arrayContaining([997, 1002]))
  })

  it('keeps the position when the target message is erased', async () => {
    const page = await shownChat(numbers(1, 1000))
    page.anchorTimelineWindow(idOf(500))
    await page.settle()
    // Row 500 is still among the rows shown last, so its time replaces the lost id as the anchor.
    // The first key from there on is 501, giving 490 to 511.
    page.chat.history = page.chat.history.filter((key) => key !== 500)
    await page.pushHistory()
    expect(page.keys()).toEqual(expect.arrayContaining([495, 505]))
  })
})

describe('waiting for a window', () => {
  it('resolves as answered, superseded or timed out', async () => {
    const page = await shownChat(numbers(1, 1000))
    vi.useFakeTimers()
    const [first] = [page.anchorTimelineWindow(idOf(500))]
    // Only the second waiter accepts another window around 500, so the next request ends the first
    // and carries the second over.
    const waits = [
      page.waitForWindowAnswer(first, 3000),
      page.waitForWindowAnswer(first, 3000, ({ around }) => around === idOf(500)),
    ]
    const second = page.requestWindow({ limit: 70, around: idOf(500) })
    await page.settle()
    expect(await Promise.all(waits)).toEqual(['superseded', 'answered'])
    await expect(page.waitForWindowAnswer(second, 3000)).resolves.toBe('answered')
    await expect(page.waitForWindowAnswer(first, 3000)).resolves.toBe('superseded')

    page.chat.history = []
    const never = page.waitForWindowAnswer(page.anchorTimelineWindow(idOf(1)), 3000)
    // Nothing is awaited between the request and this step, so no watch for it has been opened
    // when the time runs out.
    vi.advanceTimersByTime(3000)
    await expect(never).resolves.toBe('timeout')
  })

  it('makes no new request for an unchanged window', async () => {
    const page = await shownChat(numbers(1, 1000))
    const { win } = page.timelineAnswer.value!
    expect(page.requestWindow({ limit: 20 })).toBe(win)
    expect(page.timelineAnswer.value?.win).toBe(win)
    // The window is the same, but a reset carries a scroll intent and so gets a new number. Time 0
    // is not positive and makes no request.
    expect(page.resetTimelineWindow()).toBe(win + 1)
    expect(page.anchorTimelineWindowAtTime(0)).toBeNull()
  })
})

it('reloads the window on recheck, and logs what its watch has missed', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const page = await shownChat(numbers(1, 10))
  const before = page.watched()
  page.recheck()
  await page.settle()
  expect(page.watched()?.win).toBe(before!.win! + 1)
  expect(warn).not.toHaveBeenCalled()

  // The history changes without a push, so the open watch does not learn of rows 11 and 12. The
  // reload brings them, and both are counted as missed.
  page.chat.history = numbers(1, 12)
  page.recheck()
  await page.settle()
  expect(page.keys()).toEqual(numbers(1, 12))
  expect(warn).toHaveBeenCalledWith('[Лента] chat: подписка не донесла строк: 2')
})

it.each([
  ['the chat is opened from outside', 'recheck'],
  ['older rows were still being loaded', 'growTimelineWindow'],
] as const)('finishes a jump that is under way when %s', async (_, interrupt) => {
  const page = await shownChat(numbers(1, 1000))
  page.state.chatViewLanes.setNearBottom(CHAT, true)
  const isTarget = ({ around }: TimelineWindow) => around === idOf(500)
  const jump = page.waitForWindowAnswer(page.anchorTimelineWindow(idOf(500)), 3000, isTarget)
  // The jump has no rows yet. `recheck` repeats it with its kind and waiters kept, and growing
  // returns the present number without a request. Treated as a plain follow-up, it would be judged
  // by the scroll position at the bottom.
  page[interrupt]()
  await page.settle()
  expect(page.keys()).toContain(500)
  await expect(jump).resolves.toBe('answered')
})
