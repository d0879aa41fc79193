/*
 * Runs three chat clients against a test relay and checks that altered or wrongly signed envelopes
 * change nothing that boris sees. Each table entry delivers one bad envelope, either by having the
 * relay alter his copy or by sending it from another client. A valid message follows each entry
 * and must still appear. The chats and the list of expected texts carry over from one entry to the
 * next, so the order of entries matters.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { Relay } from '@dev/relay/relay'
import { ChatClient } from '@test/support/chat/chat-client'
import { newBase64KeyPair } from '@test/support/identity'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { sealUnder } from '@/keys/epochs/epoch-seals'
import * as build from '@/protocol/events/builders'
import { opaqueId } from '@/protocol/encoding'
import { bindEnvelope, createTransportEnvelope } from '@/protocol/events/envelope'
import { envelopeSigner } from '@/protocol/crypto/signatures'
import type { ProtocolEvent } from '@/protocol/types'

let relay: Relay
let anna: ChatClient
let boris: ChatClient
/** The attacker: an ordinary member who holds all keys of both chats. */
let mallory: ChatClient
let chat: string
/**
 * The second chat has the same members, so an envelope moved there is not refused merely because
 * its sender is a stranger. It must show only its first message throughout.
 */
let other: string

beforeEach(async () => {
  relay = await testRelay()
  relay.set({ replayMs: 60_000 })
  ;[anna, boris, mallory] = (await Promise.all(
    ['anna', 'boris', 'mallory'].map((name) => ChatClient.named(name, relay)),
  )) as [ChatClient, ChatClient, ChatClient]
  const found = async () => {
    const id = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
    for (const guest of [boris, mallory]) await anna.admit(guest, id)
    // Boris must know all three members before the test takes his member list as the baseline.
    await until(async () => expect(await boris.members(id)).toHaveLength(3))
    return id
  }
  ;[chat, other] = [await found(), await found()]
  await anna.say(chat, 'Tea?')
  await boris.say(other, 'Coffee?')
  await until(async () => expect(await shown()).toEqual([['Tea?'], ['Coffee?']]))
})

/**
 * The texts that Boris sees. Skips the original of a tampered message, which may still arrive
 * intact through sync.
 */
const textsIn = async (id: string) =>
  (await boris.messages(id)).map(({ text }) => text).filter((text) => text !== 'as written')
const shown = () => Promise.all([chat, other].map(textsIn))

/**
 * Sends an event from Mallory under whichever sender it names, signed with her key or `privateKey`.
 */
async function forge(event: ProtocolEvent, chatId = chat, privateKey?: string): Promise<void> {
  const { keys, wsAdapter } = mallory.service
  const id = opaqueId()
  const meta = (await keys.chatKeys.getCurrentMetaKey(chatId))!
  const envelope = createTransportEnvelope(id, chatId, 'e')
  // The event is bound to the same chat, id and time as its envelope, so a refusal cannot come
  // from a mismatch between the two.
  const bound = bindEnvelope({ ...event }, { chatId, id, ts: envelope.ts })
  // The hot key signature is mallory's even if the event names another sender.
  const signed = privateKey
    ? await envelopeSigner.sign(bound, privateKey)
    : { ...bound, sig: await keys.hotKeys.signMetadata(mallory.avatar.id, bound) }
  // Sealed under the chat's current key, so boris can decrypt it and has to judge the content.
  const e = await sealUnder(meta.key, JSON.stringify(signed))
  wsAdapter.sendTransportEnvelopeNoAck({ ...envelope, e })
}

/** Sends a message from Anna and has the relay alter Boris's copy. */
async function tamper(action: Parameters<Relay['rule']>[1]): Promise<void> {
  const stop = relay.rule({ client: 'boris', type: 'envelope', chat }, action)
  const id = await anna.say(chat, 'as written')
  // The rule must stay until the relay has acknowledged the message, or it could be lifted before
  // the message is handled.
  await relay.seen({ client: 'anna', type: 'ack', id })
  stop()
}

/**
 * Anna publishes this herself, so the sender is genuine and only the chat is wrong for the
 * targeted message.
 */
const sendElsewhere = (event: ProtocolEvent) =>
  anna.service.publishOwnEnvelope(event, other, opaqueId())

const messageIn = async (id: string) => (await boris.messages(id))[0]!.id

const attacks: [string, () => Promise<unknown>][] = [
  ['metadata changed in one character', () => tamper({ damage: 'e' })],
  ['content changed in one character', () => tamper({ damage: 'p' })],
  ['an envelope moved to another chat', () => tamper({ set: { c: other } })],
  ['an envelope moved to another time', () => tamper({ set: { ts: 5 } })],
  ['an envelope under another id', () => tamper({ set: { id: 'another' } })],
  ['a member who speaks as another', () => forge(build.buildLeaveEnvelope(anna.did))],
  [
    'a join signed with a foreign key',
    async () => {
      // The join carries mallory's real public key, but the signature comes from a freshly made
      // pair, so the two do not match.
      const key = (await mallory.service.keys.hotKeys.publicKey(mallory.avatar.id))!
      const { privateKey } = await newBase64KeyPair()
      await forge(build.buildJoinEnvelope(mallory.did, key, 'Anna'), chat, privateKey)
    },
  ],
  [
    'a deletion by the author, sent in another chat',
    async () => sendElsewhere(build.buildDeleteEnvelope(anna.did, await messageIn(chat))),
  ],
  [
    'an edit by the author, sent in another chat',
    async () => sendElsewhere(build.buildEditEnvelope(anna.did, await messageIn(chat), 'Coffee?')),
  ],
  [
    'a plain member who deletes a message of somebody else',
    async () => forge(build.buildDeleteEnvelope(mallory.did, await messageIn(chat))),
  ],
  ['an event of the wrong shape', () => forge({ T: ['M'], S: 5 } as never)],
]

it('rejects forged and tampered envelopes and still shows the next valid message', async () => {
  const expected = ['Tea?']
  const members = await boris.members(chat)
  for (const [attack, strike] of attacks) {
    // Spying again on the same method keeps the existing spy, so the calls are cleared to count
    // only those of this entry.
    const lines = (['warn', 'error'] as const).map((level) => vi.spyOn(console, level).mockClear())
    await strike()
    expected.push(attack)
    await anna.say(chat, attack)
    // The entry's name is also the text of the valid message, so after the first entry the chat
    // shows "Tea?" and "metadata changed in one character".
    await until(async () => expect(await shown(), attack).toEqual([expected, ['Coffee?']]))
    expect(await boris.members(chat), attack).toEqual(members)
    // The shown texts cannot tell a refused envelope from one that did not arrive, so something
    // must also have been logged.
    expect(lines.flatMap(({ mock }) => mock.calls).length, attack).toBeGreaterThan(0)
  }
})
