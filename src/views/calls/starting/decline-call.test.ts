/*
 * Checks that declineCall waits for the password prompt and then declines only the call that rang
 * when it began, even if the keys stay locked.
 */
import { expect, test } from 'vitest'
import { askForPassword } from '@/shell/unlock-prompt'
import { type Calls, callStorePorts } from '@/stores/calls'
import { declineCall } from './decline-call'

test.each([
  ['declines once the keys are unlocked', true, 'first', ['unlocked']],
  ['declines on this device while the keys stay locked', false, 'first', ['locked']],
  ['does not decline another call that rings by then', true, 'second', []],
])('%s', async (_, isUnlocked, cidAfterwards, expected) => {
  const declined: string[] = []
  let cid = 'first'
  const calls: Partial<Calls> = {
    viewFor: () => ({ cid }) as ReturnType<Calls['viewFor']>,
    decline: async () => void declined.push(askForPassword.value ? 'locked' : 'unlocked'),
  }
  callStorePorts.fill({ calls: calls as Calls })
  // The call id changes while the prompt is open. With 'second', it no longer matches the id read
  // before, so nothing is declined.
  askForPassword.value = async () => {
    cid = cidAfterwards
    if (isUnlocked) askForPassword.value = undefined
  }
  await declineCall('tea')
  expect(declined).toEqual(expected)
  askForPassword.value = undefined
})
