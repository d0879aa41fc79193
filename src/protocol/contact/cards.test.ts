/*
 * Follows a contact card from being built and signed, through verification, to its link form and
 * back. One identity and its card are created before all tests and shared by them. Tests alter
 * only copies of the card, so their order does not matter.
 */
import { beforeAll, describe, expect, it } from 'vitest'
import { newIdentity, type TestIdentity } from '@test/support/identity'
import {
  buildParticipantCard,
  cardFromLink,
  cardFromMember,
  cardLink,
  type PeerCard,
  verifyParticipantCard,
} from './cards'
import { proveDidOwnership } from '../crypto/did'
import { uint8ArrayToBase64Url, utf8 } from '../encoding'

let anna: TestIdentity
let card: PeerCard

beforeAll(async () => {
  anna = await newIdentity()
  const { cold, hot } = anna
  card = await buildParticipantCard({
    coldPublicKey: cold.publicKey,
    hotPublicKey: hot.publicKey,
    mailboxPublicKey: 'mailbox',
    name: 'Анна 🦊',
    prove: async (did, key) =>
      (await proveDidOwnership(did, key, cold.privateKey, cold.publicKey)).signature,
  })
})

/**
 * Encodes a link by hand, so that tests can put in values that are not valid cards and can check
 * the output of cardLink independently.
 */
const linkOf = (value: unknown, path = '/me') =>
  `https://kiv.example${path}#${uint8ArrayToBase64Url(utf8(JSON.stringify(value)))}`

describe('a contact card', () => {
  it('verifies when intact, and reports the reason when it is not', async () => {
    const eve = await newIdentity()
    // The row with a foreign cold key also has a useless proof, yet the mismatched DID is what
    // gets reported. In the last row the proof is intact but was made for another hot key.
    const cases: [unknown, string][] = [
      [null, 'malformed'],
      [{ ...card, proof: '' }, 'malformed'],
      [{ ...card, mailboxPublicKey: undefined }, 'no_mailbox'],
      [{ ...card, coldPublicKey: eve.cold.publicKey, proof: 'x' }, 'did_mismatch'],
      [{ ...card, hotPublicKey: eve.hot.publicKey }, 'bad_proof'],
    ]
    expect(await verifyParticipantCard(card)).toEqual({ ok: true })
    for (const [flawed, reason] of cases)
      expect(await verifyParticipantCard(flawed)).toEqual({ ok: false, reason })
  })

  it('is built from a seat only if the seat has all required fields', () => {
    const seat = {
      avatarDid: card.did,
      coldPublicKey: card.coldPublicKey,
      hotPublicKey: card.hotPublicKey,
      didProofSignature: card.proof,
      mailboxPublicKey: card.mailboxPublicKey,
      avatarName: 'Анна 🦊',
    }
    expect(cardFromMember(seat)).toEqual(card)
    expect(cardFromMember({ ...seat, didProofSignature: undefined })).toBeNull()
  })
})

describe('a contact card link', () => {
  it('round-trips the card, and drops unknown fields and direction marks', () => {
    const link = cardLink('https://kiv.example/', { ...card, extra: 1 } as PeerCard)
    // Equality of the whole link also fixes the order in which the card's fields are written.
    expect(link).toBe(linkOf(card))
    expect(cardFromLink(link)).toEqual(card)
    // An empty name is read as no name, and a trailing slash in the path is accepted.
    expect(cardFromLink(linkOf({ ...card, name: '', extra: 1 }, '/me/'))).toEqual({
      ...card,
      name: undefined,
    })
    // U+202E reverses the direction of the text after it, which could disguise a name.
    expect(cardFromLink(linkOf({ ...card, name: 'Ann\u202Ea' }))).toMatchObject({ name: 'Anna' })
  })

  // Links are wrapped in functions because this table is evaluated before beforeAll has assigned
  // the card.
  it.each<[string, () => string]>([
    ['no address', () => 'me#abc'],
    ['another path', () => linkOf(card, '/join')],
    ['no fragment', () => 'https://kiv.example/me#'],
    ['no base64', () => 'https://kiv.example/me#%%%'],
    ['no JSON', () => 'https://kiv.example/me#abcd'],
    ['no record', () => linkOf(null)],
    ['a missing member', () => linkOf({ ...card, hotPublicKey: '' })],
    ['a name that is no text', () => linkOf({ ...card, name: {} })],
  ])('parses to null with %s', (_, link) => {
    expect(cardFromLink(link())).toBeNull()
  })
})
