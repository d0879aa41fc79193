/*
 * Checks when another copy of a logged message replaces the first one. A group is founded, a
 * message is sent, and Ivan is admitted only afterwards, so that the first copy is unreadable to
 * him but readable to Boris. The first test sends copies through the relay and compares what both
 * members show; the second calls `takeReadableCopy` directly and compares the logged envelope.
 */
import { beforeEach, expect, it } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { groupOf, untilJoined } from '@test/support/chat/group'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'
import { parseTransport } from '@/protocol/events/envelope'
import { sealEvent } from '../send/sealing'
import { openOwn, unsealed } from '../send/sign-again'
import { takeReadableCopy } from './take-readable-copy'

beforeEach(useVirtualTime)

it('takes another copy of a message only from its author, and only if it could not read the first', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'])
  const [anna, boris] = all
  const id = await anna.say(chat, 'Tea?')
  await until(async () => expect(await boris.messages(chat)).toMatchObject([{ text: 'Tea?' }]))
  const ivan = await ChatClient.named('ivan', relay)
  await boris.admit(ivan, chat)
  await untilJoined(chat, [anna, boris, ivan])
  await until(async () => expect(await ivan.messages(chat)).toMatchObject([{ undecrypted: true }]))

  // A copy counts only if it has the id and the time of the first one.
  const { timestamp: ts } = (await anna.db.rawEvents.get(id))!
  const sendCopy = async ({ service, avatar }: ChatClient, author: string, text: string) => {
    const event = { T: 'M', S: author, m: text }
    const copy = await sealEvent(service, avatar, event, { chatId: chat, id, ts })
    service.wsAdapter.sendTransportEnvelopeNoAck(copy)
  }
  const shown = async () => {
    const texts = await Promise.all([boris, ivan].map((client) => client.messages(chat)))
    return texts.map((messages) => messages.map(({ text }) => text))
  }
  // The first of these copies names another author than the logged message. The second names Anna,
  // but Boris has sealed it, so its verification fails.
  await sendCopy(boris, boris.did, 'By Boris')
  await sendCopy(boris, anna.did, 'By Boris as Anna')
  // Marks the point by which the copies sent before it should have had their effect, since a
  // refused copy leaves nothing to wait for.
  await boris.say(chat, 'Done')
  await until(async () =>
    expect(await shown()).toEqual([
      ['Tea?', 'Done'],
      ['', 'Done'],
    ]),
  )

  // Ivan cannot read the first copy, so for him only the author and the type have to match, and he
  // takes the new text. Boris can compare the texts and keeps 'Tea?'.
  await sendCopy(anna, anna.did, 'Coffee?')
  await until(async () =>
    expect(await shown()).toEqual([
      ['Tea?', 'Done'],
      ['Coffee?', 'Done'],
    ]),
  )
  const [kept, first] = await Promise.all([boris, anna].map(({ db }) => db.rawEvents.get(id)))
  expect(kept!.envelope).toBe(first!.envelope)
})

it('keeps the copy that more members can read, even if the first one is repeated', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'])
  const [anna, boris] = all
  const id = await anna.say(chat, 'Tea?')
  const logged = async () => (await boris.db.rawEvents.get(id))?.envelope
  await until(async () => expect(await logged()).toBeDefined())
  const first = parseTransport((await logged())!)!
  const ivan = await ChatClient.named('ivan', relay)
  await boris.admit(ivan, chat)
  await untilJoined(chat, [anna, boris, ivan])

  const { metadata, content } = (await openOwn(anna.service, first))!
  // The same text is sealed again now that Ivan is a member, so the second copy has all readers of
  // the first and him as well.
  const event = unsealed({ ...metadata, ...content })
  const binding = { chatId: chat, id, ts: first.ts }
  const second = await sealEvent(anna.service, anna.avatar, event, binding)
  // The second copy replaces the first because it keeps its readers. When the first is repeated,
  // it would leave out Ivan, so the log stays as it is.
  for (const copy of [second, first]) {
    await takeReadableCopy(boris.service, copy)
    expect(await logged()).toBe(JSON.stringify(second))
  }
})
