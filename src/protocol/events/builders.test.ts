/*
 * Checks which fields the event builders emit, which they leave out, and which inputs make them
 * throw. Much of it concerns the difference between a value that is missing, one that is false and
 * one that is explicitly empty, because the builders treat these differently from field to field.
 * Timestamps and nonces vary between runs, so they are matched by type or shape.
 */
import { describe, expect, test } from 'vitest'
import {
  buildCallJoinEnvelope,
  buildCallOfferEnvelope,
  buildChatMetadataEnvelope,
  buildClassDeclarationEnvelope,
  buildFileInfoEnvelope,
  buildGenesisEnvelope,
  buildJoinEnvelope,
  buildMessageEnvelope,
} from './builders'

const ANNA = 'did:kiv:avatar-anna'
const didProof = { coldPublicKey: 'cold', signature: 'proof' }
const keyProofs = [{ pk: 'earlier', cps: 'proof' }]

describe('buildGenesisEnvelope', () => {
  const group = { encryptionMode: 'basic', inviteMode: 'open' } as const

  test('includes the chat class and omits options that were not given', () => {
    // `targetDid` is passed but no `td` is expected, since only direct chats carry it. `reactions:
    // true` leaves no trace either, because only features that are switched off are recorded.
    const genesis = buildGenesisEnvelope(ANNA, 'Друзья', 'group', {
      ...group,
      targetDid: 'did:boris',
      features: { readReceipts: false, reactions: true },
    })
    // The nonce pattern fits 16 bytes in base64: 22 characters and two of padding.
    expect(genesis).toEqual({
      T: 'G',
      S: ANNA,
      cn: 'Друзья',
      ct: 'group',
      cat: expect.any(Number),
      nce: expect.stringMatching(/^[\w+/]{22}==$/),
      em: 'basic',
      im: 'open',
      bv: 1,
      ft: { readReceipts: false },
    })
    expect(buildGenesisEnvelope(ANNA, 'x', 'group', { ...group, features: {} })).not.toHaveProperty(
      'ft',
    )
  })

  test('throws for a forbidden chat class', () => {
    // The same modes are accepted for a group above. The reason in parentheses is passed on from
    // `parseGenesisClass`.
    expect(() => buildGenesisEnvelope(ANNA, 'x', 'direct', group)).toThrow(
      'genesis: недопустимое объявление чата (combination_forbidden)',
    )
  })
})

test('a join event can carry key proofs only together with a DID proof', () => {
  expect(buildJoinEnvelope(ANNA, 'hot', 'Anna', { didProof, keyProofs })).toEqual({
    T: 'J',
    S: ANNA,
    pk: 'hot',
    n: 'Anna',
    cpk: 'cold',
    cps: 'proof',
    kp: keyProofs,
  })
  // An empty list counts as no key proofs, so it needs no DID proof and adds no `kp`.
  expect(buildJoinEnvelope(ANNA, 'hot', undefined, { keyProofs: [] })).toEqual({
    T: 'J',
    S: ANNA,
    pk: 'hot',
  })
  expect(() => buildJoinEnvelope(ANNA, 'hot', 'Anna', { keyProofs })).toThrow(
    'buildJoinEnvelope: kp без доказательства владения DID проверить нечем',
  )
})

test('a class declaration needs at least one class field or key proof', () => {
  const parts = { chatId: 'kiv:x:1', hotPublicKey: 'hot', didProof }
  // `ct` alone is enough for a declaration, and the empty `td` counts as not declared.
  expect(
    buildClassDeclarationEnvelope(ANNA, { ...parts, fields: { ct: 'group', td: '' } }),
  ).toEqual({
    T: 'CM',
    S: ANNA,
    cat: expect.any(Number),
    cb: 'kiv:x:1',
    pk: 'hot',
    cpk: 'cold',
    cps: 'proof',
    ct: 'group',
  })
  // Key proofs suffice without any class field. `toBe` also checks that the very same array is
  // passed through.
  expect(buildClassDeclarationEnvelope(ANNA, { ...parts, fields: {}, keyProofs }).kp).toBe(
    keyProofs,
  )
  // The empty `ct` and the empty list are both dropped, which leaves nothing to declare.
  expect(() =>
    buildClassDeclarationEnvelope(ANNA, { ...parts, fields: { ct: '' }, keyProofs: [] }),
  ).toThrow('buildClassDeclarationEnvelope: объявлять нечего')
})

test('a message event omits empty lists, and a quote that has no reply target', () => {
  const lists = { attachments: [], fileRefs: [] }
  expect(buildMessageEnvelope(ANNA, 'hi', { quote: 'q', ...lists })).toEqual({
    T: 'M',
    S: ANNA,
    m: 'hi',
  })
  const reply = { replyTo: 'm1', quote: 'q', format: 'md', fileRefs: ['f'] } as const
  // The empty text stays as `m: ''`, whereas empty lists and an empty reply target are omitted.
  expect(buildMessageEnvelope(ANNA, '', reply)).toEqual({
    T: 'M',
    S: ANNA,
    m: '',
    mf: 'md',
    t: 'm1',
    q: 'q',
    fr: ['f'],
  })
})

test('omits false flags but keeps an explicitly empty picture or info block', () => {
  expect(buildCallJoinEnvelope(ANNA, 'c', 5, { hold: false, mute: true })).toEqual({
    T: 'CJ',
    S: ANNA,
    cid: 'c',
    st: 5,
    mute: true,
  })
  expect(buildCallOfferEnvelope(ANNA, 'c', 'video', 'phone', 5)).toMatchObject({ D: 'phone' })
  // An empty name is dropped, but an empty avatar is kept, so the event can tell "no picture" from
  // "picture not mentioned".
  expect(buildChatMetadataEnvelope(ANNA, { name: '', avatar: '' })).toEqual({
    T: 'CM',
    S: ANNA,
    cat: expect.any(Number),
    ca: '',
  })
  // A block with an empty `v` must pass through the clamping of file info unchanged.
  expect(buildFileInfoEnvelope(ANNA, 'f', [{ t: 'user', v: {} }]).info).toEqual([
    { t: 'user', v: {} },
  ])
})
