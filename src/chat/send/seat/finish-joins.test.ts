/*
 * Cuts joins short in several ways and checks that they are finished later, or left alone where
 * they should be. Each case brings a simulated client on a test relay into a half-done state, by a
 * stub, by locked keys or by editing the chat's row, and then restarts it or calls `finishJoin`
 * directly. Events travel through the relay, so results are polled with `until`, mostly in the
 * other client's list of members.
 */
import { expect, it, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { invite, rejoin } from '@test/support/chat/joining'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { chatIsLeft } from '@/storage/log/events'
import { finishJoin } from './finish-joins'

async function twoPeople() {
  const relay = await testRelay()
  const [anna, boris] = [
    await ChatClient.named('anna', relay),
    await ChatClient.named('boris', relay),
  ]
  return { relay, anna, boris, tea: await anna.create() }
}

it.each([
  ['when the app is started again, even if no chat is opened', false],
  ['once the keys are unlocked', true],
])('finishes an interrupted join %s', async (_, isLocked) => {
  const { relay, anna, boris, tea } = await twoPeople()
  // Swallows one call, so the seat is not asked for. Later calls run the real method.
  const introduced = vi.spyOn(boris.service, 'ensureIntroduced').mockResolvedValueOnce()
  await anna.admit(boris, tea)
  // Without this, a join that was sent at once would also pass the final check.
  expect(introduced).toHaveBeenCalledOnce()

  // `unlock` is false for open keys, and otherwise the function that opens them. It is called only
  // after the new tab has started, so the join must wait for it.
  const unlock = isLocked && (await boris.lockKeys())
  if (!unlock) boris.fuse.blow()
  await boris.tab('boris again', relay)
  if (unlock) await unlock()
  await until(async () => expect(await anna.members(tea)).toHaveLength(2))
})

it.each([
  ['had left', 'in the same page'],
  ['had left', 'after a restart'],
  ['had been removed from', 'after a restart'],
])(
  'brings back somebody who %s a chat and opened a link with locked keys, which are unlocked %s',
  async (how, where) => {
    const { anna, boris } = await twoPeople()
    const tea = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
    await anna.admit(boris, tea)
    await until(async () => expect(await anna.members(tea)).toHaveLength(2))
    if (how === 'had left') await boris.service.leaveChat(tea)
    else await anna.service.removeParticipant(tea, boris.did)
    // Both must know of the departure before the link is made, so that the link is the newer of
    // the two.
    for (const client of [anna, boris])
      await until(async () => expect(await client.members(tea)).toHaveLength(1))

    const link = await invite(anna.service, anna.avatar, tea)
    await boris.lockKeys()
    // This attempt has to fail. What brings him back is the unlocking below.
    await expect(rejoin(boris.service, boris.avatar, link)).rejects.toThrow()
    // A restarted client has lost its memory of the opened link and can use only what was stored.
    const { service } = where === 'after a restart' ? await boris.restart() : boris
    await service.keys.coldKeys.unlock!(boris.avatar.id, 'tulip')
    await until(async () => expect(await anna.members(tea)).toHaveLength(2))
    await until(async () => expect(chatIsLeft(await service.db.chats.get(tea))).toBe(false))
    // Anna's join, Boris's first and his return. A fourth would mean that he had returned twice.
    expect(await anna.db.eventsOfTypes(tea, ['J'])).toHaveLength(3)
  },
)

it.each([
  ['in the chat', 'valid'],
  ['out of the chat', 'worthless'],
])(
  'is %s after a restart, having opened a %s link before learning of a departure from another device',
  async (_, kind) => {
    const { anna, boris } = await twoPeople()
    const tea = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
    await anna.admit(boris, tea)
    await until(async () => expect(await anna.members(tea)).toHaveLength(2))
    await boris.service.leaveChat(tea)
    await until(async () => expect(await anna.members(tea)).toHaveLength(1))

    const link = await invite(anna.service, anna.avatar, tea)
    const inviteToken = kind === 'valid' ? link.inviteToken : 'worthless'
    const linkOpenedAsMember = { inviteToken, inviterDid: anna.did, at: Date.now() }
    // A device that has got the chat from the account has no other link.
    const row = { participation: undefined, inviteToken: undefined, linkOpenedAsMember }
    // Without `inviteToken`, `finishJoins` can select this chat only by `linkOpenedAsMember`.
    await boris.db.chats.update(tea, row)
    const { db } = await boris.restart()
    await until(async () => {
      // The link is used up in both cases, so a worthless one is not tried at each start.
      expect(await db.chats.get(tea)).not.toHaveProperty('linkOpenedAsMember')
      expect(chatIsLeft(await db.chats.get(tea))).toBe(kind === 'worthless')
      expect(await anna.members(tea)).toHaveLength(kind === 'valid' ? 2 : 1)
    })
  },
)

it('does not take a departure for an interrupted join while another tab is still recording it', async () => {
  const { anna, boris, tea } = await twoPeople()
  await anna.admit(boris, tea)
  await until(async () => expect(await boris.members(tea)).toHaveLength(2))
  await boris.service.leaveChat(tea)
  // The seat closes first, and the chat's row is marked a moment later.
  await boris.db.chats.update(tea, { participation: undefined })
  // `buildJoinMessage` needs this proof for each join, so no call means that none was built.
  const introduced = vi.spyOn(boris.service.keys.coldKeys, 'proveOwnership')
  await finishJoin(boris.service, tea, boris.avatar.id)
  expect(introduced).not.toHaveBeenCalled()
})
