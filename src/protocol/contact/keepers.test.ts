/*
 * Checks lobby cards, the keeper assignments that a lobby signs, and the messages about collected
 * knocks. One generated lobby identity and its card are set up first and shared by the card and
 * assignment tests. Flawed inputs are mostly copies of a valid one with a single change, so that
 * each refusal reason can be tied to its cause.
 */
import { beforeAll, describe, expect, it } from 'vitest'
import { newIdentity, type TestIdentity } from '@test/support/identity'
import { computeMailboxChatId } from '../crypto/vault-keys'
import {
  buildBuddyAssignment,
  buildBuddyKnocks,
  buildBuddyKnocksAsk,
  buildLobbyDescriptor,
  type LobbyDescriptor,
  parseBuddyKnocks,
  parseBuddyKnocksAsk,
  verifyBuddyAssignment,
  verifyLobbyDescriptor,
} from './keepers'

const MINUTE = 60_000
/**
 * Read once, so that ages are measured from the same instant when signing and when verifying.
 */
const NOW = Date.now()

let lobby: TestIdentity
let card: LobbyDescriptor

beforeAll(async () => {
  lobby = await newIdentity()
  const built = await buildLobbyDescriptor({
    chatId: computeMailboxChatId('lobby-mailbox'),
    coldPublicKey: lobby.cold.publicKey,
    coldPrivateKey: lobby.cold.privateKey,
    hotPublicKey: lobby.hot.publicKey,
  })
  // The builder returns no mailbox key. Adding it keeps the proof intact, which covers only the
  // DID and the hot key, and it matches because the chat id is computed from the same key.
  card = { ...built, mailboxPublicKey: 'lobby-mailbox' }
})

it("verifies a lobby's card, and reports the reason when it is flawed", async () => {
  const eve = await newIdentity()
  const { mailboxPublicKey: _, ...withoutMailbox } = card
  // The rows follow the order of the checks: shape, DID, proof, mailbox. The chat id `lobby` fails
  // on shape because it has no colon.
  const cases: [unknown, string][] = [
    [null, 'malformed'],
    [{ ...card, proof: '' }, 'malformed'],
    [{ ...card, chatId: 'lobby' }, 'malformed'],
    [{ ...card, coldPublicKey: eve.cold.publicKey }, 'did_mismatch'],
    [{ ...card, hotPublicKey: eve.hot.publicKey }, 'bad_proof'],
    [{ ...card, mailboxPublicKey: 'other' }, 'mailbox_mismatch'],
  ]
  for (const whole of [card, withoutMailbox])
    expect(await verifyLobbyDescriptor(whole)).toEqual({ ok: true })
  for (const [flawed, reason] of cases)
    expect(await verifyLobbyDescriptor(flawed)).toEqual({ ok: false, reason })
})

describe('an assignment', () => {
  const expected = () => ({ lobbyCard: card, ownerDid: 'anna', buddyDid: 'keeper', nowMs: NOW })
  // Another identity as the second argument signs with its own hot key, while the text still names
  // the real lobby.
  const assign = (ts = NOW, { hot } = lobby) =>
    buildBuddyAssignment(
      { lobbyDid: lobby.did, ownerDid: 'anna', buddyDid: 'keeper', ts },
      hot.privateKey,
    )

  it('holds for its owner and keeper while it is recent', async () => {
    // Both limits are inclusive: 30 minutes old and 10 minutes ahead still pass, while 31 and 11
    // are stale below.
    for (const ts of [NOW - 30 * MINUTE, NOW, NOW + 10 * MINUTE])
      expect(await verifyBuddyAssignment(await assign(ts), expected())).toEqual({ ok: true })
  })

  it('is refused for anybody else, when it is old, and when it is forged', async () => {
    const whole = await assign()
    // A `ts` of `NOW - 1` is recent enough, but the signed text contains the time, so the old
    // signature no longer fits.
    const cases: [unknown, object, string][] = [
      [whole, { lobbyCard: { ...card, proof: 'x' } }, 'bad_lobby'],
      [{ ...whole, ts: undefined }, {}, 'malformed'],
      [whole, { ownerDid: 'boris' }, 'wrong_owner'],
      [whole, { buddyDid: 'eve' }, 'wrong_buddy'],
      [await assign(NOW - 31 * MINUTE), {}, 'stale'],
      [await assign(NOW + 11 * MINUTE), {}, 'stale'],
      [{ ...whole, ts: NOW - 1 }, {}, 'bad_signature'],
      [{ ...whole, sig: '?' }, {}, 'bad_signature'],
      [await assign(NOW, await newIdentity()), {}, 'bad_signature'],
    ]
    for (const [assignment, change, reason] of cases)
      expect(await verifyBuddyAssignment(assignment, { ...expected(), ...change })).toEqual({
        ok: false,
        reason,
      })
  })
})

it('reads the messages about collected knocks, and nothing of another shape', () => {
  expect(parseBuddyKnocksAsk(buildBuddyKnocksAsk(5))).toBe(5)
  expect(parseBuddyKnocks(buildBuddyKnocks(['a'], 7, true))).toEqual({
    frames: ['a'],
    until: 7,
    more: true,
  })
  // The last text differs from a valid request only in its version.
  for (const text of ['hello', '[]', 'null', buildBuddyKnocksAsk(1).replace('"v":1', '"v":2')])
    expect([parseBuddyKnocksAsk(text), parseBuddyKnocks(text)]).toEqual([undefined, undefined])
  // One frame that isn't a string rejects the whole message; the cast gets it past the type
  // checker.
  expect(parseBuddyKnocks(buildBuddyKnocks([1 as never], 7, true))).toBeUndefined()
})
