import { beforeEach, expect, it } from 'vitest'
import { AccountDevice } from '@test/support/chat/account-device'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'
import type { KnockEntry } from '@/client/contract/types'
import { buildDirectRequest } from '@/protocol/contact/knock-messages'
import { storeKnock } from './inbox/knock-rows'

beforeEach(useVirtualTime)

it("declines a request on the account's other device too", async () => {
  const relay = await testRelay()
  const phone = await AccountDevice.named('phone', relay)
  const laptop = await phone.device('laptop', relay)
  const invite = { chatId: 'dev:anna:1', chatName: 'Tea', metaKey: 'm', contentKey: 'c' }
  const content = buildDirectRequest({
    invite: { ...invite, inviteToken: 't', encryptionMode: 'enhanced' },
  })
  const knock = {
    id: 'sig:1',
    mailboxChatId: 'mailbox',
    senderDid: 'did:anna',
    senderHotPublicKey: 'hot',
    kind: content.kind,
    content,
    receivedAt: new Date(),
  }
  for (const { client } of [phone, laptop]) await storeKnock(client.db, knock)
  let shown: readonly KnockEntry[] = []
  laptop.contract.watch('knocks', {}, ({ knocks }) => (shown = knocks))
  await until(() => expect(shown).toHaveLength(1))

  await phone.command('knock.decline', { id: knock.id })
  await until(() => expect(shown).toEqual([]))
  await until(async () =>
    expect(await laptop.client.db.knocks.get(knock.id)).toMatchObject({ status: 'declined' }),
  )
  expect(await laptop.client.db.chats.get(invite.chatId)).toBeUndefined()
})
