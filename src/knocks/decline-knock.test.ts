/*
 * Checks that an answer given on one device of an account reaches the other. `declineOnPhone` puts
 * the same knock on the phone and the laptop, declines it on the phone through the command, and
 * waits until the laptop has dropped it from its list and marked its row. The tests vary what
 * surrounds that: the kind of knock, locked keys, a chat entered later, and a chat that is already
 * on the account's list.
 */
import { beforeEach, expect, it } from 'vitest'
import { AccountDevice } from '@test/support/chat/account-device'
import { ChatClient } from '@test/support/chat/chat-client'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'
import { sleep } from '@/base/sleep'
import type { KnockEntry } from '@/client/contract/types'
import {
  buildDirectRefused,
  buildDirectRequest,
  type DirectRefused,
  type DirectRequest,
} from '@/protocol/contact/knock-messages'
import { storeKnock } from './inbox/knock-rows'

beforeEach(useVirtualTime)

/** Sets up two devices of one account. */
async function twoDevices() {
  const relay = await testRelay()
  const phone = await AccountDevice.named('phone', relay)
  return { relay, phone, laptop: await phone.device('laptop', relay) }
}

const requestFor = (chatId: string) => {
  const invite = { chatId, chatName: 'Tea', metaKey: 'm', contentKey: 'c' }
  return buildDirectRequest({
    invite: { ...invite, inviteToken: 't', encryptionMode: 'enhanced' },
  })
}

/** Brings a knock to both devices, declines it on the phone, and waits for the laptop. */
async function declineOnPhone(
  [phone, laptop]: [AccountDevice, AccountDevice],
  {
    chatId,
    senderDid,
    content = requestFor(chatId),
  }: { chatId: string; senderDid: string; content?: DirectRequest | DirectRefused },
): Promise<void> {
  const knock = {
    id: 'sig:1',
    mailboxChatId: 'mailbox',
    senderDid,
    senderHotPublicKey: 'hot',
    kind: content.kind,
    content,
    receivedAt: new Date(),
  }
  // Both rows share one id, so the laptop's row can be looked up by the id that the phone
  // declined.
  for (const { client } of [phone, laptop]) await storeKnock(client.db, knock)
  let shown: readonly KnockEntry[] = []
  laptop.contract.watch('knocks', {}, ({ knocks }) => (shown = knocks))
  // The laptop must have shown the knock first. Otherwise the empty list awaited below would match
  // before anything was declined.
  await until(() => expect(shown).toHaveLength(1))

  await phone.command('knock.decline', { id: knock.id })
  await until(() => expect(shown).toEqual([]))
  // A list without the knock does not tell how it was answered, so the stored status is checked
  // too.
  await until(async () =>
    expect(await laptop.client.db.knocks.get(knock.id)).toMatchObject({ status: 'declined' }),
  )
}

it("declines a request on the account's other device too", async () => {
  const { phone, laptop } = await twoDevices()
  const chatId = 'dev:anna:1'
  await declineOnPhone([phone, laptop], { chatId, senderDid: 'did:anna' })
  // Hearing of the decline must not leave a row for the declined chat on the laptop.
  expect(await laptop.client.db.chats.get(chatId)).toBeUndefined()
})

it("dismisses a refusal on the account's other device too", async () => {
  const { phone, laptop } = await twoDevices()
  const chatId = await phone.client.create({ chatType: 'direct', targetDid: 'did:anna' })
  await until(async () =>
    expect(await laptop.client.db.chats.get(chatId)).toMatchObject({ type: 'direct' }),
  )
  const content = buildDirectRefused('blocked')
  await declineOnPhone([phone, laptop], { chatId, senderDid: 'did:anna', content })
})

it('declines a request on the other device once the keys are unlocked', async () => {
  const { phone, laptop } = await twoDevices()
  const unlock = await phone.client.lockKeys()
  // Not awaited yet, because the laptop cannot hear of the decline until the keys are unlocked
  // further down.
  const declined = declineOnPhone([phone, laptop], { chatId: 'dev:anna:1', senderDid: 'did:anna' })
  await sleep(5000)
  await unlock()
  await declined
})

it('counts the request as accepted on both devices once the user has entered the chat after all', async () => {
  const { relay, phone, laptop } = await twoDevices()
  const anna = await ChatClient.named('anna', relay)
  const chatId = await anna.create({ chatType: 'direct', targetDid: phone.client.did })
  await declineOnPhone([phone, laptop], { chatId, senderDid: anna.did })
  // Anna lets the account into the chat although her request was declined, which has to turn the
  // declined rows into accepted ones.
  await anna.admit(phone.client, chatId)
  // Otherwise the next request would be hidden there if the user deleted the chat and the person asked them back.
  await until(async () =>
    expect(await laptop.client.db.knocks.toArray()).toMatchObject([{ status: 'accepted' }]),
  )
})

it("declines on both devices to let somebody back into a direct chat, and keeps the chat on the account's list", async () => {
  const { relay, phone, laptop } = await twoDevices()
  const anna = await ChatClient.named('anna', relay)
  const chatId = await phone.client.create({ chatType: 'direct', targetDid: anna.did })
  await phone.client.admit(anna, chatId)
  await anna.service.leaveChat(chatId)
  for (const { client } of [phone, laptop])
    await until(async () => {
      // Both devices must know that Anna has left before her knock arrives, so that it is a
      // request to come back.
      const seat = await client.db.getIntroductionByDid(chatId, anna.did)
      expect(seat).toMatchObject({ isActive: false })
    })
  const recordOf = async () =>
    (await phone.values('chats')).find(({ key }) => key === `chat:${chatId}`)
  const record = await recordOf()
  // Without this check, a record missing both before and after would compare as equal.
  expect(record).toBeDefined()
  await declineOnPhone([phone, laptop], { chatId, senderDid: anna.did })
  expect(await recordOf()).toEqual(record)
})
