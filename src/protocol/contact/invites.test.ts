/*
 * Runs the invite token functions and the join decision with tokens signed by generated
 * identities. One setup step lets anna issue three tokens for the same chat: one that expires
 * after an hour, one without expiry and one for boris alone. The cases share them and leave them
 * unchanged. The issue time of the first token serves as the clock, so no result depends on when a
 * case runs. Join cases start from minimal facts, override some of them per row and compare the
 * decision as one short string.
 */
import { beforeAll, describe, expect, it } from 'vitest'
import { newIdentity, type TestIdentity } from '@test/support/identity'
import { decodeUtf8, base64ToUint8Array, uint8ArrayToBase64, utf8 } from '../encoding'
import {
  createInviteToken,
  inviteModeAt,
  type JoinFacts,
  joinNeedsToken,
  parseInviteToken,
  resolveJoinRight,
  verifyInviteToken,
} from './invites'

/**
 * The Cyrillic letters take several bytes in UTF-8, so each token also tests the encoding of
 * non-ASCII text.
 */
const CHAT = 'dev:чай:1'
const HOUR = 3_600_000

let anna: TestIdentity
let boris: TestIdentity
let token: string
let lasting: string
let personal: string
let issued: number

beforeAll(async () => {
  ;[anna, boris] = await Promise.all([newIdentity(), newIdentity()])
  token = await createInviteToken(CHAT, anna.did, anna.hot.privateKey, { expiresIn: HOUR })
  lasting = await createInviteToken(CHAT, anna.did, anna.hot.privateKey)
  const options = { recipientDid: boris.did }
  personal = await createInviteToken(CHAT, anna.did, anna.hot.privateKey, options)
  // `createInviteToken` reads the clock itself, so the exact issue time can only be taken from the
  // finished token.
  issued = parseInviteToken(token)!.ts
})

const read = (text: string): Record<string, unknown> =>
  JSON.parse(decodeUtf8(base64ToUint8Array(text)))
/**
 * Keeps the order of the members and signs nothing, so a case can put an old signature beside a
 * changed claim.
 */
const write = (members: unknown) => uint8ArrayToBase64(utf8(JSON.stringify(members)))

describe('an invite token', () => {
  const check = (text: string, now = issued, chat = CHAT) =>
    verifyInviteToken(text, chat, anna.hot.publicKey, now)

  it('is valid only for its chat, before it expires, and unmodified', async () => {
    const { sig, ...claim } = read(token)
    expect(claim).toEqual({ c: CHAT, i: anna.did, ts: issued, exp: issued + HOUR })
    expect(parseInviteToken(token)).toEqual(claim)
    // Expiry is a strict comparison: at exactly `issued + HOUR` the token still holds, and one
    // millisecond later it is refused below.
    expect(await check(token, issued + HOUR)).toEqual({ valid: true, token: claim })
    expect((await check(lasting, issued + 1e12)).valid).toBe(true)

    // Chat, expiry and signature are checked in this order, so each row passes the checks before
    // the one it targets. The third row extends the expiry but keeps the old signature. The last
    // has the same values with `i` before `c`: the signature covers the JSON text as written, so
    // reordering alone breaks it.
    const cases: [Promise<object>, string][] = [
      [check(token, issued, 'dev:tea:2'), 'chatId mismatch'],
      [check(token, issued + HOUR + 1), 'Token expired'],
      [check(write({ ...claim, exp: issued + 2 * HOUR, sig })), 'Invalid signature'],
      [check(write({ i: claim.i, c: claim.c, ts: claim.ts, exp: claim.exp, sig })), 'Invalid sign'],
    ]
    for (const [result, error] of cases)
      expect(await result).toMatchObject({ valid: false, error: expect.stringContaining(error) })
  })

  // The last three texts decode to valid JSON, but not to a record, and must fail just like
  // undecodable ones.
  it.each(['', '%%%', write(null), write([1]), write(5)])(
    'rejects the malformed token %j',
    async (text) => {
      expect(parseInviteToken(text)).toBeNull()
      expect(await check(text)).toMatchObject({
        valid: false,
        token: { c: '', i: '', ts: 0 },
        error: expect.stringMatching(/^Parse error: ./),
      })
    },
  )
})

