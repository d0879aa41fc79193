import { expect, it, vi } from 'vitest'
import { until } from '../support/until'
import { page } from 'vitest/browser'
import { openTimelinePage } from './support/timeline-page'

const sentinel = page.getByTestId('scroll-sentinel-top')

/** A chat whose older events are on the device, but were never made into rows. */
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
  await chat.db.rawEvents.bulkPut([event('m1', 1000, true), event('waiting', 500, false)])
  await chat.open()
  await until(() => expect(chat.inView()).toContain(5))
  return chat
}

it('makes rows of what is stored, however few rows there are', async () => {
  const older = [0, -1, -2]
  const materialize = vi.fn(async () => {
    const chat = await opened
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

it('asks once for what does not come, and again when something has changed', async () => {
  const materialize = vi.fn(async () => 0)
  const chat = await openWaitingHistory(materialize)
  await until(() => expect(materialize).toHaveBeenCalledOnce())
  await new Promise((resolve) => setTimeout(resolve, 700))
  expect(materialize).toHaveBeenCalledOnce()
  await chat.arrive(1)
  await until(() => expect(materialize).toHaveBeenCalledTimes(2))
})
