/*
 * Checks the sender's two delays on a fake clock, with `send` replaced so that neither a database
 * nor a chat is needed.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { VaultServiceDeps } from './deps'
import { SnapshotSender } from './snapshot-sender'

afterEach(() => {
  vi.useRealTimers()
})

it('sends one snapshot within minutes for small changes, and at once for a new key', () => {
  vi.useFakeTimers()
  const sender = new SnapshotSender({} as VaultServiceDeps, async () => {})
  const send = vi.spyOn(sender, 'send').mockResolvedValue()
  sender.sendLater()
  vi.advanceTimersByTime(200_000)
  sender.sendLater()
  expect(send).not.toHaveBeenCalled()
  // 200,000 + 100,000 ms make five minutes from the first call, so the second call did not restart
  // the wait.
  vi.advanceTimersByTime(100_000)
  expect(send).toHaveBeenCalledOnce()

  sender.sendLater()
  sender.sendSoon()
  sender.sendLater()
  vi.advanceTimersByTime(1000)
  expect(send).toHaveBeenCalledTimes(2)
  // `sendSoon` replaced the long timer, so nothing is left to fire.
  vi.advanceTimersByTime(600_000)
  expect(send).toHaveBeenCalledTimes(2)
})