describe('resolveJoinRight', () => {
  // A function, because `anna` is set only in `beforeAll`, while the tables below are built
  // earlier, when the tests are collected. For the same reason each row wraps its facts in a
  // function.
  const genesis = () =>
    ({ creatorDid: anna.did, encryptionMode: 'basic', inviteMode: 'open' }) as const
  const closed = () => ({ ...genesis(), inviteMode: 'closed' }) as const
  const seat = (roles = ['member']) => ({ hotPublicKey: anna.hot.publicKey, roles })
  // The row's facts come last, so they can replace the chat, the sender or the time.
  const right = (facts: Partial<JoinFacts>) =>
    resolveJoinRight({ chatId: CHAT, senderDid: boris.did, eventTsMs: issued, ...facts })

  // The first row has a seat but still waits, because the genesis is looked at before the seat.
  it.each<[string, () => Partial<JoinFacts>]>([
    ['waiting genesis_unknown', () => ({ activeSeat: {} })],
    ['granted anna', () => ({ genesis: genesis(), activeSeat: { inviterDid: anna.did } })],
    ['granted', () => ({ genesis: genesis(), senderDid: anna.did })],
    ['granted', () => ({ genesis: { ...genesis(), targetDid: boris.did } })],
    ['denied no_invite_token', () => ({ genesis: genesis() })],
    ['denied no_invite_token', () => ({ genesis: {}, senderDid: '' })],
    [
      'denied channel_join_not_author',
      () => ({ genesis: { ...genesis(), encryptionMode: 'none' } }),
    ],
  ])('a join without a token: %s', async (expected, facts) => {
    expect(await told(right(facts()))).toBe(expected)
  })

  // Chat and expiry are judged before the inviter's seat, so those rows need none. `toString` is a
  // name that plain objects inherit, and must not pass for a role with rights. In a closed chat a
  // seat decides: its own inviter is reported if it names one, otherwise the token's issuer. In
  // the last row the join comes 1 ms before the change to open, so the chat counts as closed then,
  // although its genesis says open.
  it.each<[string, () => Partial<JoinFacts>]>([
    ['denied malformed_invite_token', () => ({ inviteToken: 'constructor' })],
    ['denied token_chat_mismatch', () => ({ chatId: 'dev:tea:2' })],
    ['denied expired_invite_token', () => ({ eventTsMs: issued + HOUR + 1 })],
    ['granted anna', () => ({ eventTsMs: issued + HOUR, inviterSeat: seat() })],
    ['waiting inviter_unknown anna', () => ({ genesis: genesis() })],
    ['waiting inviter_unknown anna', () => ({ inviterSeat: { hotPublicKey: '' } })],
    ['denied no_invite_permission', () => ({ inviterSeat: seat([]) })],
    ['denied no_invite_permission', () => ({ inviterSeat: seat(['toString']) })],
    [
      'denied invalid_token_signature',
      () => ({ inviterSeat: { ...seat(), hotPublicKey: boris.hot.publicKey } }),
    ],
    ['waiting seat_not_announced anna', () => ({ genesis: closed(), inviterSeat: seat() })],
    ['granted anna', () => ({ genesis: closed(), inviterSeat: seat(), activeSeat: {} })],
    [
      'granted did:clara',
      () => ({ genesis: closed(), inviterSeat: seat(), activeSeat: { inviterDid: 'did:clara' } }),
    ],
    [
      'granted anna',
      () => ({ genesis: { ...closed(), targetDid: boris.did }, inviterSeat: seat() }),
    ],
    [
      'waiting seat_not_announced anna',
      () => ({
        genesis: genesis(),
        inviterSeat: seat(),
        inviteState: { mode: 'open', changedAtMs: issued + 1 },
      }),
    ],
  ])("a join with another member's token: %s", async (expected, facts) => {
    expect(await told(right({ inviteToken: token, ...facts() }))).toBe(expected)
  })

  // A seat is considered before the recipient, so eve is refused without one and admitted with
  // one.
  it.each<[string, () => Partial<JoinFacts>]>([
    ['granted anna', () => ({})],
    ['denied token_for_another', () => ({ senderDid: 'did:kiv:eve' })],
    ['granted anna', () => ({ senderDid: 'did:kiv:eve', activeSeat: {} })],
  ])('a join with a token for one user: %s', async (expected, facts) => {
    const known = { genesis: genesis(), inviterSeat: seat(), inviteToken: personal }
    expect(await told(right({ ...known, ...facts() }))).toBe(expected)
  })

  // Sender and issuer are the same DID here, so the decision rests on the genesis and no inviter
  // is reported. A hot key in the join is the one that the signature is checked against.
  it.each<[string, () => Partial<JoinFacts>]>([
    ['waiting genesis_unknown', () => ({})],
    ['denied non_creator_self_invite', () => ({ genesis: { creatorDid: boris.did } })],
    ['granted', () => ({ genesis: genesis() })],
    ['granted', () => ({ genesis: genesis(), senderHotPublicKey: anna.hot.publicKey })],
    [
      'denied invalid_token_signature',
      () => ({ genesis: genesis(), senderHotPublicKey: boris.hot.publicKey }),
    ],
  ])('a join with a self-issued token: %s', async (expected, facts) => {
    expect(await told(right({ senderDid: anna.did, inviteToken: token, ...facts() }))).toBe(
      expected,
    )
  })

  // Flattens a decision, for example to `waiting inviter_unknown anna`. Anna's DID is generated,
  // so her name stands in for it; empty and undefined parts are dropped. The tests above can use
  // this constant because their callbacks run after the whole `describe` body.
  const told = async (answer: ReturnType<typeof right>) => {
    const { right: verdict, ...rest } = await answer
    const { reason, inviterDid } = { reason: '', inviterDid: '', ...rest }
    return [verdict, reason, inviterDid === anna.did ? 'anna' : inviterDid]
      .filter(Boolean)
      .join(' ')
  }

  it('uses the invite mode in effect at the time of the join', () => {
    const at = (eventTsMs: number, mode: 'open' | 'closed') =>
      inviteModeAt({ eventTsMs, inviteState: { mode, changedAtMs: 5 } })
    // The change is at 5: a join at 4 gets the opposite of the new mode, and one at 5 already gets
    // the new mode.
    expect([at(4, 'open'), at(5, 'open'), at(4, 'closed'), at(5, 'closed')]).toEqual([
      'closed',
      'open',
      'open',
      'closed',
    ])
    expect(inviteModeAt({ eventTsMs: 5, genesis: null })).toBeUndefined()
  })

  it('requires a token unless the sender is a founder or already has a seat', () => {
    const needs = (senderDid: string, hasActiveSeat = false) =>
      joinNeedsToken({ genesis: genesis(), hasActiveSeat, senderDid })
    expect([needs(boris.did), needs(boris.did, true), needs(anna.did)]).toEqual([
      true,
      false,
      false,
    ])
    // Without a genesis the answer is false even for boris, since founders can't be told apart
    // yet.
    expect(joinNeedsToken({ hasActiveSeat: false, senderDid: boris.did })).toBe(false)
  })
})
