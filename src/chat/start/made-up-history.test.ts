/*
 * Feeds clients history responses that are invented or cannot be verified yet, and measures how
 * many rows they store. `flood` sends the events through a `HostileMember` under the tag of the
 * victim's own sync session, and `rowsIn` counts what stayed in the victim's database. The counts
 * are compared with an earlier count or with `MAX_UNVERIFIED_EVENTS`, and several tests then check
 * that real messages still arrive. Counting makes sense only after `untilQuiet` or `until`, since
 * the clients handle envelopes in the background.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { groupOf, untilAllRead, untilJoined, untilQuiet } from '@test/support/chat/group'
import { HostileMember } from '@test/support/chat/hostile'
import { invite, join, openInvitation } from '@test/support/chat/joining'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'
import { opaqueId } from '@/protocol/encoding'
import { buildMessageEnvelope } from '@/protocol/events/builders'
import { encodePayload } from '@/protocol/events/envelope'
import { nowMicroseconds } from '@/protocol/time'
import type { TransportEnvelope } from '@/protocol/types'
import { MAX_UNVERIFIED_EVENTS } from '@/sync/exchange/answer-trust'
import type { SyncEvent } from '@/sync/wire/frames'

beforeEach(useVirtualTime)

const OPEN = { encryptionMode: 'basic', inviteMode: 'open' } as const

/**
 * The outer id and time are copied from the envelope, so the two levels agree. `st` and `et` are
 * fixed, so this is suitable only for message envelopes.
 */
const toSyncEvent = (envelope: TransportEnvelope): SyncEvent => ({
  id: envelope.id,
  ts: envelope.ts,
  env: JSON.stringify(envelope),
  st: 'messages',
  et: 'M',
})

/** Builds events that nobody wrote. */
const madeUp = (chat: string, count: number, e = 'sealed'): SyncEvent[] =>
  Array.from({ length: count }, () =>
    toSyncEvent({ v: 3, id: opaqueId(), c: chat, ts: nowMicroseconds(), e }),
  )

/** Sends a client history responses of `events` that seem to answer its latest request. */
async function flood(liar: HostileMember, victim: ChatClient, events: readonly SyncEvent[]) {
  // The tag comes from the victim itself, so that the response matches a request it really made.
  // The victim must already have a sync session for this chat; without one this line throws.
  const rt = victim.service.sync!.sessionOf(liar.chatId)!.tag!
  // Splits the events into responses of at most 500: 2000 events give four, starting at 0, 500,
  // 1000 and 1500.
  for (let at = 0; at < events.length; at += 500) {
    const response = await liar.respond({ rt, events: events.slice(at, at + 500) })
    liar.send({ ...response, cl: 'r', sy: 'r', rt })
  }
}

/**
 * Real events count too, which is why the tests take a base count or allow a small margin.
 */
const rowsIn = ({ db }: ChatClient, chatId: string) => db.rawEvents.where({ chatId }).count()

