import { expect, it } from 'vitest'
import { groupOf, untilQuiet } from '@test/support/chat/group'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import type { TransportEnvelope } from '@/protocol/types'

it('does not bring an invited member back from a removal that he has not heard of', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'], {
    encryptionMode: 'basic',
    inviteMode: 'closed',
  })
  const [anna, boris] = all
  relay.rule({ client: 'boris', type: 'envelope' }, 'drop')
  await anna.service.removeParticipant(chat, boris.did)
  await anna.service.setChatInviteMode(chat, 'open')
  const [opening] = await anna.db.eventsOfTypes(chat, ['AC'])
  const envelope = JSON.parse(opening!.envelope) as TransportEnvelope
  await boris.db.chatKeys.bulkPut(await anna.db.chatKeys.toArray())
  boris.service.keys.chatKeys.invalidateChat(chat)
  await boris.service.ingestTransport(envelope, 'live')
  await until(async () => expect((await boris.db.chats.get(chat))?.inviteMode).toBe('open'))

  await untilQuiet(relay)
  expect(await boris.db.eventsOfTypes(chat, ['J'])).toHaveLength(2)
})
