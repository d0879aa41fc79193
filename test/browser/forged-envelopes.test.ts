/*
 * Takes genuine encrypted messages, changes one detail in each and checks that the receiving side
 * refuses them for the expected reason. A case table supplies functions that turn a genuine
 * envelope into a forged one. The test seals three messages as Anna, forges the middle one and
 * lets Boris decrypt and verify the batch. The cases common to both encryption modes are joined
 * with a list for the mode, because damaged content is noticed at different stages. One relay
 * serves both modes and one pair of connections serves all cases of a mode, so the connections are
 * closed before the relay stops.
 */
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { sealUnder } from '@/keys/epochs/epoch-seals'
import { buildMessageEnvelope } from '@/protocol/events/builders'
import { readTransport } from '@/protocol/events/envelope'
import type { EncryptionMode, ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import { type ChatConnection, createJoinedChat } from './support/chat-connection'
import { startRelay } from './support/relay'

/** Replaces one character of a base64 string with another valid one. */
const altered = (text: unknown, at = 30): string => {
  // The character at the position becomes 'A', or 'B' if it was 'A' already, so the result differs
  // from the input and keeps its length. The text has to be longer than `at`; a shorter one would
  // get a letter appended instead.
  const letters = String(text)
  return letters.slice(0, at) + (letters[at] === 'A' ? 'B' : 'A') + letters.slice(at + 1)
}

interface Forgery {
  /** A genuine message from Anna. */
  message: TransportEnvelope
  /** A second genuine message from Anna. */
  other: TransportEnvelope
  /**
   * The receiving connection. Some cases also use its keys to sign in Anna's place.
   */
  boris: ChatConnection
  /** Changes the message's metadata and re-encrypts it, as any member could. */
  reseal: (change: (metadata: ProtocolEvent) => unknown) => Promise<TransportEnvelope>
}

type Case = [
  what: string,
  forge: (forgery: Forgery) => TransportEnvelope | Promise<TransportEnvelope>,
  /** Expected substring of the error, or of the content and the reason it was rejected. */
  answer: string,
]

/**
 * Expected when `ts` or `id` is edited on the outside: both are also part of what was signed, so a
 * change on one side shows up as a difference.
 */
const MOVED = 'Signed time or id does not match the transport'
const UNSIGNED = 'Signature verification failed'

/**
 * Changes to the metadata or the outer fields, which give the same reason in either mode. The
 * cases spread `message` into a new object because the test checks afterwards that the original is
 * still accepted.
 */
const inBothModes: Case[] = [
  [
    'a changed character in the metadata part',
    ({ message }) => ({ ...message, e: altered(message.e) }),
    'не открываются ни одной известной эпохой ключа чата',
  ],
  [
    'a changed character in the signature',
    ({ reseal }) => reseal((event) => (event.sig = altered(event.sig))),
    UNSIGNED,
  ],
  ['a changed timestamp', ({ message }) => ({ ...message, ts: message.ts + 1 }), MOVED],
  ['a changed id', ({ message }) => ({ ...message, id: 'another' }), MOVED],
  [
    'a changed chat id',
    ({ message }) => ({ ...message, c: 'dev:work:2NEpo7TZRRrL' }),
    'Event is bound to another chat',
  ],
  [
    'the signature of somebody else',
    async ({ reseal, boris: { person } }) => {
      const signed = (event: ProtocolEvent) => person.hot.signMetadata(person.avatar.id, event)
      let forged: ProtocolEvent | undefined
      // This run serves just to get a copy of the decrypted metadata, and its envelope is dropped.
      // `reseal` does not wait for the change, so Boris's signature has to be finished before the
      // second run puts it in.
      await reseal((event) => (forged = { ...event }))
      const sig = await signed(forged!)
      return reseal((event) => (event.sig = sig))
    },
    UNSIGNED,
  ],
  [
    'a sender without a seat',
    ({ reseal }) => reseal((event) => (event.S = 'did:kiv:avatar-nobody')),
    'Unknown sender: did:kiv:avatar-nobody',
  ],
]

/**
 * In "basic" mode the content of another message still decrypts, so the swap is noticed later, by
 * the content hash. In "enhanced" mode the same swap already fails at decryption.
 */
const forEverybody: Case[] = [
  [
    'a changed character in the content part',
    ({ message }) => ({ ...message, p: altered(message.p) }),
    'Не удалось расшифровать content',
  ],
  [
    'the content of another message',
    ({ message, other }) => ({ ...message, p: other.p! }),
    'Content hash mismatch: content was tampered with',
  ],
]

const forReaders: Case[] = [
  [
    'a changed character in the content part',
    ({ message }) => ({ ...message, p: altered(message.p) }),
    'Content decrypt failed',
  ],
  [
    'the content of another message',
    ({ message, other }) => ({ ...message, p: other.p! }),
    'Content decrypt failed',
  ],
  [
    'changed characters in the wrapped keys',
    ({ reseal }) =>
      reseal((event) => {
        // Every wrapped key is damaged, Boris's included, so he cannot read the content. That
        // alone is no error: the envelope still reaches the verifier, and the answer joins both
        // facts as `blind: Signature verification failed`.
        event.k = (event.k as { d: string; k: string }[]).map(({ d, k }) => ({
          d,
          k: altered(k, 120),
        }))
      }),
    `blind: ${UNSIGNED}`,
  ],
  [
    'a changed character in the content signature',
    ({ reseal }) =>
      reseal((event) => {
        const csg = event.csg as { sig: string }
        event.csg = { ...csg, sig: altered(csg.sig) }
      }),
    'текст переписан после подписания',
  ],
  [
    'the content signature of somebody else',
    async ({ message, reseal, boris }) => {
      // Boris can read the message and therefore signs its true content. With the text unchanged,
      // the refusal has to rest on whose key signed it.
      const { content } = await boris.read(JSON.stringify(message))
      const { hot, avatar } = boris.person
      const csg = await hot.signContent(avatar.id, content!)
      return reseal((event) => (event.csg = csg))
    },
    'ключ подписи не совпадает с объявленным ключом отправителя',
  ],
]

let relay: Awaited<ReturnType<typeof startRelay>>
beforeAll(async () => {
  relay = await startRelay()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterAll(async () => {
  vi.restoreAllMocks()
  await relay.stop()
})

// Each mode has a group of its own. Its cases share the two connections, so a case that changed
// Boris's stored state would affect the cases after it.
describe.each<[EncryptionMode, Case[]]>([
  ['basic', [...inBothModes, ...forEverybody]],
  ['enhanced', [...inBothModes, ...forReaders]],
])('forged envelopes in a group with encryption "%s"', (mode, cases) => {
  let anna: ChatConnection
  let boris: ChatConnection
  beforeAll(async () => {
    ;[anna, boris] = (await createJoinedChat(relay.url, 'group', mode, ['anna', 'boris'])) as [
      ChatConnection,
      ChatConnection,
    ]
  })
  afterAll(() => Promise.all([anna.close(), boris.close()]))

  // Returns the sealed text as a parsed transport, so that a case can edit its fields before Boris
  // sees it.
  const message = async (text: string) => {
    const event = buildMessageEnvelope(anna.person.did, text)
    return readTransport(JSON.parse(await anna.seal(event)))!
  }

  /** Decrypts and verifies a batch as Boris, and describes the outcome for each envelope. */
  async function answers(transports: TransportEnvelope[]): Promise<string[]> {
    const { encryption, verifier, reader } = boris.person
    // The results are matched to the transports by position, since the verifier compares the
    // signed fields with those of the envelope they came in.
    const opened = await encryption.decryptBatch(transports, boris.chatId, reader)
    return Promise.all(
      opened.map(async ({ metadata, content, contentBlind, error }, at) => {
        // A failed decryption is answered with its own text and does not get as far as the
        // verifier.
        if (error !== undefined) return error
        const verdict = await verifier.verify(metadata, transports[at]!, { wasEncrypted: true })
        const read = contentBlind ? 'blind' : String(content?.m)
        // An accepted message gives its text, such as `two`; a refused one gives `two: ` followed
        // by the reason.
        return verdict.level === 'verified' ? read : `${read}: ${verdict.reason}`
      }),
    )
  }

  test.each(cases)('rejects an envelope with %s', async (_, forge, answer) => {
    // The forged envelope travels between two genuine ones, to show that one refusal does not
    // spoil the rest of the batch.
    const [before, victim, after] = [
      await message('one'),
      await message('two'),
      await message('three'),
    ]
    // The change edits the metadata in place and its return value is ignored. Just `e` is
    // replaced, sealed under the chat's current key as Boris knows it; the outer fields and the
    // content stay those of the genuine message.
    const reseal: Forgery['reseal'] = async (change) => {
      const metadata = await boris.person.encryption.decryptMetadataAnyEpoch(victim, boris.chatId)
      change(metadata)
      const { key } = (await boris.person.chatKeys.getCurrentMetaKey(boris.chatId))!
      return { ...victim, e: await sealUnder(key, JSON.stringify(metadata)) }
    }
    const forged = await forge({ message: victim, other: before, boris, reseal })
    const [first, refused, last] = await answers([before, forged, after])
    expect([first, last]).toEqual(['one', 'three'])
    expect(refused).toContain(answer)
    // The untouched message is accepted.
    expect(await answers([victim])).toEqual(['two'])
  })
})
