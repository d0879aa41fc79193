/*
 * Follows guests whose join does not count because the chat was closed, until they are let in or
 * invited anew. Cut connections decide which members know of the closing, and so whether a guest
 * is refused at once or first taken for a member. The tests then look at the guest's own state,
 * such as `closedChats`, at the member lists, and at what became of the messages he wrote.
 */
import { expect, it } from 'vitest'
import type { ProtocolEvent } from '@/protocol/types'
import { ChatClient } from '@test/support/chat/chat-client'
import { openGroupOf, untilAllRead, untilJoined, untilQuiet } from '@test/support/chat/group'
import { invite, join, rejoin } from '@test/support/chat/joining'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'
import { sleep } from '@/base/sleep'
import { judgeOwnReturnAgain } from '../receive/apply/judge-joins-again'

it('lets a guest wait who joins a closed chat with a replaced key, and lets him in once it is open', async () => {
  useVirtualTime()
  const relay = await testRelay()
  const open = async (name: string) => (await ChatClient.named(name, relay)).openMailbox(relay)
  const [anna, boris] = [await open('anna'), await open('boris')]
  // Without a mailbox, he cannot give the new key to a guest before he has learned of the closing.
  const felix = await ChatClient.named('felix', relay)
  const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
  for (const guest of [boris, felix]) await anna.admit(guest, chat)
  await untilJoined(chat, [anna, boris, felix])
  // Made before the removal, so its key will be replaced. With an empty bootstrap, Kai knows no
  // members until they send something.
  const link = { ...(await invite(anna.service, anna.avatar, chat)), bootstrap: [] }
  relay.client('felix').cut({ outMs: Infinity })
  await anna.service.removeParticipant(chat, boris.did)
  await anna.service.setChatInviteMode(chat, 'closed')
  const before = await open('kai')
  await join(before.service, before.avatar, link)
  await untilQuiet(relay)

  // What Anna sends to help Felix tells Kai who she is, but not that the chat was closed.
  relay.client('felix').cut()
  const names = async () => (await before.members(chat)).map(({ name }) => name)
  await until(async () => expect(await names()).toContain('anna'))
  await untilQuiet(relay)
  expect(await names()).not.toContain('kai')
  expect(before.service.state.keylessChats.has(chat)).toBe(true)
  expect(before.service.state.closedChats.has(chat)).toBe(true)
  let kai = before
  // `keylessChats` has to hold right after a restart, while `closedChats` may take another answer
  // from a member, so it is waited for.
  for (let restarts = 0; restarts < 3; restarts++) {
    kai = await (await kai.restart()).openMailbox(relay)
    expect(kai.service.state.keylessChats.has(chat)).toBe(true)
    await until(async () => expect(kai.service.state.closedChats.has(chat)).toBe(true))
  }

  // Kai cannot read this change without the new key. A member tells him under the key that he has,
  // and `joinReopenedChat` clears his flag and joins again.
  await anna.service.setChatInviteMode(chat, 'open')
  await untilJoined(chat, [anna, felix, kai])
  expect(kai.service.state.closedChats.has(chat)).toBe(false)
  await kai.say(chat, 'Thanks')
  await untilAllRead(chat, [anna, felix, kai], ['Thanks'])
})

it('lets a guest with an older key in at once when the chat is opened, however long he has waited', async () => {
  const { relay, chat, all } = await openGroupOf(['anna', 'boris', 'felix'])
  const [anna, boris, felix] = all
  const link = await invite(anna.service, anna.avatar, chat)
  await anna.service.removeParticipant(chat, felix.did)
  await anna.service.setChatInviteMode(chat, 'closed')
  const kai = await ChatClient.named('kai', relay)
  await join(kai.service, kai.avatar, link)
  // Ten minutes later, nothing he sent on arriving can explain a quick entry. `callRefusedGuests`
  // remembers such guests and calls them with a wait of 0 ms.
  await sleep(600_000)
  expect(kai.service.state.closedChats.has(chat)).toBe(true)

  const openedAt = Date.now()
  await anna.service.setChatInviteMode(chat, 'open')
  await untilJoined(chat, [anna, boris, kai])
  expect(Date.now() - openedAt).toBeLessThan(10_000)
})

