/*
 * Boris creates a direct chat with Anna and leaves it, Anna knocks to offer it again, and he
 * accepts, either directly or after declining first. The outcome is read from the `chats` values
 * of his account: `chat:` marks the chat as listed, and `return:` marks a declined return.
 */
import { expect, it } from 'vitest'
import { AccountDevice } from '@test/support/chat/account-device'
import { ChatClient } from '@test/support/chat/chat-client'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'
import { sleep } from '@/base/sleep'
import { acceptLastOfferOf } from './accept-knock'
import { knockDirectInWindow } from './direct/knock-direct-in-window'
import { pendingKnocks } from './inbox/knock-rows'

it.each([
  ['', false],
  [', also if they had declined that first', true],
])(
  'tells the other devices that the user is back in a direct chat which they had left%s',
  async (_, isDeclined) => {
    useVirtualTime()
    const relay = await testRelay()
    const phone = await AccountDevice.named('boris', relay)
    const { client } = phone
    const anna = await (await ChatClient.named('anna', relay)).openMailbox(relay)
    const chat = await client.create({ chatType: 'direct', targetDid: anna.did })
    await client.admit(anna, chat)
    await phone.command('chat.leave', { chat })
    const hasRecord = async (record: string) =>
      (await phone.values('chats')).some(({ key }) => key === record)
    const isListed = () => hasRecord(`chat:${chat}`)
    const countsAsDeclined = () => hasRecord(`return:${chat}`)
    // Wait for the record to go first, or the last check for it could pass on the old one.
    await until(async () => expect(await isListed()).toBe(false))
    await sleep(5000)

    await knockDirectInWindow(anna.service, {
      to: client.did,
      chat,
      name: 'Boris',
      confirmed: true,
    })
    // The list is empty until the knock arrives, so reading the id throws and is tried again.
    const id = await until(async () => (await pendingKnocks(client.db))[0]!.id)
    if (isDeclined) {
      await phone.command('knock.decline', { id })
      await until(async () => expect(await countsAsDeclined()).toBe(true))
      // `acceptKnock` refuses a knock that is no longer pending, whereas this also considers
      // declined offers.
      expect(await acceptLastOfferOf(client.service, anna.did)).toBe(chat)
    } else await phone.command('knock.accept', { id })
    // The chat is relisted in the background, possibly after the accepting call has returned, so
    // poll for it.
    await until(async () => expect(await isListed()).toBe(true))
    // Otherwise the next request to come back would be hidden.
    await until(async () => expect(await countsAsDeclined()).toBe(false))
  },
)
