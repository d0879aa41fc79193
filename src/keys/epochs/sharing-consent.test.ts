/*
 * Runs the consent check through its outcomes: no asker, an asker that agrees, one that refuses,
 * and a policy that requires no question.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { setKeySharingPolicy } from './key-sharing'
import { keySharingConfirmed, resetKeySharingAsker, setKeySharingAsker } from './sharing-consent'

afterEach(() => {
  resetKeySharingAsker()
  setKeySharingPolicy(() => true)
})

it('shares a chat key only after the user confirms, if confirmation is enabled', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const confirmed = () => keySharingConfirmed('invite', 'tea')
  expect(await confirmed()).toBe(false)
  expect(warn).toHaveBeenCalledOnce()
  const ask = vi.fn(async () => true)
  setKeySharingAsker(ask)
  expect(await confirmed()).toBe(true)
  expect(ask).toHaveBeenCalledWith('invite', 'tea')
  ask.mockResolvedValue(false)
  expect(await confirmed()).toBe(false)
  // The asker still answers false here, so a true result shows that the policy is consulted first.
  setKeySharingPolicy(() => false)
  expect(await confirmed()).toBe(true)
})
