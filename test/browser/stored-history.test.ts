/*
 * Checks how the timeline asks for older events that are logged but have no rows.
 * `openWaitingHistory` prepares five messages and one such event, and the `materialize` callback
 * of each test plays the part that turns events into rows. One test delivers rows, the other
 * answers zero and counts the calls.
 */
import { expect, it, vi } from 'vitest'
import { sleep } from '@/base/sleep'
import { until } from '../support/until'
import { page } from 'vitest/browser'
import { openTimelinePage } from './support/timeline-page'

const sentinel = page.getByTestId('scroll-sentinel-top')

/** Opens a chat whose older events are in the event log but have no timeline rows yet. */
async function openWaitingHistory(materialize: (before: string) => Promise<number>) {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  const chat = await openTimelinePage({ messages: 5, materialize })
  const event = (id: string, timestamp: number, materialized: boolean) => ({
    id,
    chatId: chat.message(1).chatId,
    streamType: 'messages' as const,
    envelopeType: 'M',
    timestamp,
    wallClockTime: new Date(),
    envelope: '{}',
    chunkId: '',
    materialized,
  })
  // The waiting event is older than `m1`, 500 against 1000, so it lies before the first row and
  // the load has to start from `m1`.
  await chat.db.rawEvents.bulkPut([event('m1', 1000, true), event('waiting', 500, false)])
  await chat.open()
  await until(() => expect(chat.inView()).toContain(5))
  return chat
}

it('builds rows from stored older events even when the timeline is short', async () => {
  const older = [0, -1, -2]
  const materialize = vi.fn(async () => {
    // `opened` is assigned below, before this callback reads it. Opening must not wait for the
    // load, or each would wait for the other forever.
    const chat = await opened
    // The rows are stored before the event is marked as done. Messages 0, -1 and -2 get earlier
    // times than message 1, so they sort above it.
    await chat.db.persistMessages(older.map((number) => ({ message: chat.message(number) })))
    await chat.db.rawEvents.update('waiting', { materialized: true })
    return older.length
  })
  const opened = openWaitingHistory(materialize)
  const chat = await opened
  await until(() => expect(chat.numbers()).toEqual([-2, -1, 0, 1, 2, 3, 4, 5]))
  expect(materialize.mock.calls).toEqual([['m1']])
  await expect.element(sentinel).not.toBeInTheDocument()
})

it('does not retry a history load that returned nothing until the list changes', async () => {
  // Each call of `materialize` puts its own resolver here, so the test decides when the load ends
  // and with how many rows.
  let answer = (_rows: number) => {}
  const materialize = vi.fn(() => new Promise<number>((resolve) => (answer = resolve)))
  const chat = await openWaitingHistory(materialize)
  const expectBusy = (isBusy: boolean) =>
    expect.element(chat.scroller()).toHaveAttribute('aria-busy', `${isBusy}`)
  await until(() => expect(materialize).toHaveBeenCalledOnce())
  // A list change during the load would not start another one, so the load has to end first.
  await expectBusy(true)
  answer(0)
  await expectBusy(false)
  // Leaves time for an unwanted retry to show up before the calls are counted again.
  await sleep(700)
  expect(materialize).toHaveBeenCalledOnce()
  await chat.arrive(1)
  await until(() => expect(materialize).toHaveBeenCalledTimes(2))
})
