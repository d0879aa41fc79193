/*
 * Runs the rebuild on chats with a varied log and checks that the stored rows come out as they
 * were. The scenarios share one setup, which also switches on the virtual clock, so the long waits
 * must come after it. A snapshot of the database before and after serves as the comparison; the
 * other tests disturb the rebuild with arriving messages, a cut connection or a tab that closes.
 */
import { expect, it, vi } from 'vitest'
import type { ChatClient } from '@test/support/chat/chat-client'
import { contractDeps } from '@test/support/chat/contract'
import { groupOf } from '@test/support/chat/group'
import { filesOf, randomFile } from '@test/support/files/file-members'
import { testRelay } from '@test/support/relay/relay-client'
import { useVirtualTime } from '@test/support/virtual-time'
import { sleep } from '@/base/sleep'
import type { CommandName, CommandParams } from '@/client/contract/types'
import { LocalClient } from '@/client/local/local-client'
import { rematerializeAllChats } from './rebuild-membership'

/** Longer than every timeout of the sync. On the virtual clock it takes no time. */
const settle = () => sleep(120_000)

/**
 * Runs a command as this client's avatar and throws if the answer is a refusal, so a failed setup
 * step ends the test instead of leaving a poorer log behind.
 */
async function run<Name extends CommandName>(
  { service, avatar }: ChatClient,
  name: Name,
  params: CommandParams[Name],
) {
  const answer = await new LocalClient(contractDeps(service, () => avatar)).command(name, params)
  if (!answer.ok) throw new Error(answer.message)
  return answer.value
}

/** Creates a chat whose log holds edits, deletions, reactions, files, a rename and a removal. */
async function usedChat() {
  useVirtualTime()
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris', 'clara'])
  const [anna, boris, clara] = all
  const message = await boris.say(chat, 'First')
  const deleted = await boris.say(chat, 'Deleted')
  await clara.say(chat, 'Bye')
  await anna.say(chat, 'Mine')
  await settle()
  await run(boris, 'message.edit', { chat, message, text: 'Edited' })
  await run(boris, 'message.delete', { chat, message: deleted })
  // One reaction is taken back, so the log holds one that must survive the replay and one that
  // must not return. The two files below do the same for deletions.
  for (const emoji of ['👍', '🔥']) await run(anna, 'reaction.add', { chat, message, emoji })
  await run(anna, 'reaction.remove', { chat, message, emoji: '🔥' })
  await filesOf(boris).sendFile(chat, randomFile(1000))
  const file = await filesOf(boris).sendFile(chat, randomFile(1000))
  await run(boris, 'file.delete', { chat, file })
  await run(anna, 'chat.meta', { chat, title: 'Coffee' })
  await run(anna, 'member.remove', { chat, did: clara.did })
  await settle()
  await boris.rotateHotKey()
  await boris.say(chat, 'Unread')
  await settle()
  return { relay, chat, anna, boris, clara }
}

/** Returns everything that a rebuild must leave as it was. */
async function contentsOf(client: ChatClient, chatId: string) {
  const { db } = client
  const { name, unreadCount, lastMessage, participation } = (await db.chats.get(chatId))!
  const seats = await db.chatIntroductions.where({ chatId }).sortBy('avatarDid')
  const timeline = await db.messagesView.where({ chatId }).sortBy('pos')
  return {
    chat: { name, unreadCount, lastMessage, participation },
    // Rebuilt rows name the user by DID instead of by local id, like rows from another device.
    seats: seats.map((seat) => ({ ...seat, id: '', avatarId: '' })),
    timeline: timeline.map(({ id, type, pos, status, editCount, isDeleted, content }) => ({
      id,
      type,
      pos,
      status,
      editCount,
      isDeleted,
      text: type === 'text' && content,
    })),
    reactions: await db.reactionsView.toArray(),
    files: await db.fileMetadata.toArray(),
    logged: await db.rawEvents.where({ chatId }).count(),
  }
}

it('leaves a chat as it was for a member, a removed member and one who left', async () => {
  const { chat, anna, boris, clara } = await usedChat()
  await boris.service.leaveChat(chat)
  await settle()
  for (const client of [anna, boris, clara]) {
    const before = await contentsOf(client, chat)
    const showNotice = vi.fn()
    Object.assign(client.service.ports, { showNotice })
    await rematerializeAllChats(client.service)
    // The comparison follows this call too, so issuing the join proof again on top of the rebuilt
    // seats must not change them either.
    await client.service.reissueJoinProof([chat])
    await settle()
    expect.soft(await contentsOf(client, chat), client.avatar.name).toEqual(before)
    expect(showNotice).not.toHaveBeenCalled()
  }
})

it('shows and counts the messages that arrive during a rebuild', async () => {
  const { chat, anna, boris } = await usedChat()
  const { unreadCount } = (await anna.db.chats.get(chat))!
  const texts = ['One', 'Two', 'Three', 'Four']
  // Not awaited, so that the messages are sent while the rebuild is running.
  const rebuild = rematerializeAllChats(anna.service)
  for (const text of texts) await boris.say(chat, text)
  await rebuild
  await settle()
  expect((await anna.messages(chat)).slice(-4).map(({ text }) => text)).toEqual(texts)
  // A message counted on arrival and again by the replay would give more than 4 extra, a lost one
  // fewer.
  expect((await anna.db.chats.get(chat))?.unreadCount).toBe(unreadCount + 4)
})

it('keeps an unsent message pending through a rebuild, and sends it later', async () => {
  const { relay, chat, anna, boris } = await usedChat()
  // Of these 300 s, settle uses 120 and the sleep after the send 1, so the rebuild runs while the
  // message still cannot leave. The 600 s at the end outlast the cut.
  relay.client('anna').cut({ outMs: 300_000 })
  await settle()
  void anna.say(chat, 'Unsent')
  await sleep(1000)
  await rematerializeAllChats(anna.service)
  expect(
    (await anna.db.messagesView.filter(({ content }) => content === 'Unsent').first())?.status,
  ).toBe('pending')
  await sleep(600_000)
  expect((await boris.messages(chat)).at(-1)?.text).toBe('Unsent')
})

it.each([2, 8])('loses nothing if the tab closes at write %i of a rebuild', async (write) => {
  const { chat, anna } = await usedChat()
  const before = await contentsOf(anna, chat)
  // Armed after the setup and the snapshot, so their writes cannot blow it.
  anna.fuse.blowAtWrite(write)
  // Waiting for this promise could hang, because the tab closes in the middle of its work.
  void rematerializeAllChats(anna.service)
  await anna.fuse.blown
  // Nobody calls the rebuild again here. What the interrupted run left marked in the log has to be
  // applied by the normal start.
  const restarted = await anna.restart()
  await settle()
  expect(await contentsOf(restarted, chat)).toEqual(before)
})
