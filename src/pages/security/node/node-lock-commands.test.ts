/*
 * Checks that a lock command answered with "not_connected" leads to exactly one toast, and that
 * its words speak of an unreachable node, not of a refusal.
 */
import { expect, it, vi } from 'vitest'
import { showOutcome } from '@/shell/dialogs/toast'
import { nodeLockCommands } from './node-lock-commands'

vi.mock('@/shell/dialogs/toast', () => ({ showOutcome: vi.fn<() => void>() }))

it('does not say that the node refused if it was out of reach', async () => {
  const command = async () => ({ ok: false, code: 'not_connected' }) as const
  await nodeLockCommands({ command }).lockNow()
  const words = 'The node cannot be reached now. Try again in a moment.'
  expect(showOutcome).toHaveBeenCalledExactlyOnceWith('danger', words)
})
