/*
 * Exercises envelope encryption and decryption end to end between two people, Anna and Boris, each
 * with their own database. Before each test, both get the same first chat keys and a seat for each
 * member. Most tests then call `sealed`, which encrypts as Anna, and pass the transport, often
 * after altering it, to `open` or `decryptBatch` on Boris's side. A counter shared by the whole
 * run gives each envelope its own id and timestamp.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { Person } from '@test/support/person'
import { isFullyBound } from '@/protocol/events/envelope'
import { ProtocolV3Adapter } from '@/protocol/events/protocol-adapter'
import type { EncryptionMode, ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import { HotKeyLockedError } from '../identity/key-access'
import { type DecryptedEnvelope, EpochKeyUnknownError } from './envelope-encryption'
import { sealUnder } from '../epochs/epoch-seals'
import { HotKeyPendingError } from '../identity/hot-key-pending'
import { until } from '@test/support/until'

const CHAT = 'dev:tea:2NEpo7TZRRrL'

let anna: Person
let boris: Person
beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'log').mockImplementation(() => {})
  ;[anna, boris] = await Promise.all([Person.named('anna'), Person.named('boris')])
  const { metaKey, contentKey } = await anna.chatKeys.generateDualKeys(CHAT)
  // `Promise.all` keeps the order, so `texts[0]` is the metadata key and `texts[1]` the content
  // key, as the import below expects.
  const texts = await Promise.all(
    [metaKey, contentKey].map((key) => anna.chatKeys.serializeKey(key)),
  )
  await boris.chatKeys.importDualKeys(CHAT, texts[0]!, texts[1])
  // Both databases need both seats: Anna's supply the default recipients in `sealed`, and Boris's
  // hold the hot key announced for Anna.
  for (const device of [anna, boris])
    for (const member of [anna, boris])
      await device.seat(CHAT, member, { hotPublicKey: await member.hotPublicKey() })
})
afterEach(async () => {
  vi.restoreAllMocks()
  await Promise.all([anna.db.delete(), boris.db.delete()])
})

let sent = 0
/** Encrypts and signs an event from Anna, as the send path does. */
async function sealed(
  event: Partial<ProtocolEvent>,
  mode: EncryptionMode = 'basic',
  recipients?: string[],
): Promise<TransportEnvelope> {
  // The id is evaluated first, so `ts` sees the incremented counter: the first call gives
  // `envelope-1` and a timestamp ending in 1. Both are taken before the first `await`, so parallel
  // calls cannot share a number.
  const binding = { id: `envelope-${++sent}`, ts: 1_700_000_000_000_000 + sent }
  const seats = await anna.db.chatIntroductions.toArray()
  const options = {
    recipients: recipients ?? (await anna.encryption.registerKeysFromIntroductions(seats, CHAT)),
    avatarId: anna.avatar.id,
    hotKeyPublic: await anna.hotPublicKey(),
    binding,
  }
  // The same id goes into the binding, the key wrapping and the transport. A reader derives the
  // blind id of their wrapped key from the transport's id, so a different one would leave the
  // content blind.
  const { encryptedPayload, contentPayload } = await anna.encryption.encryptEnvelope(
    { T: 'M', S: anna.did, ...event },
    CHAT,
    mode,
    options,
    binding.id,
  )
  return ProtocolV3Adapter.createTransport(binding.id, CHAT, encryptedPayload, {
    ts: binding.ts,
    contentPayload,
  })
}

/**
 * Boris's chat keys do the opening whoever the reader is. Pass null for no reader, since
 * `undefined` would select the default, Boris.
 */
const open = (transport: TransportEnvelope, reader: Person | null = boris) =>
  boris.encryption.decryptEnvelope(transport, CHAT, reader?.reader)

describe('basic mode (shared chat keys)', () => {
  it('binds the event to its envelope, signs it and salts its content', async () => {
    const event = { T: 'M', S: anna.did, m: 'Чай в пять? 🫖', t: 'another' }
    const written = structuredClone(event)
    const [one, two] = [await sealed(event), await sealed(event)]
    expect(event).toEqual(written)

    const { metadata, content, contentBlind } = await open(one)
    expect(isFullyBound(metadata)).toBe(true)
    expect(await boris.verifier.verify(metadata, one)).toMatchObject({ level: 'verified' })
    expect(contentBlind).toBe(false)
    expect(content).toEqual({ m: event.m, sl: expect.any(String) })
    // The hash covers the salted content, so sealing one event twice must give two different
    // hashes.
    expect((await open(two)).metadata.ph).not.toBe(metadata.ph)
  })

  it('encrypts with the newest epoch that has both keys, or the newest metadata key if there is no content', async () => {
    // Anna now has metadata versions 1 and 7 but content version 1 only. A message needs a pair
    // and falls back to 1, while a typing event needs just a metadata key and takes 7.
    await anna.chatKeys.generateKeyOfType(CHAT, 'meta', 7)
    const versionOf = async ({ e }: TransportEnvelope) =>
      (await anna.encryption.epochThatOpens(CHAT, e))?.version
    const [message, typing] = [await sealed({ m: 'text' }), await sealed({ T: 'TY', on: true })]
    expect([await versionOf(message), await versionOf(typing)]).toEqual([1, 7])
    expect(typing.p).toBeUndefined()
    expect((await anna.encryption.contentEpochThatOpens(CHAT, message.p!))?.version).toBe(1)
    // Boris does have a metadata key, only not version 7, so the failure is an unknown epoch and
    // not missing keys. Comparing with an error instance checks the message, which must name the
    // envelope.
    await expect(open(typing)).rejects.toThrow(new EpochKeyUnknownError(CHAT, typing.id))
    expect(await boris.encryption.opensMetadata(typing, CHAT)).toBe(false)
  })
})

