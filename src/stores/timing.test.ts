import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sleep } from '@/base/sleep'
import {
  chatOpenMarks,
  chatOpenSummary,
  finishChatOpenTiming,
  markChatOpenPhase,
  startChatOpenTiming,
  WaitExpired,
  waitWithin,
} from './timing'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('summarizes the time taken to reach each phase of opening a chat', () => {
  startChatOpenTiming('tea')
  for (const [ms, phase] of [
    [3, 'focus'],
    [38, 'cursor'],
  ] as const) {
    vi.advanceTimersByTime(ms)
    markChatOpenPhase('tea', phase)
  }
  vi.advanceTimersByTime(189)
  finishChatOpenTiming('tea', 'settled')
  finishChatOpenTiming('tea', 'again')
  expect(chatOpenSummary('tea')).toBe('focus 3 мс -> cursor 41 мс -> settled 230 мс (всего 230 мс)')
  expect(chatOpenSummary('work')).toBe('')
})

it('keeps at most eight chats and 64 marks per chat', () => {
  for (const chat of ['1', '2', '3', '4', '5', '6', '7', '8']) startChatOpenTiming(chat)
  startChatOpenTiming('1')
  for (let mark = 0; mark < 70; mark++) markChatOpenPhase('8', 'again')
  startChatOpenTiming('9')
  markChatOpenPhase('1', 'late')
  expect([chatOpenMarks('1'), chatOpenMarks('8').length]).toEqual([[], 64])
})

it('waitWithin rejects at the limit, and otherwise settles like the promise', async () => {
  const late = sleep(2500)
  const wait = expect(waitWithin(late, 2000, 'files')).rejects.toEqual(
    new WaitExpired('files', 2000),
  )
  await vi.advanceTimersByTimeAsync(2000)
  await wait
  await expect(waitWithin(Promise.resolve(7), 2000, 'files')).resolves.toBe(7)
  // oxlint-disable-next-line prefer-promise-reject-errors -- whatever is thrown becomes an error
  await expect(waitWithin(Promise.reject('no'), 2000, 'files')).rejects.toThrow('no')
})
