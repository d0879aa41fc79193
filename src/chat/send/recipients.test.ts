/*
 * Checks for whom `enhancedRecipients` encrypts in a direct chat that also has a second identity
 * of the user and a keeper. Both people's devices must reach the same answer, each from its own
 * seats.
 */
import { expect, test } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { makeIdentity, newIdentity } from '@test/support/identity'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { enhancedRecipients } from './recipients'

test("encrypts a direct chat's messages for both people's identities but not for a keeper", async () => {
  const relay = await testRelay()
  const anna = await ChatClient.named('anna', relay)
  const boris = await ChatClient.named('boris', relay)
  const chat = await anna.create({ chatType: 'direct', targetDid: boris.did })
  await anna.admit(boris, chat)

  const { db, service } = anna
  const work = await makeIdentity(db, 'work', service.keys.keyStore)
  await service.keys.avatarKeys.loadFromDB(db, [work.id])
  await service.inviteOwnAvatar(chat, work.id)
  await service.ensureIntroduced(work, chat)
  // The keeper is announced but does not join, so its seat has no hot key. This is how the peer's
  // device recognises it.
  const keeper = await newIdentity()
  const inviteeHotPublicKey = keeper.hot.publicKey
  await service.announceInvitee(chat, { inviteeDid: keeper.did, inviteeHotPublicKey })

  const people = [anna.did, boris.did, work.did].sort()
  for (const { service: device, avatar } of [anna, boris]) {
    const readersOf = async (type: string) =>
      (await enhancedRecipients(device, chat, avatar, type)).sort()
    await until(async () => {
      // Membership events such as `CK` go to every seat, so the keeper still gets them.
      expect(await readersOf('CK')).toEqual([...people, keeper.did].sort())
      // Until the second identity has joined, it cannot be told from a keeper.
      for (const type of ['M', 'FA']) expect(await readersOf(type)).toEqual(people)
    })
  }

  // Our own keeper is recognised even if it joins.
  await db.chatIntroductions
    .where({ avatarDid: keeper.did })
    .modify({ hotPublicKey: inviteeHotPublicKey })
  // Now that its seat has a hot key, the keeper would pass for a reader. Only this row still
  // excludes it.
  await db.buddyBots.add({
    id: 'buddy',
    name: 'History Bot',
    buddyDid: keeper.did,
    autoInvite: true,
    createdAt: new Date(),
  })
  expect((await enhancedRecipients(service, chat, anna.avatar, 'M')).sort()).toEqual(people)
})
