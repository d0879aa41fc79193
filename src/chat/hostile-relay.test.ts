/*
 * Sets up a chat between two members on one relay, then connects the first member's router to a
 * second relay that misbehaves in three stages: acknowledgements for a message it does not carry,
 * batches of generated frames, then silence. Listeners collect disconnections and envelope states
 * along the way. The closing checks compare membership, serving addresses, clock and traffic with
 * what the first relay alone should have produced.
 */
import { expect, it } from 'vitest'
import { groupOf, untilAllRead, untilQuiet } from '@test/support/chat/group'
import type { ChatClient } from '@test/support/chat/chat-client'
import { hostileFrames } from '@test/support/relay/hostile-frames'
import { addressFor, testPool, testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { orderKeyNow } from '@/storage/messages/relay-clock'

const HERS = { slug: 'hers', key: 'key' }
/**
 * 365 days in microseconds: 31,536,000 seconds times 1,000,000.
 */
const YEAR_US = 31_536_000_000_000

const routerOf = ({ service }: ChatClient) => service.wsAdapter.getPoolRouter()

it("a hostile relay disturbs nothing in another relay's chat", async () => {
  const honest = await testRelay()
  const hers = await testRelay({ pools: [HERS] })
  const { chat, all } = await groupOf(honest, ['anna', 'boris'])
  const [anna, boris] = all
  const router = routerOf(anna)
  const [pool] = router.getPools()
  const members = await anna.members(chat)

  // Anna has followed a link to a chat on the hostile relay.
  hers.set({ clockShift: YEAR_US })
  hers.rule({ type: 'pong' }, { delay: [0, 300] })
  const trap = await testPool(addressFor(hers, 'anna'), HERS)
  await router.addPool(trap)
  await router.connectToServer(trap.serverUrl, [trap.id])
  await untilQuiet(honest)

  const lost: string[] = []
  router.onConnection((serverId, isConnected) => isConnected || lost.push(serverId))
  const states: string[] = []
  router.onEnvelopeState((id, _, state) => states.push(`${id} ${state}`))
  // Marks where the set-up traffic ends, so that later searches of the honest relay's frames skip
  // it.
  const start = honest.frames.length

  // She acknowledges a message that the honest relay has yet to accept.
  honest.rule({ client: 'anna', type: 'ack', times: 1 }, { delay: 500 })
  // Not awaited yet, because the other relay must send its acknowledgements while the real one is
  // still held back.
  const first = anna.say(chat, 'one')
  const { id } = await until(() => {
    const sent = honest.frames
      .slice(start)
      .find(({ dir, type }) => dir === 'in' && type === 'envelope')
    expect(sent).toBeDefined()
    return sent!
  })
  for (const chatId of [chat, 'hers:chat'])
    hers.client('anna').send({ type: 'ack', payload: { eventId: id, chatId } })
  hers.client('anna').send({ type: 'event', payload: { type: 'last', chatId: 'hers:chat' } })
  // A negative check proves nothing until something has arrived, so this waits for the event sent
  // after the two acknowledgements.
  await new Promise((resolve) => router.onServerEvent(resolve))
  expect(states).not.toContain(`${id} acked`)
  await first

  const target = { chatId: chat, poolId: pool!.id, envelopeId: id, address: hers.url }
  const frames = hostileFrames(6000, target, 'hostile')
  const texts = ['one']
  while (frames.length) {
    for (const frame of frames.splice(0, 600)) hers.client('anna').send(frame)
    // The length is read before the push: at 1, boris says "message 1"; at 2, anna says "message
    // 2".
    const author = texts.length % 2 ? boris : anna
    texts.push(`message ${texts.length}`)
    await author.say(chat, texts.at(-1)!)
  }
  // In the end she says nothing at all.
  hers.rule({}, 'drop')
  await anna.say(chat, 'last')
  await untilAllRead(chat, all, [...texts, 'last'])

  expect(lost).toEqual([])
  expect(await anna.members(chat)).toEqual(members)
  expect(router.servingForChat(chat)).toEqual([addressFor(honest, 'anna')])
  // The order key is in microseconds, so dividing by 1000 gives milliseconds. Had the relay's
  // shifted clock been adopted, the difference would be about a year instead of under a minute.
  expect(Math.abs(orderKeyNow(chat) / 1000 - Date.now())).toBeLessThan(60_000)
  const heard = hers.frames.filter(({ dir }) => dir === 'in').map(({ text }) => text)
  // The honest pool's id must not leak into anything sent to the other relay.
  expect(heard.join()).not.toContain(pool!.id)
  // Nobody was made to fetch history that was not missing.
  const requests = honest.frames
    .slice(start)
    .filter(({ dir, text }) => dir === 'in' && (JSON.parse(text) as { cl?: string }).cl === 'q')
  expect(requests).toEqual([])
})
