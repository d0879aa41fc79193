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

it('expects an answer to a call in a channel only from its authors', async () => {
  const creation = { chatType: 'channel', encryptionMode: 'basic', inviteMode: 'open' } as const
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris', 'clara'], creation)
  const [anna, boris, clara] = all
  await anna.service.announceInvitee(chat, { inviteeDid: boris.did, role: 'admin' })
  const peersOf = ({ service }: typeof anna) => createCallDeps(service).getChatPeers(chat)
  await until(async () => expect(await peersOf(anna)).toEqual([boris.did]))
  await until(async () => expect(await peersOf(boris)).toEqual([anna.did]))
  await until(async () => expect(await peersOf(clara)).toEqual([anna.did, boris.did]))
})
