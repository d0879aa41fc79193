/*
 * Lets Anna change her hot key in the middle of a conversation and checks that messages from
 * before and after it still verify. The change goes out as an event that each member applies, so
 * the order of sending, receiving and applying matters. Afterwards Vera reads the whole history
 * from the relay's record, knowing the later state first, and has to reach the same verdicts as
 * Boris, who was there.
 */
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type HotKeyAnnouncement, rotateOwnHotKey } from '@/keys/identity/hot-key-rotation'
import * as build from '@/protocol/events/builders'
import { Person } from '../support/person'
import { ChatConnection, createJoinedChat, shareChatKeys } from './support/chat-connection'
import { startRelay } from './support/relay'

let relay: Awaited<ReturnType<typeof startRelay>>
beforeAll(async () => {
  relay = await startRelay()
})
afterAll(() => relay.stop())

const lines: ChatConnection[] = []
// `splice(0)` empties the list as it hands over the connections, so those of one mode are not
// closed a second time after the next.
afterEach(() => Promise.all(lines.splice(0).map((line) => line.close())))

/** Returns every envelope sent to a chat, in order. */
async function historyOf(chat: string): Promise<string[]> {
  const frames = await relay.frames()
  // 'in' selects what clients have sent to the relay. Its deliveries to the members would list the
  // same envelope again.
  const sent = frames.filter((frame) => frame.chat === chat && frame.dir === 'in')
  return sent.filter(({ type }) => type === 'envelope').map(({ text }) => text)
}

/** Rotates a user's hot key and announces it in the chat. */
async function changeKey(line: ChatConnection, everybody: ChatConnection[]): Promise<void> {
  const { chatId, person } = line
  const { db, cold, hot, publicKeys, pending, store } = person
  // Called by `rotateOwnHotKey` with the old key, the new key and the proof made with the cold
  // key. It resolves after everybody given, Anna included, has applied the event.
  const announce = async (key: HotKeyAnnouncement) => {
    const event = build.buildKeyRotationEnvelope(
      person.did,
      key.previousHotPublicKey,
      key.newHotPublicKey,
      key.coldKeyProof,
      key.coldPublicKey,
    )
    const text = await line.sendEvent(event)
    for (const each of everybody) await each.apply(await each.receive(text))
    return { published: [chatId], refused: [] }
  }
  const personalState = () => ({ publishHotKey: async () => true })
  const surroundings = { db, cold, hot, publicKeys, pending, store, personalState }
  await rotateOwnHotKey(person.avatar, announce, undefined, surroundings)
}

test.each(['basic', 'enhanced'] as const)(
  'verifies messages from before and after a hot key rotation, encryption "%s"',
  async (mode) => {
    const [anna, boris] = (await createJoinedChat(relay.url, 'group', mode, ['anna', 'boris'])) as [
      ChatConnection,
      ChatConnection,
    ]
    lines.push(anna, boris)
    const message = ({ person }: ChatConnection, text: string) =>
      build.buildMessageEnvelope(person.did, text)
    await boris.receive(await anna.sendEvent(message(anna, 'a year ago')))
    // Sealed now but sent after Anna's change, as happens to a message that is under way at that
    // moment.
    const underWay = await boris.seal(message(boris, 'sealed before'))
    const earlierKey = await anna.person.hotPublicKey()

    await changeKey(anna, [anna, boris])
    expect(await anna.person.hotPublicKey()).not.toBe(earlierKey)
    for (const text of [await boris.sendEvent(message(boris, 'next')), await boris.send(underWay)])
      expect((await anna.receive(text)).content).toMatchObject({ m: expect.any(String) })
    const next = await boris.receive(await anna.sendEvent(message(anna, 'with the new key')))
    expect(next.verdict).toMatchObject({ level: 'verified' })

    const { avatar } = anna.person
    // Signing looks up the key by the avatar's id. A copy under another id therefore signs with a
    // different key while the event still claims Anna's DID.
    const thief = { ...avatar, id: 'thief' }
    await anna.person.db.avatars.put(thief)
    anna.person.avatar = thief
    const stolen = await anna.seal(build.buildDeleteEnvelope(anna.person.did, 'message'))
    // Put back at once, because Anna's farewell below has to carry her real signature.
    anna.person.avatar = avatar
    expect((await boris.read(stolen)).verdict).toMatchObject({ level: 'rejected' })

    const farewell = await anna.sendEvent(build.buildLeaveEnvelope(anna.person.did))
    await boris.apply(await boris.receive(farewell))

    // Vera gets the current seats first, and then the whole history.
    const vera = await ChatConnection.open(await Person.named('vera'), anna.chatId, mode, relay.url)
    lines.push(vera)
    await shareChatKeys(boris.person, vera.person, vera.chatId)
    await vera.person.db.chatIntroductions.bulkPut(
      await boris.person.db.chatIntroductions.toArray(),
    )
    const history = await historyOf(vera.chatId)
    // Six are sent in this test: two messages by Anna, two by Boris, the key change and the
    // farewell. The other two come from setting up the chat. The stolen event is sealed and read
    // but not sent, so it is not among them.
    expect(history.length).toBe(8)
    // This pass just fills Vera's log, and its verdicts are ignored. Verifying waits for the
    // second loop, when the key change and the farewell are known whatever their place in the
    // history.
    for (const text of history) {
      const { metadata: event } = await vera.read(text)
      vera.person.log.push({ chatId: vera.chatId, event })
    }
    for (const text of history)
      for (const reader of [vera, boris]) {
        const { verdict, metadata, content } = await reader.read(text)
        expect(verdict, metadata.T).toMatchObject({ level: 'verified' })
        // In "enhanced" mode Vera's view of the content is not checked, since she came after these
        // messages were sealed. Boris must be able to read them in both modes.
        const isReadable = metadata.T === 'M' && (mode === 'basic' || reader === boris)
        if (isReadable) expect(content).toMatchObject({ m: expect.any(String) })
      }
  },
)
