import { expect, it, vi } from 'vitest'
import { groupOf } from '@test/support/chat/group'
import { HostileMember, inject } from '@test/support/chat/hostile'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'
import { sleep } from '@/base/sleep'

it('repeats a new hot key only twice for a thief who goes on writing with the old one, and never after a removal', async () => {
  useVirtualTime()
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'])
  const [anna, boris] = all
  const stolen = await boris.device('stolen', relay)
  for (const table of ['chats', 'chatKeys', 'chatIntroductions', 'rawEvents'])
    await stolen.db.table(table).bulkPut(await boris.db.table(table).toArray())
  relay.client('stolen').cut({ outMs: Infinity })
  await boris.rotateHotKey()
  await until(async () => expect(await anna.db.eventsOfTypes(chat, ['K'])).toHaveLength(1))

  const [change] = await anna.db.eventsOfTypes(chat, ['K'])
  const sent = vi.spyOn(anna.service.wsAdapter, 'sendTransportEnvelopeNoAck')
  const thief = new HostileMember(stolen, chat)
  const repeatsFor = async (events: number) => {
    sent.mockClear()
    // The clock stands still while a device is at work, but what the thief writes has to be later than the new key.
    await sleep(1000)
    for (let at = 0; at < events; at++)
      await inject(anna, await thief.seal({ T: 'M', S: boris.did }))
    await sleep(1000)
    return sent.mock.calls.filter(([{ id }]) => id === change!.id).length
  }
  expect(await repeatsFor(20)).toBe(2)
  // Nor does another change make the others send this one again and again.
  await boris.rotateHotKey()
  expect(await repeatsFor(20)).toBe(0)
  await anna.service.removeParticipant(chat, boris.did)
  await sleep(60_000)
  expect(await repeatsFor(1)).toBe(0)
})
