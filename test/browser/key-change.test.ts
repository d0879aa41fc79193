import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type HotKeyAnnouncement, rotateOwnHotKey } from '@/keys/identity/hot-key-rotation'
import * as build from '@/protocol/events/builders'
import { Person } from '../support/person'
import { ChatLine, foundChat, handKeys } from './support/chat-line'
import { startRelay } from './support/relay'

let relay: Awaited<ReturnType<typeof startRelay>>
beforeAll(async () => {
  relay = await startRelay()
})
afterAll(() => relay.stop())

const lines: ChatLine[] = []
afterEach(() => Promise.all(lines.splice(0).map((line) => line.close())))

/** All that was said in a chat, in order. */
async function historyOf(chat: string): Promise<string[]> {
  const frames = await relay.frames()
  const sent = frames.filter((frame) => frame.chat === chat && frame.dir === 'in')
  return sent.filter(({ type }) => type === 'envelope').map(({ text }) => text)
}

/** Changes a person's hot key and tells it in the chat. */
async function changeKey(line: ChatLine, everybody: ChatLine[]): Promise<void> {
  const { chatId, person } = line
  const { db, cold, hot, publicKeys, pending, store } = person
  const announce = async (key: HotKeyAnnouncement) => {
    const event = build.buildKeyRotationEnvelope(
      person.did,
      key.previousHotPublicKey,
      key.newHotPublicKey,
      key.coldKeyProof,
      key.coldPublicKey,
    )
    const text = await line.say(event)
    for (const each of everybody) await each.apply(await each.hear(text))
    return { published: [chatId], refused: [] }
  }
  const personalState = () => ({ publishHotKey: async () => true })
  const surroundings = { db, cold, hot, publicKeys, pending, store, personalState }
  await rotateOwnHotKey(person.avatar, announce, undefined, surroundings)
}

test.each(['basic', 'enhanced'] as const)('a new hot key, encryption "%s"', async (mode) => {
  const [anna, boris] = (await foundChat(relay.url, 'group', mode, ['anna', 'boris'])) as [
    ChatLine,
    ChatLine,
  ]
  lines.push(anna, boris)
  const message = ({ person }: ChatLine, text: string) =>
    build.buildMessageEnvelope(person.did, text)
  await boris.hear(await anna.say(message(anna, 'a year ago')))
  const underWay = await boris.seal(message(boris, 'sealed before'))
  const earlierKey = await anna.person.hotPublicKey()

  await changeKey(anna, [anna, boris])
  expect(await anna.person.hotPublicKey()).not.toBe(earlierKey)
  for (const text of [await boris.say(message(boris, 'next')), await boris.send(underWay)])
    expect((await anna.hear(text)).content).toMatchObject({ m: expect.any(String) })
  const next = await boris.hear(await anna.say(message(anna, 'with the new key')))
  expect(next.verdict).toMatchObject({ level: 'verified' })

  const { avatar } = anna.person
  const thief = { ...avatar, id: 'thief' }
  await anna.person.db.avatars.put(thief)
  anna.person.avatar = thief
  const stolen = await anna.seal(build.buildDeleteEnvelope(anna.person.did, 'message'))
  anna.person.avatar = avatar
  expect((await boris.read(stolen)).verdict).toMatchObject({ level: 'rejected' })

  const farewell = await anna.say(build.buildLeaveEnvelope(anna.person.did))
  await boris.apply(await boris.hear(farewell))

  // Vera learns the seats as they are now, and then the whole history.
  const vera = await ChatLine.open(await Person.named('vera'), anna.chatId, mode, relay.url)
  lines.push(vera)
  await handKeys(boris.person, vera.person, vera.chatId)
  await vera.person.db.chatIntroductions.bulkPut(await boris.person.db.chatIntroductions.toArray())
  const history = await historyOf(vera.chatId)
  expect(history.length).toBe(8)
  for (const text of history) {
    const { metadata: event } = await vera.read(text)
    vera.person.log.push({ chatId: vera.chatId, event })
  }
  for (const text of history)
    for (const reader of [vera, boris]) {
      const { verdict, metadata, content } = await reader.read(text)
      expect(verdict, metadata.T).toMatchObject({ level: 'verified' })
      const isReadable = metadata.T === 'M' && (mode === 'basic' || reader === boris)
      if (isReadable) expect(content).toMatchObject({ m: expect.any(String) })
    }
})
