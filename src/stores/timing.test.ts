/*
 * Checks the timer of chat openings under fake timers, so that elapsed times are exact. One test
 * follows a single opening to its summary, the other overruns both limits.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import {
  chatOpenMarks,
  chatOpenSummary,
  finishChatOpenTiming,
  markChatOpenPhase,
  startChatOpenTiming,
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
  // The times add up: 3, then 3 + 38 = 41, then 41 + 189 = 230.
  vi.advanceTimersByTime(189)
  finishChatOpenTiming('tea', 'settled')
  finishChatOpenTiming('tea', 'again')
  expect(chatOpenSummary('tea')).toBe('focus 3 мс -> cursor 41 мс -> settled 230 мс (всего 230 мс)')
  expect(chatOpenSummary('work')).toBe('')
})

it('keeps at most eight chats and 64 marks per chat', () => {
  for (const chat of ['1', '2', '3', '4', '5', '6', '7', '8']) startChatOpenTiming(chat)
  // A restart does not move '1' from its place as the oldest, so '9' pushes it out.
  startChatOpenTiming('1')
  for (let mark = 0; mark < 70; mark++) markChatOpenPhase('8', 'again')
  startChatOpenTiming('9')
  markChatOpenPhase('1', 'late')
  expect([chatOpenMarks('1'), chatOpenMarks('8').length]).toEqual([[], 64])
})
