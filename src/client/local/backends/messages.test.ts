/*
 * Drives commands through a `LocalClient` on top of real test users that share a relay, then
 * checks both the answer and what the users' databases hold. Two tests lock the keys first: one
 * expects a receipt to be held back until they open, the other expects chat changes to be refused.
 * The last one changes a role back and forth, so it has to wait until each change reaches the
 * other user before it goes on.
 */
import { expect, test } from 'vitest'
import { contractDeps } from '@test/support/chat/contract'
import { groupOf, untilAllRead } from '@test/support/chat/group'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { sleep } from '@/base/sleep'
import { readOwnStanding } from '@/chat/membership/read-own-standing'
import { LocalClient } from '../local-client'

test('confirms what was read while the keys were locked once they are unlocked', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'])
  const [anna, boris] = all
  const message = await anna.say(chat, 'Are you there?')
  await untilAllRead(chat, [boris], ['Are you there?'])

  const unlock = await boris.lockKeys()
  const contract = new LocalClient(contractDeps(boris.service, () => boris.avatar))
  // Not awaited, because the command waits for the keys before it sends: awaiting it here would
  // keep the test from reaching `unlock`.
  void contract.command('receipt.send', { chat, messages: [message] })
  // An absence cannot be polled for, as `until` would succeed at once. The pause gives a premature
  // receipt time to be stored.
  await sleep(500)
  expect(await boris.db.eventsOfTypes(chat, ['RR'])).toEqual([])
  await unlock()
  await until(async () => expect(await anna.db.eventsOfTypes(chat, ['RR'])).toHaveLength(1))
})

test('says that the keys are locked if the user then changes a chat', async () => {
  const creation = { encryptionMode: 'basic', inviteMode: 'open' } as const
  const { chat, all } = await groupOf(await testRelay(), ['anna'], creation)
  const [anna] = all
  const contract = new LocalClient(contractDeps(anna.service, () => anna.avatar))
  await anna.lockKeys()
  const answers = await Promise.all([
    contract.command('chat.meta', { chat, title: 'Coffee' }),
    contract.command('chat.access', { chat, invite: 'closed' }),
  ])
  expect(answers).toEqual(answers.map(() => expect.objectContaining({ code: 'keys-locked' })))
})

test('lets a former co-author delete a post that the channel has refused, but no other', async () => {
  const creation = { chatType: 'channel', encryptionMode: 'basic', inviteMode: 'open' } as const
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'], creation)
  const [anna, boris] = all
  const giveRole = (role: string) =>
    anna.service.announceInvitee(chat, { inviteeDid: boris.did, role })
  const mayPost = async () => (await readOwnStanding(boris, chat, boris.did)).mayPost
  await giveRole('admin')
  await until(async () => expect(await mayPost()).toBe(true))
  const sent = await boris.say(chat, 'News')
  await untilAllRead(chat, [anna], ['News'])
  await giveRole('member')
  // Boris's own database must know of the lost right before he writes, or the next message could
  // still go out and would not stay pending.
  await until(async () => expect(await mayPost()).toBe(false))
  const refused = await boris.say(chat, 'Late news')

  const contract = new LocalClient(contractDeps(boris.service, () => boris.avatar))
  const remove = (message: string) => contract.command('message.delete', { chat, message })
  // `refused` is still pending, so `deleteMessage` skips the check of rights. `sent` is not, so
  // the same call ends in `requireRight`, which answers "denied".
  expect(await remove(refused)).toMatchObject({ ok: true })
  expect(await remove(sent)).toMatchObject({ ok: false, code: 'denied' })
  expect(await boris.messages(chat)).toMatchObject([{ text: 'News' }])
})
