/*
 * Counts the frames that one call of `repeatOwnReturn` sends, first for a member who was never
 * removed, then for the same member after a removal and a new admission.
 */
import { expect, it, vi } from 'vitest'
import { groupOf, untilJoined } from '@test/support/chat/group'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'
import { sleep } from '@/base/sleep'
import { noteOwnReturn, repeatOwnReturn } from './resend-own-join'

it('repeats our join to the first member heard only if we came back after a removal', async () => {
  useVirtualTime()
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'])
  const [anna, boris] = all
  const send = vi.spyOn(boris.service.wsAdapter, 'sendTransportEnvelopeNoAck')
  const countRepeats = async () => {
    // This outlasts the 5 seconds between two sends of a join, so an earlier one neither delays
    // nor suppresses the repeat.
    await sleep(20_000)
    send.mockClear()
    // The first count marks the chat as heard without sending anything, which would end the second
    // one early.
    noteOwnReturn(boris.service, chat)
    await repeatOwnReturn(boris.service, chat, anna.did)
    return send.mock.calls.length
  }
  expect(await countRepeats()).toBe(0)

  await anna.service.removeParticipant(chat, boris.did)
  await until(async () => expect(await boris.members(chat)).toHaveLength(1))
  await anna.admit(boris, chat)
  await untilJoined(chat, all)
  expect(await countRepeats()).toBe(1)
})