it('tells a guest that his join does not count whom a member let in before hearing of the closing', async () => {
  const { relay, chat, all } = await openGroupOf(['anna', 'boris'])
  const [anna, boris] = all
  const link = await invite(anna.service, anna.avatar, chat)
  // The connections change over so that Boris misses the closing and Anna is gone before he is
  // back. Max then meets a member who still lets him in.
  relay.client('boris').cut({ outMs: Infinity })
  await anna.service.setChatInviteMode(chat, 'closed')
  await untilQuiet(relay)
  relay.client('anna').cut({ outMs: Infinity })
  relay.client('boris').cut()
  const max = await ChatClient.named('max', relay)
  await join(max.service, max.avatar, link)
  await untilJoined(chat, [boris, max])
  const id = await max.say(chat, 'Hello')
  await until(async () => expect(await boris.messages(chat)).toHaveLength(1))

  relay.client('anna').cut()
  const names = async () => (await max.members(chat)).map(({ name }) => name)
  await until(async () => expect((await names()).sort()).toEqual(['anna', 'boris']))
  // Max loses his seat in his own view as well. His message goes back to pending, and disappears
  // for Boris, who had counted it before.
  await until(async () => expect((await max.db.messagesView.get(id))?.status).toBe('pending'))
  expect(await boris.messages(chat)).toHaveLength(0)
  await anna.say(chat, 'Among us')
  await untilAllRead(chat, [boris], ['Among us'])
  await untilQuiet(relay)
  // The one message is his own: Anna's must stay unreadable to him, although Boris had let him in.
  expect(await max.messages(chat)).toHaveLength(1)

  // Once he is a member, he may come back by an open link after the chat has been opened.
  expect(max.service.state.closedChats.has(chat)).toBe(true)
  await rejoin(max.service, max.avatar, await invite(anna.service, anna.avatar, chat, max.did))
  await untilJoined(chat, [anna, boris, max])
  expect(max.service.state.closedChats.has(chat)).toBe(false)
})

it.each([
  ['at once', false],
  ['after a restart', true],
])(
  'tells somebody who returns without an invite %s that the chat was closed',
  async (_, isLate) => {
    const { relay, chat, all } = await openGroupOf(['anna', 'boris', 'felix', 'quentin'])
    const [anna, boris, felix, quentin] = all
    await quentin.service.leaveChat(chat)
    await untilQuiet(relay)
    quentin.fuse.blow()
    // Both changes come after Quentin has left, and the removal replaces the key, so he returns
    // without knowing of the closing.
    await anna.service.removeParticipant(chat, boris.did)
    await anna.service.setChatInviteMode(chat, 'closed')
    // With both remaining members away, nobody can answer him until after his second restart.
    if (isLate) for (const name of ['anna', 'felix']) relay.client(name).cut({ outMs: Infinity })
    let back = await quentin.restart()
    expect(await back.service.returnToChat(chat)).toBeUndefined()
    // Only the chat's creator can say so.
    const forged = {
      T: 'CRS',
      S: anna.did,
      rt: back.service.sync!.sessionOf(chat).tag,
      s: 'forged',
    }
    // The forged answer names Anna and his present session, but lacks her signature. It must
    // change nothing, so he still counts himself as a member.
    await judgeOwnReturnAgain(back.service, chat, forged as ProtocolEvent)
    expect((await back.members(chat)).map(({ did }) => did)).toContain(back.did)
    const id = await back.say(chat, 'Again')
    if (isLate) {
      await untilQuiet(relay)
      back = await back.restart()
      for (const name of ['anna', 'felix']) relay.client(name).cut()
    }
    // Of the four members, Boris was removed and Quentin's return is refused, which leaves Anna
    // and Felix.
    await until(async () => expect(await back.members(chat)).toHaveLength(2))
    await until(async () => expect((await back.db.messagesView.get(id))?.status).toBe('pending'))

    await rejoin(back.service, back.avatar, await invite(anna.service, anna.avatar, chat, back.did))
    await untilJoined(chat, [anna, felix, back])
    // The message from before the refusal reaches the others without being written again.
    await untilAllRead(chat, [anna, felix], ['Again'])
  },
)
