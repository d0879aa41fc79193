/*
 * Runs the forward command between two clients over a test relay and checks what the recipient
 * stores. The first test follows the attribution through a direct chat, a group and a second
 * forward. The second collects the refusals, separating a message that cannot be found from a
 * target that cannot be written to.
 */
import { expect, it } from 'vitest'
import { groupOf, untilJoined } from '@test/support/chat/group'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import type { ChatClient } from '@test/support/chat/chat-client'
import { LocalClient } from '../local-client'
import { messageCommands } from './messages'

const contractOf = ({ service }: ChatClient) =>
  new LocalClient({ commands: messageCommands(service) })

/**
 * Returns the new message id or the refusal code, so a test can compare either with a plain
 * string.
 */
async function forward(client: ChatClient, chat: string, message: string, to: string) {
  const answer = await contractOf(client).command('message.forward', { chat, message, to })
  return answer.ok ? answer.value.messageId : answer.code
}

/**
 * Polls, since the copy reaches the other client's database only after a trip through the relay.
 */
const received = ({ db }: ChatClient, id: string) =>
  until(async () => {
    const row = await db.getMessageView(id)
    expect(row).toBeDefined()
    return row!
  })

it("names the first author by DID, and sends a group's title but never a direct chat's", async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'], { chatName: 'Tea' })
  const [anna, boris] = all
  const direct = await anna.create({
    chatName: 'Secret',
    chatType: 'direct',
    encryptionMode: 'enhanced',
    targetDid: boris.did,
  })
  const original = await anna.say(direct, 'Five?')

  const first = await forward(anna, direct, original, chat)
  const { forwardedFrom } = await received(boris, first)
  expect(forwardedFrom).toMatchObject({ originalSenderId: anna.did, originalSenderName: 'anna' })
  expect(forwardedFrom).not.toHaveProperty('originalChatName')

  const notes = await anna.create({ chatName: 'Notes' })
  const fromGroup = await forward(anna, notes, await anna.say(notes, 'Cake'), chat)
  expect((await received(boris, fromGroup)).forwardedFrom?.originalChatName).toBe('Notes')

  // Boris forwards the copy, not the original. The attribution must stay equal to the first one,
  // naming Anna and not him.
  const second = await forward(boris, chat, first, chat)
  expect(await received(anna, second)).toMatchObject({ content: 'Five?', forwardedFrom })
})

it('refuses to forward a deleted message, or into a chat where the user cannot post', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'])
  const [anna, boris] = all
  const channel = await anna.create({
    chatType: 'channel',
    encryptionMode: 'basic',
    inviteMode: 'open',
  })
  await anna.admit(boris, channel)
  await untilJoined(channel, all)
  // A chat of his own that he has left serves as a target without a seat.
  const left = await boris.create()
  await boris.service.leaveChat(left)
  const [kept, deleted] = [await boris.say(chat, 'Kept'), await boris.say(chat, 'Gone')]
  await received(anna, deleted)
  await boris.service.deleteMessage(deleted)
  // Waits for Boris's own view to show the deletion, since that view is what the command consults.
  await until(async () => expect((await received(boris, deleted)).isDeleted).toBe(true))

  expect(await forward(boris, chat, deleted, chat)).toBe('not-found')
  // The message exists, but in `chat`. Naming `channel` as its source must not find it.
  expect(await forward(boris, channel, kept, chat)).toBe('not-found')
  for (const target of [channel, left, 'dev:unknown:1'])
    expect(await forward(boris, chat, kept, target), target).toBe('denied')
})
