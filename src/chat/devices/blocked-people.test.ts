/*
 * Runs several chat clients over one test relay to check what blocking a person changes for the
 * account that blocks. A device restart stands for closing and reopening the page: the block list
 * is read again from the account, and the chats already stored have to be brought in line with it.
 * The first test follows the unread count and the preview through blocking, unblocking and
 * restarts; the second checks that history is withheld.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { AccountDevice } from '@test/support/chat/account-device'
import { ChatClient } from '@test/support/chat/chat-client'
import { untilJoined } from '@test/support/chat/group'
import { MemoryStorage } from '@test/support/memory-storage'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { sleep } from '@/base/sleep'

it('keeps what a blocked person wrote, but leaves it out of the unread count and the preview', async () => {
  // One storage serves all the restarts below. The note about handled unblockings is kept there,
  // so the last start can find what the start before it wrote.
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  const relay = await testRelay()
  const phone = await AccountDevice.named('anna', relay)
  const anna = phone.client
  const [boris, mallory] = [
    await ChatClient.named('boris', relay),
    await ChatClient.named('mallory', relay),
  ]
  const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
  for (const guest of [boris, mallory]) await anna.admit(guest, chat)
  await untilJoined(chat, [anna, boris, mallory])
  await anna.say(chat, 'Hello')
  await anna.service.markChatAsRead(chat)
  await phone.command('block.add', { did: mallory.did })

  await boris.say(chat, 'Hello, Anna')
  await until(async () => expect(await anna.messages(chat)).toHaveLength(2))
  for (const text of ['One', 'Two', 'Three']) await mallory.say(chat, text)
  await until(async () => expect(await boris.messages(chat)).toHaveLength(5))

  const shown = async ({ db, service }: ChatClient) => {
    // Refreshing a chat merely queues its recount, so the queue is flushed before the row is read.
    // Otherwise the old count could be returned.
    await service.state.readCursors.flushRecounts()
    const { unreadCount, lastMessage } = (await db.chats.get(chat))!
    return [unreadCount, lastMessage && 'text' in lastMessage && lastMessage.text]
  }
  const again = await phone.restart()
  await again.client.service.sync!.initiateSync(chat)
  await until(async () => expect(await again.client.messages(chat)).toHaveLength(5))
  // Anna had read up to "Hello", so Boris's message is the one unread. Mallory's three are stored
  // but not counted; once she is unblocked, 1 + 3 gives 4 and the preview moves to "Three".
  await until(async () => expect(await shown(again.client)).toEqual([1, 'Hello, Anna']))

  await again.command('block.remove', { did: mallory.did })
  await until(async () => expect(await shown(again.client)).toEqual([4, 'Three']))
  await again.command('block.add', { did: mallory.did })
  await until(async () => expect(await shown(again.client)).toEqual([1, 'Hello, Anna']))

  // The page closes before it has updated its chats.
  await again.command('block.remove', { did: mallory.did })
  // The block list no longer names Mallory at this start. The chat is found through the list's
  // removals, which differ from the stored note.
  const updated = await again.restart()
  const { client } = updated
  await until(async () => expect(await shown(client)).toEqual([4, 'Three']))

  // Later starts have nothing to update.
  await client.db.chats.update(chat, { unreadCount: 99 })
  const { db } = (await updated.restart()).client
  // There is no event to wait for when nothing should happen. A recount within this time would
  // replace the marker 99 with the real number.
  await sleep(2000)
  expect(await db.chats.get(chat)).toMatchObject({ unreadCount: 99 })
})

it('serves no history to a blocked person, even while account sync is off', async () => {
  const relay = await testRelay()
  const phone = await AccountDevice.named('anna', relay)
  const anna = phone.client
  const mallory = await ChatClient.named('mallory', relay)
  const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
  await anna.admit(mallory, chat)
  await untilJoined(chat, [anna, mallory])
  await phone.command('block.add', { did: mallory.did })
  // The switch restarts the watches. The one for blocks refills `blockedPeople` before it looks at
  // the sync setting, so Mallory stays blocked.
  await phone.command('sync.set', { on: false })

  const warnings = vi.spyOn(console, 'warn')
  relay.client('mallory').cut({ outMs: Infinity })
  await until(() => expect(mallory.service.wsAdapter.isConnected()).toBe(false))
  await anna.say(chat, 'Hello')
  relay.client('mallory').cut()
  await until(() =>
    expect(warnings).toHaveBeenCalledWith(
      `[SyncCoordinator] No history of ${chat} for ${mallory.did}: person_blocked`,
    ),
  )
  // Checked after the refusal has been logged, since an empty list before that could just mean
  // that the history was still on its way.
  expect(await mallory.messages(chat)).toEqual([])
})
