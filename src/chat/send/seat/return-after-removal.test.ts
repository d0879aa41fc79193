/*
 * Takes a user with a phone and a tablet out of an open chat, once by removal and once by a leave
 * on the tablet, and has Anna invite them again while a device is offline. A shared setup seats
 * both devices before the tests cut their lines. The removed user has to come back, while the one
 * who left has to stay out.
 */
import { expect, it } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { untilAllRead, untilJoined, untilQuiet } from '@test/support/chat/group'
import { invite, openInvitation } from '@test/support/chat/joining'
import { testRelay } from '@test/support/relay/relay-client'
import { useVirtualTime } from '@test/support/virtual-time'
import { sleep } from '@/base/sleep'

/** Anna's chat with a user who has a phone and a tablet. */
async function annaPhoneAndTablet() {
  useVirtualTime()
  const relay = await testRelay()
  const anna = await (await ChatClient.named('anna', relay)).openMailbox(relay)
  const phone = await (await ChatClient.named('phone', relay)).openMailbox(relay)
  const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
  await anna.admit(phone, chat)
  const tablet = await (await phone.device('tablet', relay)).openMailbox(relay)
  await openInvitation(tablet.service, tablet.avatar, await invite(anna.service, anna.avatar, chat))
  await untilJoined(chat, [anna, phone, tablet])
  return { relay, chat, anna, phone, tablet }
}

it('whoever was removed and invited again while away joins again, once in every timeline', async () => {
  const { relay, chat, ...people } = await annaPhoneAndTablet()
  const { anna, phone, tablet } = people
  const lines = [relay.client('phone'), relay.client('tablet')]
  for (const line of lines) line.cut({ outMs: Infinity })
  await anna.service.removeParticipant(chat, phone.did)
  // Keeps the removal and the invitation five seconds apart in virtual time, so that their order
  // is clear.
  await sleep(5000)
  await anna.service.announceInvitee(chat, { inviteeDid: phone.did })
  await sleep(5000)
  // The key that has replaced theirs, without which they cannot read the invite.
  for (const { db, service } of [phone, tablet]) {
    await db.chatKeys.bulkPut(await anna.db.chatKeys.toArray())
    // The rows were written straight into the database, so the key service has to drop what it
    // holds for this chat.
    service.keys.chatKeys.invalidateChat(chat)
  }
  for (const line of lines) line.cut()
  await untilJoined(chat, [anna, phone, tablet])
  await phone.say(chat, 'I am back')
  await untilAllRead(chat, [anna, phone, tablet], ['I am back'])
  // The two devices share one return. If each sent its own join, the count would be 4.
  for (const { db } of [anna, phone, tablet]) {
    const joins = db.messagesView.where({ chatId: chat, type: 'avatar_introduction' })
    // Anna's join, and two of the user.
    expect(await joins.count()).toBe(3)
  }
})

it('whoever left on another device stays out when they are invited again', async () => {
  const { relay, chat, anna, phone, tablet } = await annaPhoneAndTablet()
  // Only the phone misses the leave, and learns of it together with the invitation.
  relay.client('phone').cut({ outMs: Infinity })
  await tablet.service.leaveChat(chat)
  await sleep(5000)
  await anna.service.announceInvitee(chat, { inviteeDid: phone.did })
  relay.client('phone').cut()
  // No join is expected, so there is no event to wait for. Checking earlier could pass while one
  // was still on its way.
  await untilQuiet(relay)
  expect(await anna.db.getJoinedIntroduction(chat, '', phone.did)).toBeUndefined()
})