describe('enhanced mode (per-recipient keys)', () => {
  it('lets non-recipients read the metadata but not the content', async () => {
    const message = await sealed({ m: 'secret' }, 'enhanced')
    expect((await open(message)).content).toMatchObject({ m: 'secret' })

    // An explicit list skips the seat registration in `sealed`. Anna's key is still found, because
    // enhanced encryption registers the sender's own `hotKeyPublic` first.
    const forAnna = await sealed({ m: 'secret' }, 'enhanced', [anna.did])
    const blind = { content: null, contentBlind: true, metadata: { S: anna.did } }
    expect(await open(forAnna)).toMatchObject(blind)
    expect(await open(message, null)).toMatchObject(blind)
  })

  it('wraps no message keys for event types that never carry content', async () => {
    const typing = await sealed({ T: 'TY', on: true }, 'enhanced')
    expect((await open(typing)).metadata.k).toBeUndefined()
    // An `M` event can carry content, so keys are wrapped for both seats even though this one has
    // none. With no content part, nothing is withheld and `contentBlind` stays false.
    const empty = await sealed({ T: 'M', t: 'another' }, 'enhanced')
    const { metadata, ...rest } = await open(empty)
    expect(metadata.k).toHaveLength(2)
    expect(rest).toEqual({ content: null, contentBlind: false })
  })

  it('rejects content that is not signed by its sender', async () => {
    // Reseals altered metadata under the real chat key and leaves the content part alone, so
    // decryption gets as far as the content signature. Returns the failure message, or `opened` on
    // success.
    const error = async (change: (event: ProtocolEvent) => void) => {
      const message = await sealed({ m: 'text' }, 'enhanced')
      const { metadata } = await open(message)
      change(metadata)
      const key = (await anna.chatKeys.getCurrentMetaKey(CHAT))!.key
      const e = await sealUnder(key, JSON.stringify(metadata))
      return open({ ...message, e }).then(
        () => 'opened',
        (failure: Error) => failure.message,
      )
    }
    // Boris signs the text without the salt that the sealed content carries, so the signature
    // fails to match before its key is compared with the sender's.
    const foreign = await boris.hot.signContent(boris.avatar.id, { m: 'text' })
    expect(await error((event) => delete event.csg)).toContain('пришло без подписи автора')
    expect(await error((event) => (event.csg = foreign))).toContain('текст переписан')
    expect(await error((event) => (event.S = boris.did))).toContain('поставлена чужим ключом')
    expect(await error((event) => (event.S = 'did:without:seat'))).toBe('opened')
  })
})

it('decrypts the join event of a member who rejoins with a new, proven hot key', async () => {
  // Boris now knows Anna by an old key, so her current signature can be accepted only through the
  // ownership proof inside the join event.
  await boris.seat(CHAT, anna, { hotPublicKey: 'the key she left with', isActive: false })
  const pk = await anna.hotPublicKey()
  const proof = await anna.cold.proveOwnership(anna.avatar.id, anna.did, pk)
  const join = { T: 'J', pk, n: 'Anna', cpk: proof.coldPublicKey, cps: proof.signature }
  expect((await open(await sealed(join, 'enhanced'))).content).toMatchObject({ n: 'Anna' })
  const { cps: _, ...unproven } = join
  await expect(open(await sealed(unproven, 'enhanced'))).rejects.toThrow('чужим ключом')
})

it('reports batch errors per envelope and does not decrypt content from blocked senders', async () => {
  const [shared, wrapped, blocked, damaged, foreign] = [
    await sealed({ m: 'one' }),
    await sealed({ m: 'two' }, 'enhanced'),
    await sealed({ m: 'three', t: 'blocked' }, 'enhanced'),
    await sealed({ m: 'four' }),
    await sealed({ m: 'five' }),
  ]
  const reader = boris.reader
  const opening = vi.spyOn(reader, 'open')
  const results = await boris.encryption.decryptBatch(
    [shared, wrapped, blocked, { ...damaged, e: 'AAAA' }, { ...foreign, p: shared.p! }],
    CHAT,
    reader,
    ({ t }) => t === 'blocked',
  )
  // Drops false and missing values, so each result shrinks to what is notable: `[true]` below is
  // the blocked sender's flag.
  const said = ({
    content,
    contentBlind,
    senderBlocked,
    error,
  }: DecryptedEnvelope & { senderBlocked?: true }) =>
    [content?.m, contentBlind, senderBlocked, error].filter(Boolean)
  expect(results.map(said)).toEqual([
    ['one'],
    ['two'],
    [true],
    ['Invalid envelope payload: too short'],
    ['Content hash mismatch: content was tampered with'],
  ])
  // One call with one id shows two things: wrapped contents go to the reader together, and the
  // blocked sender's envelope never reaches it.
  expect(
    opening.mock.calls.map(([requests]) => requests.map(({ messageId }) => messageId)),
  ).toEqual([[wrapped.id]])
})

