/*
 * Drives `SendingRows` through its public calls, moving a fake clock to see when rows expire and
 * holding an ending back until its release.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { SendingRows } from './sending-rows'

test("keeps a chat's rows until all have ended, and a failed one longer", () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const sending = new SendingRows()
  const accept = (id: string) => sending.accept([{ id, chatId: 'chat', name: id, size: 10 }])
  const idsAfter = (ms: number) => {
    vi.advanceTimersByTime(ms)
    return sending.rows('chat').map(({ id }) => id)
  }

  accept('a')
  sending.finish('a')
  // Accepting another file in the chat cancels the expiry already set for `a`.
  accept('b')
  // The late, lower count of 4 is ignored, so the row stays at 6.
  for (const bytes of [6, 4]) sending.progress('b', bytes)
  expect(idsAfter(60_000)).toEqual(['a', 'b'])
  expect(sending.rows()[1]).toMatchObject({ bytesSealed: 6 })

  // The file was announced, but the message that carries it failed.
  sending.finish('b')
  sending.fail('b', 'no key')
  expect(idsAfter(1_500)).toEqual(['b'])
  // 1,500 + 13,500 ms reaches the 15,000 ms for which a failed row is kept.
  expect(idsAfter(13_500)).toEqual([])
})

test('keeps a deferred row unfinished until it is released, and then shows its last ending', () => {
  const sending = new SendingRows()
  sending.accept([{ id: 'last', chatId: 'tea', name: 'a.txt', size: 1 }])
  const release = sending.deferEnd('last')
  sending.announcing('last')
  sending.finish('last')
  // Replaces the held "done" ending, so the release applies only this one.
  sending.fail('last', 'The message was not stored')
  expect(sending.rows()).toMatchObject([{ phase: 'announcing' }])
  release()
  expect(sending.rows()).toMatchObject([{ phase: 'failed', error: 'The message was not stored' }])
})
