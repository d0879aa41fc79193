/*
 * Pins how a chat's founding event and its id vouch for each other, and how hot keys are proven
 * with a cold key. The genesis tests build and sign an event, then alter it or its id and expect a
 * specific verdict. The later tests cover the parsers for ids, feature flags and class hints. The
 * identity and the extra key pair are created once and shared, so tests spread changes into copies
 * instead of modifying them.
 */
import { beforeAll, describe, expect, it, vi } from 'vitest'
import { newIdentity, newBase64KeyPair } from '@test/support/identity'
import type { Base64KeyPair, TestIdentity } from '@test/support/identity'
import { buildJoinEnvelope, buildKeyRotationEnvelope } from './builders'
import {
  accessStateFrom,
  confirmGenesisCreator,
  featureFieldsForm,
  featureFlagsFrom,
  genesisBuilder,
  isGenesisChatId,
  parseChatId,
  parseClassHint,
  proveHotKeys,
  extractProvenKeys,
  requiresMemberGate,
  sendModeFromHint,
  slugify,
  verifyKeyProofs,
} from './genesis'
import type { GenesisParameters } from './genesis'
import { envelopeSigner } from '../crypto/signatures'
import type { ProtocolEvent } from '../types'

let anna: TestIdentity
let later: Base64KeyPair

