/*
 * Exercises signature verification end to end, with real keys and signatures but an in-memory seat
 * lookup. A test builds a chat from at most one seat plus a list of proven keys, signs an event
 * with a chosen key and timestamp, and checks the verdict that comes back. The verifier and its
 * key resolver read the same seat, so the mocks also show when a lookup was answered from the
 * cache. The cases cover bindings, key rotation, events that carry their own key, relaxed rules
 * for ephemeral events, and cache expiry and invalidation.
 */
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { newIdentity, newBase64KeyPair } from '@test/support/identity'
import type { Base64KeyPair, TestIdentity } from '@test/support/identity'
import { bindEnvelope } from '../events/envelope'
import { JournalSenderKeyResolver } from './sender-keys'
import { envelopeSigner } from '../crypto/signatures'
import type { IntroductionView, TransportEnvelope } from '../types'
import { keyFingerprint, SignatureVerifier } from './verifier'

const CHAT = 'dev:tea:abc'
const CHANGED_AT = new Date('2026-03-01T12:00:00Z')
/**
 * Event timestamps are in microseconds while dates and offsets are in milliseconds, so an offset
 * of -1000 gives a time one second before the date.
 */
const micros = (date: Date, offsetMs = 0) => (date.getTime() + offsetMs) * 1000

/**
 * The key pairs are only read, so one set serves the whole run. In the rotation tests anna.hot is
 * the previous key and newKey the current one; stranger belongs to no seat and no proven list.
 */
let anna: TestIdentity
let newKey: Base64KeyPair
let stranger: Base64KeyPair