describe('made-up history', () => {
  it('is not stored if it comes from a removed member or from a stranger with the key', async () => {
    const relay = await testRelay()
    const { chat, all } = await groupOf(relay, ['anna', 'boris', 'mallory', 'vera'], OPEN)
    const [anna, boris, mallory, vera] = all
    const stranger = await ChatClient.named('stranger', relay)
    // The stranger opens the invitation but never joins, so he can read the chat without being a
    // member.
    await openInvitation(
      stranger.service,
      stranger.avatar,
      await invite(anna.service, anna.avatar, chat),
    )
    // Mallory still has what she knew as a member, but no longer has a seat.
    await anna.service.removeParticipant(chat, mallory.did)
    await anna.say(chat, 'one')
    await untilAllRead(chat, [anna, boris, vera], ['one'])
    await untilQuiet(relay)

    const before = await rowsIn(boris, chat)
    for (const liar of [mallory, stranger])
      await flood(new HostileMember(liar, chat), boris, madeUp(chat, 1000))
    await untilQuiet(relay)
    // The count must match exactly: not one of the 2 × 1000 events may leave a row.
    expect(await rowsIn(boris, chat)).toBe(before)
  })

  it('is kept in small numbers from members, and not passed on to a newcomer', async () => {
    const relay = await testRelay()
    const { chat, all } = await groupOf(relay, ['anna', 'boris', 'mallory'], OPEN)
    const [anna, boris, mallory] = all
    await anna.say(chat, 'one')
    await untilAllRead(chat, all, ['one'])
    await untilQuiet(relay)
    const before = await rowsIn(boris, chat)
    await flood(new HostileMember(mallory, chat), boris, madeUp(chat, 2000))
    await untilQuiet(relay)
    // Mallory is a member, so some of her events may stay, but 2000 of them must not add more rows
    // than the limit.
    expect(await rowsIn(boris, chat)).toBeLessThanOrEqual(before + MAX_UNVERIFIED_EVENTS)

    // With Anna and Mallory gone, whatever Vera receives about the past comes from Boris, who
    // still holds made-up rows.
    for (const { fuse } of [anna, mallory]) fuse.blow()
    for (const name of ['anna', 'mallory']) relay.client(name).cut({ outMs: Infinity })
    const vera = await ChatClient.named('vera', relay)
    await boris.admit(vera, chat)
    await untilAllRead(chat, [boris, vera], ['one'])
    await untilQuiet(relay)
    // The margin of 10 leaves room for the events of Vera's own joining.
    expect(await rowsIn(vera, chat)).toBeLessThan(before + 10)
  })

  it('does not keep a newcomer from the real history', async () => {
    const relay = await testRelay()
    const { chat, all } = await groupOf(relay, ['anna', 'mallory'], OPEN)
    const [anna, mallory] = all
    await anna.say(chat, 'one')
    await untilAllRead(chat, all, ['one'])
    // Without a bootstrap Vera has to ask the members for the history, which gives Mallory the
    // chance to answer.
    const invitation = { ...(await invite(anna.service, anna.avatar, chat)), bootstrap: [] }
    await untilQuiet(relay)
    // Anna does not hear Vera's request while this rule stands, so the made-up answer comes first.
    const silence = relay.rule({ client: 'anna', type: 'envelope' }, 'drop')
    const vera = await ChatClient.named('vera', relay)
    await join(vera.service, vera.avatar, invitation)
    // This must follow the join, because `flood` needs the session that Vera's client opens for
    // the chat.
    await flood(new HostileMember(mallory, chat), vera, madeUp(chat, 2000))
    await untilQuiet(relay)
    expect(await rowsIn(vera, chat)).toBeLessThanOrEqual(MAX_UNVERIFIED_EVENTS + 10)

    // Vera may already hold her full share of unverified events. The real history must get in all
    // the same.
    silence()
    relay.client('anna').cut()
    await untilAllRead(chat, [anna, vera], ['one'])
    await untilJoined(chat, [anna, vera])
  })

  it('differs from real messages that come before the seat of their author: all of those are shown once it is here', async () => {
    const relay = await testRelay()
    const { chat, all } = await groupOf(relay, ['anna', 'boris', 'clara'], OPEN)
    const [anna, boris, clara] = all
    // One hundred more than a client keeps unverified, so they cannot all be stored at the first
    // attempt.
    const texts = Array.from({ length: MAX_UNVERIFIED_EVENTS + 100 }, (_, number) => `${number}`)
    await Promise.all(texts.map((text) => clara.say(chat, text)))
    const written = () => boris.db.rawEvents.where({ chatId: chat }).toArray()
    const messages = async () =>
      (await written()).filter(({ envelopeType }) => envelopeType === 'M')
    // Boris replays these messages from his own database below, so he must have the full set
    // first.
    await until(async () => expect(await messages()).toHaveLength(texts.length))
    const invitation = { ...(await invite(anna.service, anna.avatar, chat)), bootstrap: [] }
    await untilQuiet(relay)

    // None of the three members hears Vera, so she does not get Clara's seat before the messages.
    const silences = ['anna', 'boris', 'clara'].map((client) =>
      relay.rule({ client, type: 'envelope' }, 'drop'),
    )
    const vera = await ChatClient.named('vera', relay)
    await join(vera.service, vera.avatar, invitation)
    const events = (await messages()).map(({ envelope }) =>
      toSyncEvent(JSON.parse(envelope) as TransportEnvelope),
    )
    // `HostileMember` serves only as the sender here; the events are genuine. Vera cannot tell,
    // because she does not know their author yet.
    await flood(new HostileMember(boris, chat), vera, events)
    await untilQuiet(relay)
    expect(await rowsIn(vera, chat)).toBeLessThanOrEqual(MAX_UNVERIFIED_EVENTS + 10)

    for (const silence of silences) silence()
    // Anna's return brings the missing seat. Vera must then show all the texts, including those
    // that had found no room.
    relay.client('anna').cut()
    await until(async () =>
      expect(await vera.db.messagesView.where({ chatId: chat, type: 'text' }).count()).toBe(
        texts.length,
      ),
    )
  })

  it('is not kept in a public channel, whose readers may pass on what its author signed', async () => {
    const relay = await testRelay()
    const { chat, all } = await groupOf(relay, ['anna'], {
      chatType: 'channel',
      encryptionMode: 'none',
    })
    const [anna] = all
    const [boris, stranger] = [
      await ChatClient.named('boris', relay),
      await ChatClient.named('stranger', relay),
    ]
    for (const reader of [boris, stranger])
      await openInvitation(
        reader.service,
        reader.avatar,
        await invite(anna.service, anna.avatar, chat),
      )
    await anna.say(chat, 'one')
    await untilAllRead(chat, [anna, boris, stranger], ['one'])
    await untilQuiet(relay)

    const before = await rowsIn(boris, chat)
    // The post names Anna as its author, but the stranger sends it. The channel is not encrypted,
    // so Boris can read the post and has to refuse it on other grounds.
    const post = buildMessageEnvelope(anna.did, 'Buy my coins')
    await flood(new HostileMember(stranger, chat), boris, madeUp(chat, 1000, encodePayload(post)))
    await untilQuiet(relay)
    expect(await rowsIn(boris, chat)).toBe(before)

    // Anna is away, so 'one' has to come from a reader. The array must match in length too, so the
    // made-up post would fail the check.
    relay.client('anna').cut({ outMs: Infinity })
    const vera = await ChatClient.named('vera', relay)
    await openInvitation(vera.service, vera.avatar, await invite(anna.service, anna.avatar, chat))
    await until(async () => expect(await vera.messages(chat)).toMatchObject([{ text: 'one' }]))
  })
})