beforeAll(async () => {
  anna = await newIdentity()
  later = await newBase64KeyPair()
  // Nothing in this file restores the spy, so warnings stay invisible here while you debug a
  // failing test.
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

/**
 * The public key belongs to the private key that the tests sign with, so the two must change
 * together. Overrides are spread last, which lets an explicit `hotPublicKey: undefined` remove the
 * default.
 */
const founding = (parameters: Partial<GenesisParameters> = {}): GenesisParameters => ({
  creatorDid: anna.did,
  chatName: 'Tea Room',
  chatType: 'group',
  encryptionMode: 'basic',
  inviteMode: 'open',
  hotPublicKey: anna.hot.publicKey,
  poolSlug: 'dev',
  ...parameters,
})

describe('creating and verifying a genesis', () => {
  it('derives a chat id that matches only its own unmodified genesis', async () => {
    const { genesis, chatId } = await genesisBuilder.create(founding(), anna.hot.privateKey)
    expect(parseChatId(chatId)).toMatchObject({ pool: 'dev', slug: 'tea-room' })
    expect(isGenesisChatId(chatId)).toBe(true)
    expect(await genesisBuilder.verify(genesis, chatId)).toEqual({
      valid: true,
      creatorDid: anna.did,
      declaration: { form: 'group', encryption: 'basic', invite: 'open' },
    })

    // The same parameters give a different suffix the second time, so the first genesis cannot
    // pass under the second id.
    const again = await genesisBuilder.create(founding(), anna.hot.privateKey)
    // The altered copies keep the old signature, so the messages also pin which fault is reported
    // first. Another `S` or `cn` is a signature mismatch, but an empty one is reported as missing.
    const changes: [ProtocolEvent, string, string][] = [
      [genesis, again.chatId, `Crypto suffix mismatch: expected ${again.cryptoSuffix}, got `],
      [genesis, 'dev:tea-room', 'Invalid chatId format (expected pool:slug:suffix)'],
      [{ ...genesis, cn: 'Other' }, chatId, 'Genesis signature does not match its pk'],
      [{ ...genesis, S: 'did:eve' }, chatId, 'Genesis signature does not match its pk'],
      [{ ...genesis, pk: 'no key' }, chatId, 'Genesis signature does not match its pk'],
      [{ ...genesis, bv: 2 }, chatId, 'Genesis declares unknown binding version (2)'],
      [{ ...genesis, sig: 'é' }, chatId, 'Genesis signature is not decodable base64'],
      [{ ...genesis, sig: undefined }, chatId, 'Genesis has no signature'],
      [{ ...genesis, S: '' }, chatId, 'Genesis has no sender (creator) DID'],
      [{ ...genesis, cn: '' }, chatId, 'Genesis has no chat name'],
    ]
    for (const [event, id, error] of changes) {
      const check = await genesisBuilder.verify(event, id)
      expect(check).toMatchObject({ valid: false, error: expect.stringContaining(error) })
    }
  })

  it("requires the creator's proven keys to confirm a genesis that has no key", async () => {
    // `create` accepts a signing function in place of the private key. This one returns just the
    // signature, not the signed event.
    const sign = async (genesis: ProtocolEvent) =>
      String((await envelopeSigner.sign(genesis, anna.hot.privateKey)).sig)
    // The slug contains a colon itself, so the id has four parts, and the parser must return the
    // middle two together as the slug.
    const parameters = founding({ hotPublicKey: undefined, chatSlug: 'a:b' })
    const { genesis, chatId } = await genesisBuilder.create(parameters, sign)
    expect(parseChatId(chatId)?.slug).toBe('a:b')
    expect(await genesisBuilder.verify(genesis, chatId)).toMatchObject({ creatorUnconfirmed: true })
    // The empty string stands among the candidates to show that it neither confirms the creator
    // nor ends the search before the right key.
    expect(await confirmGenesisCreator(genesis, ['', later.publicKey])).toBe(false)
    expect(await confirmGenesisCreator(genesis, ['', anna.hot.publicKey])).toBe(true)
  })

  // An absent class field leaves the genesis valid, with the reason in `classPending`. A field
  // that contradicts the class, such as `td` in a group, makes it invalid.
  it.each([
    [
      { ct: 'direct', em: 'enhanced', im: 'closed' },
      { valid: true, classPending: 'td_missing' },
    ],
    [{}, { valid: true, classPending: 'ct_missing' }],
    [
      { ct: 'group', em: 'basic', im: 'open', td: 'did:boris' },
      { valid: false, error: 'Genesis declares no valid chat class (td_forbidden)' },
    ],
  ])('validates the chat class %j', async (fields, expected) => {
    // The event is put together by hand to get field combinations of our choice. Its id is then
    // computed from the real signature, so that the suffix matches and the class decides the
    // result.
    const event = { T: 'G', S: anna.did, cn: 'Tea', ...fields }
    const genesis = await envelopeSigner.sign(event, anna.hot.privateKey)
    const suffix = await genesisBuilder.computeCryptoSuffix(String(genesis.sig))
    expect(await genesisBuilder.verify(genesis, `dev:tea:${suffix}`)).toMatchObject(expected)
  })
})

it('rejects malformed chat ids', () => {
  expect(parseChatId('dev::abc')).toBeNull()
  expect(parseChatId('dev:abc')).toBeNull()
  // A suffix of eleven characters is too short, and one of twelve fails if it ends in a lower-case
  // l. The last id is refused in spite of its twelve digits, so the suffix alone does not decide.
  const ids = ['', 'a:b', 'dev:tea:11111111111', 'dev:tea:11111111111l', '__v01:x:111111111111']
  expect(ids.filter(isGenesisChatId)).toEqual([])
})

it('slugify turns chat names into id slugs', () => {
  // The slug would be 49 letters, a hyphen and `b`, which is 51 characters. It is cut to 50 after
  // the outer hyphens are trimmed, so this one may end in a hyphen.
  const long = `${'a'.repeat(49)} b`
  const names = ['  Team_Plans 2024!! ', '***', 'Чай', '-- a  _ b --', long]
  const slugs = ['team-plans-2024', 'chat', 'chat', 'a-b', `${'a'.repeat(49)}-`]
  expect(names.map(slugify)).toEqual(slugs)
})

describe('key proofs', () => {
  const prove = (keys: string[]) =>
    proveHotKeys(anna.did, keys, anna.cold.privateKey, anna.cold.publicKey)
  const check = (proofs: unknown) => verifyKeyProofs(anna.did, anna.cold.publicKey, proofs)

  it('are rejected as a whole if any entry is invalid or the list is too long', async () => {
    const proofs = await prove([anna.hot.publicKey, later.publicKey])
    expect(await check(proofs)).toBe(true)
    const [first, second] = proofs
    // Sixteen proofs are the most that pass: all 17 fail, but the same list without its first
    // entry is accepted.
    const many = await prove(Array.from({ length: 17 }, (_, index) => `key ${index}`))
    expect(await check(many.slice(1))).toBe(true)
    // The repeated entry is valid on its own, so duplicates are refused as such. The last case
    // joins one key with the `cps` of another, which shows that a proof holds for its own key
    // only.
    const bad = [
      null,
      {},
      [],
      many,
      [first, first],
      [first, null],
      [{ ...first, cps: second!.cps }],
    ]
    for (const list of bad) expect(await check(list)).toBe(false)
  })

  it('are extracted from join and key rotation events', async () => {
    const { did, hot, cold, proof } = anna
    const [ofLater] = await prove([later.publicKey])
    const coldPublicKey = cold.publicKey
    const options = { didProof: proof, keyProofs: [ofLater!] }
    const join = buildJoinEnvelope(did, hot.publicKey, 'Anna', options)
    const both = [hot.publicKey, later.publicKey].map((key) => ({
      hotPublicKey: key,
      coldPublicKey,
    }))
    expect(await extractProvenKeys(join)).toEqual(both)
    // An unsound `kp` list costs only the additional keys. The event's own hot key has a separate
    // proof and is still returned.
    expect(await extractProvenKeys({ ...join, kp: [{}] })).toEqual([both[0]])
    expect(await extractProvenKeys({ ...join, S: 'did:eve' })).toEqual([])
    expect(await extractProvenKeys({ ...join, T: 'M' })).toEqual([])

    // A rotation yields just the new key, even though the event names the old one too. Without a
    // proof it yields nothing.
    const change = [did, hot.publicKey, later.publicKey, ofLater!.cps, coldPublicKey] as const
    expect(await extractProvenKeys(buildKeyRotationEnvelope(...change))).toEqual([both[1]])
    expect(await extractProvenKeys(buildKeyRotationEnvelope(did, 'a', 'b'))).toEqual([])
  })
})

// Null counts as absent, and a known flag must be a boolean. An unknown name does no harm, so `{
// other: 1 }` is a declaration.
it('parses chat feature flags, which default to on', () => {
  const forms = [undefined, null, [], 'no', { reactions: 'no' }, { other: 1 }].map(
    featureFieldsForm,
  )
  expect(forms).toEqual(['absent', 'absent', 'malformed', 'malformed', 'malformed', 'declared'])
  expect(featureFlagsFrom({ reactions: false })).toEqual({ readReceipts: true, reactions: false })
  expect(featureFlagsFrom(null)).toEqual({ readReceipts: true, reactions: true })
})

it('derives the send mode and history access from a class hint', () => {
  // The hints have too few parts, too many parts, an unknown form and no text. `toString` would be
  // found by a careless lookup in a plain object, which inherits that name.
  expect(['group.none', 'group.none.open.x', 'toString.none.open', ''].map(parseClassHint)).toEqual(
    Array.from({ length: 4 }),
  )
  // The columns are the hint, the send mode without and with keys, and whether members are gated.
  // Undefined means that the hint yields no mode.
  const cases = [
    ['channel.none.open', 'none', 'basic', false],
    ['group.basic.open', 'basic', 'basic', false],
    ['group.basic.closed', 'basic', 'basic', true],
    ['direct.enhanced.closed', undefined, undefined, true],
  ] as const
  for (const [text, withoutKeys, withKeys, isGated] of cases) {
    const hint = parseClassHint(text)!
    expect([sendModeFromHint(hint, false), sendModeFromHint(hint, true)]).toEqual([
      withoutKeys,
      withKeys,
    ])
    expect(requiresMemberGate(accessStateFrom(hint))).toBe(isGated)
  }
  // An unknown access state counts as gated, so missing information never opens the history.
  expect(requiresMemberGate(null)).toBe(true)
})