it('rejects content attached to a signed event that had none', async () => {
  const settings = await sealed({ T: 'CM', cn: 'Tea' })
  const key = (await boris.chatKeys.getCurrentContentKey(CHAT))!.key
  // Boris's content key opens this part without trouble. It is refused because the metadata is
  // fully bound yet has no `ph`, which is tolerated only in events that are not fully bound.
  const p = await sealUnder(key, JSON.stringify({ em: 'none' }))
  await expect(open({ ...settings, p })).rejects.toThrow('Content hash mismatch')
})

it("rejects the whole batch while the recipient's hot key is locked", async () => {
  // Enhanced mode matters here, as content under the shared keys is opened without the reader's
  // hot key.
  const message = await sealed({ m: 'text' }, 'enhanced')
  await boris.cold.changePassword(boris.avatar.id, 'kiv-open-seal-v1', 'secret')
  boris.store.lockKeyStore()
  await expect(boris.encryption.decryptBatch([message], CHAT, boris.reader)).rejects.toThrow(
    HotKeyLockedError,
  )
})

it('records the last used chat key once per batch', async () => {
  const { metaKey, contentKey } = await anna.chatKeys.generateDualKeys(CHAT)
  for (const key of [metaKey, contentKey])
    await boris.chatKeys.importChatKey(CHAT, await anna.chatKeys.serializeKey(key))
  const sealUnderAll = async () => {
    const keys = (await boris.chatKeys.getChatKeyChain(CHAT)).filter(
      (key) => key.keyType === 'meta',
    )
    // Keys A and B give envelopes under A, B, A, B, so a write at each change of key would show up
    // as several calls.
    return Promise.all(
      [...keys, ...keys].map(async ({ key }, at) => ({
        ...(await sealed({ T: 'TY' })),
        e: await sealUnder(key, JSON.stringify({ T: 'TY', S: anna.did, at })),
      })),
    )
  }
  const transports = await sealUnderAll()
  const noted = vi.spyOn(boris.chatKeys, 'noteOpenedEpoch')
  await boris.encryption.decryptBatch(transports, CHAT)
  // The batch keeps the highest version that opened something, so this relies on the key chain
  // ending with its newest key.
  const last = await boris.encryption.epochThatOpens(CHAT, transports.at(-1)!.e)
  expect(noted.mock.calls).toEqual([[CHAT, 'meta', last!.id]])
  // `decryptBatch` does not await the write of the live key, so its effect has to be waited for.
  await until(async () => expect((await boris.chatKeys.getCurrentMetaKey(CHAT))?.id).toBe(last!.id))
})

describe('encryption preconditions', () => {
  const event = { T: 'M', S: 'did:anna', m: 'text' }
  const seal = (mode: EncryptionMode, chatId = CHAT, options = {}) =>
    anna.encryption.encryptEnvelope(event, chatId, mode, options)

  it('throws a specific error for a missing key, recipient or signer', async () => {
    // With this key registered, the recipient lookup passes and the later checks for a metadata
    // key and a signer can be reached.
    await anna.encryption.importAndRegisterKey('did:boris', await boris.hotPublicKey(), 'test')
    const recipients = ['did:boris']
    await expect(seal('basic', 'none')).rejects.toThrow('Dual keys not available for chat')
    await expect(seal('enhanced')).rejects.toThrow('Recipients required for enhanced mode')
    await expect(seal('enhanced', 'none', { recipients })).rejects.toThrow(
      'Meta key not available for chat',
    )
    await expect(seal('enhanced', CHAT, { recipients })).rejects.toThrow('без подписи автора')
    await expect(seal('enhanced', CHAT, { recipients: ['did:eve'] })).rejects.toThrow(
      'No public key registered for did:eve',
    )
  })

  it("throws before signing anything while the chat's hot key is pending", async () => {
    anna.pending.replace([CHAT])
    // Enhanced mode signs the content before the metadata, so it needs its own pending check ahead
    // of the first signature. Spying on both methods covers either step.
    const signed = [vi.spyOn(anna.hot, 'signContent'), vi.spyOn(anna.hot, 'signMetadata')]
    await expect(sealed({ m: 'text' })).rejects.toThrow(HotKeyPendingError)
    await expect(sealed({ m: 'text' }, 'enhanced')).rejects.toThrow(HotKeyPendingError)
    for (const signing of signed) expect(signing).not.toHaveBeenCalled()
  })
})
