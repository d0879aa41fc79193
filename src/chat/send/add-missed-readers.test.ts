/*
 * Checks that a group member whom the author's device did not know of when it sent something can
 * read it in the end. The author is kept from the news of Ivan's joining by a cut line, a removal
 * or dropped frames, writes meanwhile, and then learns of him. The device is then to encrypt its
 * events again under the same ids, with a key for him. The tests wait for the relay to fall quiet
 * before they cut a line or drop frames, so that earlier traffic does not blur what was missed.
 */
import { beforeEach, expect, it } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { groupOf, untilAllRead, untilJoined, untilQuiet } from '@test/support/chat/group'
import { invite, rejoin } from '@test/support/chat/joining'
import { filesOf, randomFile, untilRow } from '@test/support/files/file-members'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'
import { parseTransport } from '@/protocol/events/envelope'

beforeEach(useVirtualTime)

/** Creates a group of Anna and Boris, which Ivan is to join. */
async function groupAndNewcomer() {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'])
  const [anna, boris] = all
  const ivan = await ChatClient.named('ivan', relay)
  return { relay, chat, all, anna, boris, ivan }
}

it.each(['connected', 'busy', 'away'])(
  'reaches a member who joined while the author was away, and is %s when the author returns',
  async (state) => {
    const { relay, chat, anna, boris, ivan } = await groupAndNewcomer()
    await anna.say(chat, 'Before')
    await untilQuiet(relay)

    // Anna is offline for a minute, in which Boris admits Ivan.
    relay.client('anna').cut({ outMs: 60_000 })
    await boris.admit(ivan, chat)
    await untilJoined(chat, [boris, ivan])
    await untilQuiet(relay)
    const before = relay.frames.length
    const id = await anna.say(chat, 'Tea?')
    await anna.service.editMessage(id, 'Coffee?')
    const fileId = await filesOf(anna).sendFile(chat, randomFile(100))
    // She still counts two members, so the message, the edit and the file were encrypted without a
    // key for Ivan.
    expect(await anna.members(chat)).toHaveLength(2)

    const untilSent = async () => {
      await untilJoined(chat, [anna, boris, ivan])
      await until(async () => expect((await boris.messages(chat)).at(-1)?.text).toBe('Coffee?'))
      await untilQuiet(relay)
    }
    if (state === 'busy') {
      // Ivan's envelopes are dropped until Anna has sent her copies. He then gets the recorded
      // ones in one burst, unreadable first copies and readable repeats alike.
      const release = relay.rule({ client: 'ivan', type: 'envelope' }, 'drop')
      await untilSent()
      release()
      for (const { client, dir, type, text } of relay.frames.slice(before))
        if (client === 'anna' && dir === 'in' && type === 'envelope')
          relay.client('ivan').send(text)
    }
    if (state === 'away') {
      // Ivan is out while Anna repeats her events, and she is gone when he returns, so he has to
      // manage without her help.
      relay.client('ivan').cut({ outMs: 1e9 })
      await untilSent()
      relay.client('anna').cut({ outMs: 1e9 })
      relay.client('ivan').cut({ outMs: 0 })
    }
    // Ivan joined after "Before" was written, so the repeat must not open it to him. "Coffee?"
    // shows that he can read the edit as well.
    await until(async () =>
      expect(await ivan.messages(chat)).toMatchObject([{ undecrypted: true }, { text: 'Coffee?' }]),
    )
    // The announcement of the file is repeated too, not just the texts.
    await untilRow(ivan, fileId)
  },
)

it('reaches a member who joined while the author was removed, once the author is back', async () => {
  const { relay, chat, all, anna, boris, ivan } = await groupAndNewcomer()
  await untilQuiet(relay)

  relay.client('boris').cut({ outMs: 1e9 })
  await anna.service.removeParticipant(chat, boris.did)
  await anna.admit(ivan, chat)
  await untilJoined(chat, [anna, ivan])
  // Boris knows neither of his removal nor of Ivan, so this message has no key for Ivan.
  const id = await boris.say(chat, 'Tea?')
  await until(async () => expect(await boris.db.rawEvents.get(id)).toBeDefined())
  relay.client('boris').cut({ outMs: 0 })
  const untilRemoved = async () =>
    expect((await boris.members(chat)).map(({ did }) => did)).not.toContain(boris.did)
  // He has to learn of the removal first, or the rejoining below would not start from a lost seat.
  await until(untilRemoved)
  await untilQuiet(relay)

  await rejoin(
    boris.service,
    boris.avatar,
    await invite(anna.service, anna.avatar, chat, boris.did),
  )
  await untilAllRead(chat, all, ['Tea?'])
  // Ivan was already seated when Boris wrote, so he is owed the message although Boris was out of
  // the group then.
  await untilAllRead(chat, [ivan], ['Tea?'])
})

it('reaches a member of whom the author hears just as the line is lost', async () => {
  const { relay, chat, anna, boris, ivan } = await groupAndNewcomer()
  await untilQuiet(relay)

  // Anna's line stays up, but she neither hears of Ivan nor gets her message confirmed.
  const releases = ['envelope', 'ack'].map((type) => relay.rule({ client: 'anna', type }, 'drop'))
  const before = relay.frames.length
  await boris.admit(ivan, chat)
  await untilJoined(chat, [boris, ivan])
  const missed = relay.frames
    .slice(before)
    .filter(({ client, dir, type }) => client !== 'anna' && dir === 'in' && type === 'envelope')
  await anna.say(chat, 'Tea?')
  // The first copy has reached Boris, yet for Anna it is still unconfirmed and would be sent once
  // more after a reconnect.
  await until(async () => expect(await boris.messages(chat)).toHaveLength(1))
  relay.client('anna').cut({ outMs: 20_000 })
  await until(() => expect(anna.service.wsAdapter.isConnected()).toBe(false))
  // The news of Ivan is handed to her directly while she is offline. The new copy must then
  // replace the waiting one, which would otherwise go out in its place.
  for (const { text } of missed)
    void anna.service.receiveIntake.admit(parseTransport(text)!, 'live')
  await until(async () => expect(await anna.members(chat)).toHaveLength(3))
  // Had she reconnected by now, the test would miss the case of a first copy that is still
  // waiting.
  expect(anna.service.wsAdapter.isConnected()).toBe(false)
  // The rules end before the line returns, so that the new copy can be confirmed.
  for (const release of releases) release()
  await untilAllRead(chat, [anna, boris, ivan], ['Tea?'])
})
