/*
 * Tests the sources built by `engineSources`, mostly through the views that a `LocalClient` opens
 * on them. A watch callback copies the latest value into a local variable, and `until` polls that
 * variable, since changes arrive through the relay and database at their own pace. The last test
 * skips the client and feeds a hand-driven identity source to `engineSources`.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { contractDeps } from '@test/support/chat/contract'
import { groupOf } from '@test/support/chat/group'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import type { MemberEntry, PeriodEntry } from '../../contract/types'
import { LocalClient } from '../local-client'
import type { AvatarRow } from '@/storage/schema'
import { engineSources } from './sources'

// Nobody joins or leaves after the watch opens, so the view depends on the source to announce that
// the periods are ready.
it('delivers membership periods once they are computed, even without a membership change', async () => {
  const anna = await ChatClient.named('anna')
  const chat = await anna.create()
  const contract = new LocalClient(contractDeps(anna.service, () => anna.avatar))
  let periods: readonly PeriodEntry[] = []
  onTestFinished(contract.watch('periods', { chat }, (value) => (periods = value.periods)))
  await until(() => expect(periods).toMatchObject([{ did: anna.did, isCreator: true }]))
})

it("delivers another member's mute and departure to open members and periods views", async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris', 'vera'], {
    encryptionMode: 'basic',
    inviteMode: 'open',
  })
  // Boris takes no part in the steps. Anna watches while Vera acts, so both changes have to travel
  // between two clients.
  const [anna, , vera] = all
  const [contract, veras] = [anna, vera].map(
    ({ service, avatar }) => new LocalClient(contractDeps(service, () => avatar)),
  ) as [LocalClient, LocalClient]
  let members: readonly MemberEntry[] = []
  let periods: readonly PeriodEntry[] = []
  onTestFinished(contract.watch('members', { chat }, (value) => (members = value.active)))
  onTestFinished(contract.watch('periods', { chat }, (value) => (periods = value.periods)))

  const isVera = ({ did }: { did: string }) => did === vera.did
  // One day ahead in milliseconds, so the mute cannot run out during the test.
  const mutedUntil = Date.now() + 86_400_000
  await veras.command('chat.mute', { chat, until: mutedUntil })
  // The mute has to be seen before Vera leaves, because `members` holds the active members and she
  // may drop out of it afterwards.
  await until(() => expect(members.find(isVera)).toMatchObject({ mutedUntil }))
  await vera.service.leaveChat(chat)
  await until(() => expect(periods.find(isVera)).toMatchObject({ leftReason: 'left' }))
})

it('offers to remove members while another own identity is the current one', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'], {
    encryptionMode: 'enhanced',
  })
  const [{ service, avatar }] = all
  // This identity has no seat in the chat, so the source must judge the rights by the one that
  // speaks there, which is Anna's.
  const work = { ...avatar, id: 'work', did: 'did:kiv:work' }
  const contract = new LocalClient(contractDeps(service, () => work))
  let members: readonly MemberEntry[] = []
  onTestFinished(contract.watch('members', { chat }, (value) => (members = value.active)))
  const removable = () => members.filter(({ canRemove }) => canRemove).map(({ name }) => name)
  await until(() => expect(removable()).toEqual(['boris']))
})

it('signals an identity change when the user switches, but not when they are renamed', async () => {
  const anna = await ChatClient.named('anna')
  // Starts without an identity, so that the first `become` already counts as a switch.
  let reader: AvatarRow | null = null
  let emitChange = () => {}
  const { chats } = engineSources(anna.service, {
    current: () => reader,
    onChanged(listener) {
      emitChange = listener
      return () => {}
    },
  })
  const changed = vi.fn()
  chats?.onIdentityChanged?.(changed)
  // Returns the total number of signals so far, not those of this step: a rename that leaves it at
  // 1 has signalled nothing.
  const become = (next: AvatarRow | null) => {
    reader = next
    emitChange()
    return changed.mock.calls.length
  }
  expect(become(anna.avatar)).toBe(1)
  expect(become({ ...anna.avatar, name: 'Anna K.' })).toBe(1)
  expect(become(null)).toBe(2)
})
