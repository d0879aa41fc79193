/*
 * Tests `ReadMarks` and `ReceiptQueue` on fake timers, with stub functions in place of the
 * commands they send. `reader` and `queue` each build one object under test along with a log of
 * what it sent, and most assertions compare that log. Time stands still unless a test advances it,
 * so a test must advance the timers before an answer or a delayed flush takes effect.
 */
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { sleep } from '@/base/sleep'
import type { CommandAnswer } from '@/client/contract/types'
import { MemoryStorage } from '@test/support/memory-storage'
import { ReadMarks, type ReadMarksDeps } from './read-marks'
import { RECEIPT_FLUSH_MS, RECEIPT_RETRY_MS, ReceiptQueue } from './receipt-queue'

const refused = (code: 'timeout' | 'not-ready' | 'denied'): CommandAnswer<never> => ({
  ok: false,
  code,
  message: '',
})

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'info').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * Advancing by zero still lets pending promise callbacks run, so an answered read is processed
 * without time passing.
 */
const flushed = () => vi.advanceTimersByTimeAsync(0)

describe('read marks', () => {
  function reader() {
    const late = undefined as ReturnType<ReadMarksDeps['cursors']['lateMessages']>
    // The stubs below read this object at call time, so a test can change it after `marks` was
    // built.
    const view = { onScreen: true, covered: false, openedAt: 1, cursor: 0, late, unread: 1 }
    const asked: number[] = []
    const answer = vi.fn(async (until: number): Promise<CommandAnswer<{ readAt: number }>> => ({
      ok: true,
      value: { readAt: until },
    }))
    // The mark is logged synchronously, before the answer, so `asked` can be checked without
    // waiting.
    const read = vi.fn<ReadMarksDeps['read']>(({ until }) => {
      asked.push(until)
      return answer(until)
    })
    const marks = new ReadMarks({
      lanes: { isOnScreen: () => view.onScreen, isCovered: () => view.covered },
      cursors: {
        position: () => view.cursor,
        lateMessages: () => view.late,
        getOpenedAt: () => view.openedAt,
      },
      listedMark: () => undefined,
      unreadCount: () => view.unread,
      read,
    })
    return {
      view,
      asked,
      read,
      answer,
      marks,
      see: (mark: number) => marks.markReadUpTo('tea', mark, ''),
    }
  }

  it('sends each position once, and only while the chat is visible', async () => {
    const { view, asked, marks, see } = reader()
    // Each case breaks a single condition, and `before` restores it, so that no obstacle hides
    // another.
    for (const hidden of [{ onScreen: false }, { covered: true }, { openedAt: 0 }]) {
      const before = { ...view }
      Object.assign(view, hidden)
      see(100)
      Object.assign(view, before)
    }
    expect(asked).toEqual([])
    see(100)
    // The first 100 is still in flight here. After the answer, 100 and 90 are not above the
    // confirmed position and are dropped.
    see(100)
    await flushed()
    for (const mark of [100, 90]) see(mark)
    expect([asked, marks.markFor('tea')]).toEqual([[100], 100])
    // The stored position alone is enough to make 200 obsolete.
    view.cursor = 300
    see(200)
    expect(asked).toEqual([100])
  })

  it('sends the highest mark that arrived while another was in flight', async () => {
    const { asked, see } = reader()
    // 100 leaves at once. 110 and then 120 replace the pending mark, so only 120 follows after the
    // answer.
    for (const mark of [100, 110, 120]) see(mark)
    await flushed()
    expect(asked).toEqual([100, 120])
  })

  it('does not resend a mark when the stored position comes back lower', async () => {
    const { asked, answer, marks, see } = reader()
    // The answer confirms just 50, so the second 100 is stopped by the settled mark, not by the
    // confirmed one.
    answer.mockResolvedValue({ ok: true, value: { readAt: 50 } })
    see(100)
    await flushed()
    marks.flushAll()
    see(100)
    await flushed()
    expect(asked).toEqual([100])
  })

  it('moves on once the last message that came late was seen, although later ones are read', async () => {
    const { view, asked, marks, see } = reader()
    // The position 100 is below `readAt` 101, so the late range counts as unread and the mark
    // falls to 40 - 1 = 39.
    Object.assign(view, { cursor: 100, late: { from: 40, to: 60, readAt: 101 } })
    expect(marks.markFor('tea')).toBe(39)
    // The late messages have been deleted.
    view.unread = 0
    expect(marks.markFor('tea')).toBe(100)
    // 40 does not reach the end of the late range, 60, so it stays 40 and is dropped as lower than
    // 100. 60 does reach it and is raised to 101.
    see(40)
    expect(asked).toEqual([])
    see(60)
    await flushed()
    expect([asked, marks.markFor('tea')]).toEqual([[101], 101])
  })

  it('also counts late messages as read that are seen while the mark for others is in flight', async () => {
    const { view, read, marks } = reader()
    Object.assign(view, { cursor: 100, late: { from: 40, to: 60, readAt: 101 } })
    // The first call sends 101. The second names more messages while that is in flight, so 102 is
    // queued to carry them. The third names no more than the second and adds nothing.
    for (const seen of [['a'], ['a', 'b'], ['a', 'b']]) marks.markReadUpTo('tea', 50, '', seen)
    await flushed()
    expect(read.mock.calls.map(([{ lateRead }]) => lateRead)).toEqual([['a'], ['a', 'b']])
  })

  it('retries a refused mark on the next flush', async () => {
    const { asked, answer, marks, see } = reader()
    // A refusal leaves the mark pending, so the first `flushAll` resends it. Once accepted, it is
    // gone, and the second sends nothing.
    answer.mockResolvedValueOnce(refused('timeout'))
    see(100)
    await flushed()
    marks.flushAll()
    await flushed()
    marks.flushAll()
    expect(asked).toEqual([100, 100])
  })

  it('clamps a future mark to now, so that later messages stay unread', async () => {
    const { asked, see } = reader()
    const now = Date.now() * 1000
    // The mark lies one hour ahead, in microseconds.
    see(now + 3_600_000_000)
    expect(asked[0]! - now).toBeLessThan(500_000)
  })
})

