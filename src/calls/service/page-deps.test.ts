import { expect, it } from 'vitest'
import { groupOf } from '@test/support/chat/group'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { createCallDeps } from './page-deps'

it('expects no answer to a call from somebody who was invited and has not come', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'])
  const [anna, boris] = all
  await anna.service.announceInvitee(chat, { inviteeDid: 'did:kiv:guest' })
  const calls = createCallDeps(anna.service)
  expect(await calls.getChatPeers(chat)).toEqual([boris.did])
  await boris.service.leaveChat(chat)
  await until(() => expect(calls.hasPeers(chat)).toBe(false))
})