beforeAll(async () => {
  anna = await newIdentity()
  newKey = await newBase64KeyPair()
  stranger = await newBase64KeyPair()
})
beforeEach(() => {
  // The verifier logs errors that it turns into verdicts, which would clutter the output of tests
  // that provoke them.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => {
  // The expiry test installs fake timers. Left in place, they would freeze the clock for the tests
  // after it.
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * The overrides are spread last, so they can replace a default such as isActive. Without hotKeyAt
 * the announcement time is NaN, and the resolver then offers only the current key.
 */
const seatOf = (hotPublicKey: string, more: Partial<IntroductionView> = {}): IntroductionView => ({
  avatarDid: anna.did,
  avatarId: 'a1',
  hotPublicKey,
  isActive: true,
  roles: ['member'],
  ...more,
})

/** Creates a verifier for a chat with at most one seat and the given proven keys. */
function chatWith(seat: IntroductionView | null, proven: string[] = []) {
  // Reads the seat variable at the moment of the call, so a lookup started before change() still
  // returns the old seat.
  const findByDid = vi.fn(async (_: string, did: string) => (seat?.avatarDid === did ? seat : null))
  const getIntroductions = async () => (seat ? [seat] : [])
  const provenKeys = vi.fn(async () => proven)
  const seats = { findByDid, getIntroductions }
  const verifier = new SignatureVerifier(seats, new JournalSenderKeyResolver(seats, provenKeys))
  const change = (next: IntroductionView | null) => (seat = next)
  return { verifier, findByDid, provenKeys, change }
}

/**
 * Signs by default with anna's hot key, one second before the rotation. The result is a tuple that
 * can be spread into verify().
 */
async function sent(
  members: Record<string, unknown>,
  { privateKey }: Pick<Base64KeyPair, 'privateKey'> = anna.hot,
  ts = micros(CHANGED_AT, -1000),
) {
  const transport: TransportEnvelope = { v: 3, id: 'e1', c: CHAT, ts, e: 'e' }
  // The binding repeats the envelope's chat, id and time, so both binding checks hold until a test
  // alters one side. Members come last and can override the type or the sender.
  const event = bindEnvelope({ T: 'M', S: anna.did, ...members }, { chatId: CHAT, id: 'e1', ts })
  return [await envelopeSigner.sign(event, privateKey), transport] as const
}

describe("verifying a member's event", () => {
  it("accepts only an unmodified, correctly bound event signed with the seat's key", async () => {
    const { verifier } = chatWith(seatOf(anna.hot.publicKey))
    const [event, transport] = await sent({ ph: 'hash' })
    expect(await verifier.verify(event, transport)).toMatchObject({ level: 'verified' })

    const elsewhere = 'Event is bound to another chat or carries no binding it must carry'
    const unbound = 'Signed time or id does not match the transport'
    const forged = 'Signature verification failed'
    // The bindings are checked before the signature, so the first three cases fail although the
    // signature itself is intact.
    const cases = [
      [event, { ...transport, c: 'other' }, elsewhere],
      [event, { ...transport, ts: 5 }, unbound],
      [event, { ...transport, id: 'e2' }, unbound],
      [{ ...event, ph: 'other' }, transport, forged],
      [(await sent({}, stranger))[0], transport, forged],
      [{ ...event, sig: undefined }, transport, 'Envelope has no signature'],
      [{ T: 'CM', S: anna.did, em: 'none' }, transport, elsewhere],
    ] as const
    for (const [received, at, reason] of cases)
      expect(await verifier.verify(received, at)).toMatchObject({ level: 'rejected', reason })
  })

  it('marks the event suspicious if the sender is unknown or has no key', async () => {
    const [event, transport] = await sent({})
    const expected = { level: 'suspicious', reason: `Unknown sender: ${anna.did}` }
    // A seat without a hot key resolves to null, just like a missing seat.
    for (const seat of [null, seatOf('')])
      expect(await chatWith(seat).verifier.verify(event, transport)).toMatchObject(expected)
  })

  it('returns a rejected verdict instead of throwing when the seat lookup fails', async () => {
    const { verifier, findByDid } = chatWith(null)
    findByDid.mockRejectedValue(new Error('database closed'))
    const expected = { level: 'rejected', reason: 'database closed' }
    // The plain event fails while its sender's key is resolved. The self-keyed one passes its
    // signature check first and fails when its pk is compared with the seat's keys.
    for (const members of [{}, { T: 'J', pk: anna.hot.publicKey }])
      expect(await verifier.verify(...(await sent(members)))).toMatchObject(expected)
  })
})

describe('after a hot key rotation', () => {
  const chat = (proven: string[], more: Partial<IntroductionView> = {}) =>
    chatWith(seatOf(newKey.publicKey, { hotKeyAt: CHANGED_AT, ...more }), proven)

  // The boundary is inclusive: at offset 0 the event time equals the announcement time and the
  // previous key still counts, but 1 ms later only the current key is tried.
  it.each([
    ['an earlier event', -1000, true],
    ['the change itself', 0, true],
    ['a younger event', 1, false],
  ])(
    'decides by timestamp whether %s may use the previous key (offset %s ms)',
    async (_, offset, passes) => {
      const received = await sent({ T: 'K' }, anna.hot, micros(CHANGED_AT, offset))
      // An inactive seat must still resolve, or the past events of former members would stop
      // verifying. The announcement time may be a Date or an ISO string.
      for (const more of [{}, { isActive: false }, { hotKeyAt: CHANGED_AT.toISOString() }]) {
        const { verifier } = chat([anna.hot.publicKey], more)
        const { level } = await verifier.verify(...received)
        expect(level).toBe(passes ? 'verified' : 'rejected')
      }
    },
  )

  it("flags a rejected event that predates the seat's current key", async () => {
    const verifyingKey = keyFingerprint(newKey.publicKey)
    const early = await chat([]).verifier.verify(...(await sent({})))
    expect(early.metadata).toEqual({ verifyingKey, keyAnnouncedAfterEvent: true })
    const late = await sent({}, stranger, micros(CHANGED_AT, 1))
    expect((await chat([]).verifier.verify(...late)).metadata).toEqual({ verifyingKey })
    // An unparsable date becomes NaN, so the proven key is not consulted and the flag is not set.
    const undated = chat([anna.hot.publicKey], { hotKeyAt: 'soon' })
    expect((await undated.verifier.verify(...(await sent({})))).metadata).toEqual({ verifyingKey })
  })

  it('queries the log only if the current key fails, and reads the seat once', async () => {
    const { verifier, findByDid, provenKeys } = chat([anna.hot.publicKey])
    const verify = async (key: Base64KeyPair) => {
      const events = await Promise.all(Array.from({ length: 5 }, () => sent({}, key)))
      // The five checks start together and share one seat lookup in flight. The later batch finds
      // the key in the cache, which is why a single call is expected at the end.
      const verdicts = await Promise.all(events.map((received) => verifier.verify(...received)))
      return verdicts.every(({ level }) => level === 'verified')
    }
    expect(await verify(newKey)).toBe(true)
    expect(provenKeys).not.toHaveBeenCalled()
    expect(await verify(anna.hot)).toBe(true)
    expect(findByDid).toHaveBeenCalledTimes(1)
  })
})

describe('an event that carries its own key', () => {
  const ownKey = 'Signed by its own key, DID ownership '

  it("is verified by its DID proof, falling back to the seat's key", async () => {
    const pk = anna.hot.publicKey
    const proof = { cpk: anna.cold.publicKey, cps: anna.proof.signature }
    const seated = chatWith(seatOf(pk)).verifier
    const empty = chatWith(null).verifier
    // The did:eve event has a valid signature, but the proof was made for anna's DID. With newKey
    // as pk the signature itself fails, so the seat is not consulted.
    const cases = [
      [empty, { pk, ...proof }, 'verified', `${ownKey}proven`],
      [empty, { pk, ...proof, S: 'did:eve' }, 'rejected', 'DID ownership proof does not hold'],
      [empty, { pk }, 'suspicious', `${ownKey}not proven yet`],
      [seated, { pk }, 'verified', 'Signed by the key of its seat'],
      [seated, { pk: newKey.publicKey }, 'rejected', 'Signature verification failed'],
      [seated, { pk: {} }, 'rejected', 'Self-keyed event carries no pk'],
    ] as const
    for (const [verifier, members, level, reason] of cases) {
      const received = await sent({ T: 'J', ...members })
      expect(await verifier.verify(...received)).toMatchObject({ level, reason })
    }
    const [declaring, transport] = await sent({ T: 'CM', em: 'none', pk, ...proof })
    expect(await empty.verify(declaring, transport)).toMatchObject({ level: 'verified' })
    // Without a seat, the key comes from the proof inside the event. The same event yields nothing
    // for another DID.
    expect(await empty.getPublicKey(CHAT, anna.did, declaring)).toBe(pk)
    expect(await empty.getPublicKey(CHAT, 'did:eve', declaring)).toBeNull()
  })
})

describe('verifying ephemeral events', () => {
  it.each([
    ['CSA', 'unsigned', 'verified', 'rejected'],
    ['CSA', 'unknown', 'verified', 'verified'],
    // It may be signed with the key whose rotation it brings. The history gate checks it again.
    ['CSA', 'forged', 'verified', 'rejected'],
    // Otherwise anyone with an old chat key could request or serve files in another member's name.
    ['BRQ', 'unsigned', 'rejected', 'verified'],
    ['BRQ', 'unknown', 'suspicious', 'verified'],
    ['BRN', 'forged', 'rejected', 'verified'],
    ['BRQ', 'signed', 'verified', 'verified'],
    ['TY', 'unsigned', 'rejected', 'rejected'],
  ])('%s event (%s) is %s if encrypted and %s if not', async (T, how, encrypted, open) => {
    const { verifier } = chatWith(how === 'unknown' ? null : seatOf(anna.hot.publicKey))
    const [signed, transport] = await sent({ T }, how === 'forged' ? stranger : anna.hot)
    // The signature is removed after signing, so the bindings stay intact and only the missing
    // signature affects the verdict.
    const event = how === 'unsigned' ? { ...signed, sig: undefined } : signed
    const levelOf = async (wasEncrypted: boolean) =>
      (await verifier.verify(event, transport, { skipEphemeral: true, wasEncrypted })).level
    expect([await levelOf(true), await levelOf(false)]).toEqual([encrypted, open])
  })
})

describe('the sender key cache', () => {
  it('expires keys after five minutes', async () => {
    vi.useFakeTimers()
    const { verifier, findByDid } = chatWith(seatOf('key'))
    await verifier.preloadKeys(CHAT)
    expect(verifier.getCacheStats()).toEqual({ chats: 1, totalKeys: 1 })
    // The limit is 300,000 ms and exclusive: at 299,999 the preloaded key is still used, and two
    // milliseconds later it has expired and the seat is read again.
    vi.advanceTimersByTime(299_999)
    expect(await verifier.getPublicKey(CHAT, anna.did)).toBe('key')
    expect(findByDid).not.toHaveBeenCalled()
    vi.advanceTimersByTime(2)
    expect(await verifier.getPublicKey(CHAT, anna.did)).toBe('key')
    expect(findByDid).toHaveBeenCalledTimes(1)
  })

  it('discards a lookup that overlapped a key change', async () => {
    const { verifier, change } = chatWith(seatOf('old'))
    // Both reads have already picked up the old seat when it changes. After the invalidation, the
    // lookup asks again and the preload drops its result, so the last check finds no old key in
    // the cache.
    const looking = verifier.getPublicKey(CHAT, anna.did)
    const loading = verifier.preloadKeys(CHAT)
    change(seatOf('new'))
    verifier.invalidateDid(CHAT, anna.did)
    await loading
    expect(await looking).toBe('new')
    expect(await verifier.getPublicKey(CHAT, anna.did)).toBe('new')
  })
})

it('keyFingerprint gives a short hash that is the same for hex and base64 keys', () => {
  expect(keyFingerprint('')).toBe('нет')
  // Hex is tried before base64, so 00ff is read as the two bytes 0x00 and 0xff, the same bytes
  // that AP8= encodes.
  expect(keyFingerprint('00ff')).toBe(keyFingerprint('AP8='))
  // Text in neither encoding is still hashed. Six bytes of the hash give twelve hex digits.
  expect(keyFingerprint('é')).toMatch(/^[0-9a-f]{12}$/)
})
