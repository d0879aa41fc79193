/*
 * Runs untilMembership under fake timers through its outcomes: a result after repeated checks,
 * null on timeout and a rejected check.
 */
import { expect, test, vi } from 'vitest'
import { emitMembershipChanged, untilMembership } from './membership-changed'

test('untilMembership re-checks on each change to its chat, and resolves to null on timeout', async () => {
  vi.useFakeTimers()
  const answers = [null, null, 'seated']
  const check = vi.fn(async () => answers.shift() ?? null)
  const waiting = untilMembership(check, 1000, 'tea')
  // Advancing by zero lets pending promises run, so the first check has finished and the loop is
  // waiting before any change is emitted.
  await vi.advanceTimersByTimeAsync(0)
  emitMembershipChanged('coffee')
  await vi.advanceTimersByTimeAsync(0)
  expect(check).toHaveBeenCalledTimes(1)
  // Two changes in quick succession cause only one more check.
  emitMembershipChanged('tea')
  emitMembershipChanged('tea')
  await vi.advanceTimersByTimeAsync(0)
  // The third answer in the queue ends the wait.
  emitMembershipChanged('tea')
  expect(await waiting).toBe('seated')

  const inVain = untilMembership(async () => null, 1000)
  await vi.advanceTimersByTimeAsync(1000)
  expect(await inVain).toBeNull()
  await expect(untilMembership(() => Promise.reject(new Error('gone')), 1000)).rejects.toThrow()
  // A rejected check must clear its timeout too.
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})
