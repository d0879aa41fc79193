import { expect, it, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { finishJoin } from './finish-joins'

async function twoPeople() {
  const relay = await testRelay()
  const [anna, boris] = [
    await ChatClient.named('anna', relay),
    await ChatClient.named('boris', relay),
  ]
  return { relay, anna, boris, tea: await anna.create() }
}

it.each([
  ['when the app is started again, even if no chat is opened', false],
  ['once the keys are unlocked', true],
])('finishes an interrupted join %s', async (_, isLocked) => {
  const { relay, anna, boris, tea } = await twoPeople()
  const introduced = vi.spyOn(boris.service, 'ensureIntroduced').mockResolvedValueOnce()
  await anna.admit(boris, tea)
  expect(introduced).toHaveBeenCalledOnce()

  const unlock = isLocked && (await boris.lockKeys())
  if (!unlock) boris.fuse.blow()
  await boris.tab('boris again', relay)
  if (unlock) await unlock()
  await until(async () => expect(await anna.members(tea)).toHaveLength(2))
})

it('does not take a departure for an interrupted join while another tab is still recording it', async () => {
  const { anna, boris, tea } = await twoPeople()
  await anna.admit(boris, tea)
  await until(async () => expect(await boris.members(tea)).toHaveLength(2))
  await boris.service.leaveChat(tea)
  // The seat closes first, and the chat's row is marked a moment later.
  await boris.db.chats.update(tea, { participation: undefined })
  const introduced = vi.spyOn(boris.service.keys.coldKeys, 'proveOwnership')
  await finishJoin(boris.service, tea, boris.avatar.id)
  expect(introduced).not.toHaveBeenCalled()
})