describe('read receipts', () => {
  function queue(...answers: CommandAnswer[]) {
    const sent: (readonly string[])[] = []
    // A batch is logged when it is sent and stays in flight for 10 ms. Once the given answers run
    // out, every batch is accepted.
    const receipts = new ReceiptQueue(async ({ messages }) => {
      sent.push(messages)
      await sleep(10)
      return answers.shift() ?? { ok: true, value: {} }
    })
    return { sent, receipts }
  }

  it('batches receipts, and sends a full batch immediately', async () => {
    const { sent, receipts } = queue()
    for (const id of ['a', 'b', 'a']) receipts.add('tea', id)
    await vi.advanceTimersByTimeAsync(RECEIPT_FLUSH_MS - 1)
    expect(sent).toEqual([])
    await vi.advanceTimersByTimeAsync(1)
    expect(sent).toEqual([['a', 'b']])
    // The first batch must be answered before this, because a chat with a batch in flight sends no
    // other.
    await vi.advanceTimersByTimeAsync(10)
    for (let id = 0; id < 50; id++) receipts.add('tea', `${id}`)
    expect(sent[1]).toHaveLength(50)

    // This message is seen while the batch is in flight.
    receipts.add('tea', 'late')
    await vi.advanceTimersByTimeAsync(RECEIPT_FLUSH_MS + 10)
    expect(sent[2]).toEqual(['late'])
  })

  it('retries receipts after "not-ready", and drops them after any other refusal', async () => {
    const { sent, receipts } = queue(refused('not-ready'), refused('denied'))
    receipts.add('tea', 'a')
    await vi.advanceTimersByTimeAsync(RECEIPT_FLUSH_MS + 10)
    // 'b' is only queued, yet the retry sends it together with the held 'a'.
    receipts.add('tea', 'b')
    receipts.retryHeld()
    await vi.advanceTimersByTimeAsync(10)
    receipts.retryHeld()
    expect(sent).toEqual([['a'], ['a', 'b']])
  })

  it('retries receipts after a while, even if nothing changes', async () => {
    const { sent, receipts } = queue(refused('not-ready'), refused('not-ready'))
    receipts.add('tea', 'a')
    // The third attempt is accepted, and the remaining time shows that no fourth follows.
    await vi.advanceTimersByTimeAsync(RECEIPT_FLUSH_MS + 3 * (RECEIPT_RETRY_MS + 10))
    expect(sent).toEqual([['a'], ['a'], ['a']])
  })

  // Must run before a queue is created, because the constructor reads the storage and listens to
  // the document.
  function stubPage() {
    const page = Object.assign(new EventTarget(), { hidden: false })
    vi.stubGlobal('document', page)
    vi.stubGlobal('localStorage', new MemoryStorage())
    onTestFinished(() => void vi.unstubAllGlobals())
    return page
  }

  it('sends on the next page what was seen just before this one was closed', async () => {
    const page = stubPage()
    const { sent, receipts } = queue(refused('timeout'), refused('not-ready'))
    // The keys stay locked for longer than a command may take.
    receipts.add('work', 'locked')
    await vi.advanceTimersByTimeAsync(RECEIPT_FLUSH_MS + 10)
    receipts.add('tea', 'a')
    await vi.advanceTimersByTimeAsync(RECEIPT_FLUSH_MS)
    receipts.add('tea', 'b')
    page.hidden = true
    page.dispatchEvent(new Event('visibilitychange'))
    expect(sent).toEqual([['locked'], ['a']])

    const next = queue()
    next.receipts.retryHeld()
    // Queued receipts are saved before those in flight, hence 'b' before 'a'. The timed-out
    // 'locked' comes last.
    expect(next.sent).toEqual([['b', 'a'], ['locked']])
    expect(localStorage).toHaveLength(0)
  })

  it('sends on the next page what was seen in two tabs that were closed', async () => {
    const page = stubPage()
    // Each queue saves under its own key, and the next one merges both lists.
    for (const id of ['a', 'b']) queue().receipts.add('tea', id)
    page.hidden = true
    page.dispatchEvent(new Event('visibilitychange'))

    const next = queue()
    next.receipts.retryHeld()
    expect(next.sent).toEqual([['a', 'b']])
    expect(localStorage).toHaveLength(0)
  })
})
