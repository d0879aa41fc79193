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

describe('genesis', () => {
  const group = { encryptionMode: 'basic', inviteMode: 'open' } as const

  test('declares the chat and nothing that was not given', () => {
    const genesis = buildGenesisEnvelope(ANNA, 'Друзья', 'group', {
      ...group,
      targetDid: 'did:boris',
      features: { readReceipts: false, reactions: true },
    })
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

  test('refuses a class that no chat can have', () => {
    expect(() => buildGenesisEnvelope(ANNA, 'x', 'direct', group)).toThrow(
      'genesis: недопустимое объявление чата (combination_forbidden)',
    )
  })
})

test('a join proves its keys, or names no others', () => {
  expect(buildJoinEnvelope(ANNA, 'hot', 'Anna', { didProof, keyProofs })).toEqual({
    T: 'J',
    S: ANNA,
    pk: 'hot',
    n: 'Anna',
    cpk: 'cold',
    cps: 'proof',
    kp: keyProofs,
  })
  expect(buildJoinEnvelope(ANNA, 'hot', undefined, { keyProofs: [] })).toEqual({
    T: 'J',
    S: ANNA,
    pk: 'hot',
  })
  expect(() => buildJoinEnvelope(ANNA, 'hot', 'Anna', { keyProofs })).toThrow(
    'buildJoinEnvelope: kp без доказательства владения DID проверить нечем',
  )
})

test('a class declaration must declare something', () => {
  const parts = { chatId: 'kiv:x:1', hotPublicKey: 'hot', didProof }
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
  expect(buildClassDeclarationEnvelope(ANNA, { ...parts, fields: {}, keyProofs }).kp).toBe(
    keyProofs,
  )
  expect(() =>
    buildClassDeclarationEnvelope(ANNA, { ...parts, fields: { ct: '' }, keyProofs: [] }),
  ).toThrow('buildClassDeclarationEnvelope: объявлять нечего')
})

test('a quote travels only with its reply, and empty lists not at all', () => {
  const lists = { attachments: [], fileRefs: [] }
  expect(buildMessageEnvelope(ANNA, 'hi', { quote: 'q', ...lists })).toEqual({
    T: 'M',
    S: ANNA,
    m: 'hi',
  })
  const reply = { replyTo: 'm1', quote: 'q', format: 'md', fileRefs: ['f'] } as const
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

test('flags are written only when set; an empty picture or info list is a statement', () => {
  expect(buildCallJoinEnvelope(ANNA, 'c', 5, { hold: false, mute: true })).toEqual({
    T: 'CJ',
    S: ANNA,
    cid: 'c',
    st: 5,
    mute: true,
  })
  expect(buildCallOfferEnvelope(ANNA, 'c', 'video', 'phone', 5)).toMatchObject({ D: 'phone' })
  expect(buildChatMetadataEnvelope(ANNA, { name: '', avatar: '' })).toEqual({
    T: 'CM',
    S: ANNA,
    cat: expect.any(Number),
    ca: '',
  })
  expect(buildFileInfoEnvelope(ANNA, 'f', [{ t: 'user', v: {} }]).info).toEqual([])
})
