/*
 * Tidying one opened chat must also load the member lists of the other chats and fill in a missing
 * author name, here in a second tab whose cache starts unloaded.
 */
import { expect, it } from 'vitest'
import { ChatClient } from '../../../test/chat-client'
import { testRelay } from '../../../test/relay-client'
import { engineFor } from './service'

it('knows the members of all chats once the first one is open', async () => {
  const relay = await testRelay()
  const anna = await ChatClient.named('anna', relay)
  const [tea, work] = [await anna.create(), await anna.create({ chatName: 'Work' })]
  // A sender id beside an empty name is the state that tidying looks for and repairs.
  await anna.db.chats.update(tea, { lastMessageSenderId: anna.did, lastMessageSenderName: '' })

  const { service } = await anna.tab('anna again', relay)
  const { membershipCache: rosters } = service.state
  expect(rosters.isLoaded(work)).toBe(false)
  await engineFor(service).tidy(tea, anna.avatar.id)
  expect(rosters.get(work)?.getActiveDids()).toEqual([anna.did])
  expect(await anna.db.chats.get(tea)).toMatchObject({ lastMessageSenderName: 'anna' })
})
