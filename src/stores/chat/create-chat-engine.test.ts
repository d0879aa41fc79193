/*
 * Runs housekeeping and rejoining with test clients joined by a test relay. The first test drives
 * the engine over a second tab's service and reads the result from the roster cache and the
 * database; the second builds no engine and looks at the client's own state before and after a
 * restart.
 */
import { expect, it } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { invite, join } from '@test/support/chat/joining'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { createChatEngine } from './create-chat-engine'

it('loads the members of all chats after the first chat is opened', async () => {
  const relay = await testRelay()
  const anna = await ChatClient.named('anna', relay)
  const [tea, work] = [await anna.create(), await anna.create({ chatName: 'Work' })]
  // A known sender with an empty name is the state that housekeeping looks for when it fills in
  // names.
  await anna.db.chats.update(tea, { lastMessageSenderId: anna.did, lastMessageSenderName: '' })

  const { service } = await anna.tab('anna again', relay)
  const { membershipCache: rosters } = service.state
  expect(rosters.isLoaded(work)).toBe(false)
  // Housekeeping is asked about tea, yet the roster checked next is that of work.
  await createChatEngine(service).runHousekeeping(tea, anna.avatar.id)
  expect(rosters.get(work)?.getActiveDids()).toEqual([anna.did])
  expect(await anna.db.chats.get(tea)).toMatchObject({ lastMessageSenderName: 'anna' })
})

it('goes on waiting after a restart to be let in again', async () => {
  const relay = await testRelay()
  const [anna, boris] = [
    await ChatClient.named('anna', relay),
    await ChatClient.named('boris', relay),
  ]
  const tea = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
  await anna.admit(boris, tea)
  await until(async () => expect(await anna.members(tea)).toHaveLength(2))
  const link = await invite(anna.service, anna.avatar, tea)
  await anna.service.removeParticipant(tea, boris.did)
  await until(async () => expect(await boris.members(tea)).toHaveLength(1))
  // With anna cut off for good, she cannot answer the join, so boris has to go on waiting.
  relay.client('anna').cut({ outMs: Infinity })
  await join(boris.service, boris.avatar, link)
  const isWaiting = ({ service }: ChatClient) => service.state.keylessChats.has(tea)
  expect(isWaiting(boris)).toBe(true)
  // The restarted client is a new object, so the waiting chat must come back without the old one's
  // memory.
  expect(isWaiting(await boris.restart())).toBe(true)
})
