/*
 * Runs join validation against a simulated device that receives events from Anna, Boris and Clara.
 * Each test builds a chat history, then asks for a verdict on a join without storing it, or hands
 * the join to the device, whose membership engine stores it and gives its own answer. The numbers
 * passed with events are seconds counted from `dateAt(0)`. They decide who was a member when,
 * while the order of the take calls decides what the device has heard so far. The last tests cover
 * locally created events and the audit of logged joins.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { Author, ChatDevice, dateAt, decodeEvent, decodeMessage } from '@test/support/chat/chat'
import { newBase64KeyPair } from '@test/support/identity'
import { buildAccessChangeEnvelope } from '@/protocol/events/builders'
import { proveHotKeys } from '@/protocol/events/genesis'
import { createInviteToken } from '@/protocol/contact/invites'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import { testContext } from '@test/support/chat/test-context'
import type { ChatContext } from '../chat-context'
import { MembershipChanges } from './membership-changed'
import { applyOwnMembershipEvent, auditLegacyJoins, validateJoinEvent } from './join-validation'

let anna: Author
let boris: Author
let clara: Author
let device: ChatDevice
let chatId: string
let context: ChatContext
const wake = vi.fn(async () => {})
const evaluateParticipation = vi.fn(async () => 'member' as const)

beforeEach(async () => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  ;[anna, boris, clara] = (await Promise.all(
    ['Anna', 'Boris', 'Clara'].map((name) => Author.named(name)),
  )) as [Author, Author, Author]
  device = new ChatDevice()
  const { db, state, processor: membership } = device
  const membershipChanges = new MembershipChanges()
  // Registers the mock as the follow-up for own events, so that a call to it shows that
  // `applyOwnMembershipEvent` reached `followUpOwn`.
  membershipChanges.onOwn(evaluateParticipation)
  context = testContext({ db, state, membership, membershipChanges }, { chatKeys: device.chatKeys })
  vi.spyOn(context.seatWaits, 'wake').mockImplementation(wake)
})

/**
 * Gives a test its usual start: the device knows the genesis, and Anna is seated from second 1. It
 * also sets the shared `chatId`, which `judge` reads, so it has to run before any verdict is asked
 * for.
 */
async function annasChat(options?: Parameters<Author['found']>[0]) {
  const founded = await anna.found(options)
  chatId = founded.chatId
  await device.open(chatId)
  await device.takeAll([founded.genesis, await anna.join(chatId, 1)])
}

/**
 * Merges `change` in after signing, so a changed field no longer matches the signature. Judging
 * stores nothing: a join judged as accepted still leaves its sender without a seat until the
 * device takes it.
 */
const judge = (join: TransportEnvelope, change: Partial<ProtocolEvent> = {}) =>
  validateJoinEvent(context, chatId, { ...decodeEvent(join), ...change }, join.ts)

it("accepts a join invited by a member, even with a token from before the inviter's key rotation", async () => {
  await annasChat()
  const join = await boris.join(chatId, 3, { inviteToken: await anna.token(chatId) })
  expect(await judge(join)).toEqual({ result: 'accept', inviterDid: anna.did })
  await device.takeAll([await anna.changeKey(chatId, 5)])
  expect(await judge(join)).toEqual({ result: 'accept', inviterDid: anna.did })

  // Boris's join has been judged but not taken, so Boris is still unknown as an inviter. The same
  // join from Clara turns from pending to accepted once his is stored.
  const late = await clara.join(chatId, 6, { inviteToken: await boris.token(chatId) })
  expect(await judge(late)).toEqual({ result: 'pending', inviterDid: boris.did })
  await device.takeAll([join])
  expect(await judge(late)).toEqual({ result: 'accept', inviterDid: boris.did })
})

it('accepts a join that was valid at the time, even if the member or their inviter has left since', async () => {
  await annasChat({ inviteMode: 'closed' })
  await device.takeAll([
    await anna.invite(chatId, 2, boris),
    await boris.join(chatId, 3),
    await boris.invite(chatId, 4, clara),
  ])
  const inviteToken = await boris.token(chatId)
  const join = await clara.join(chatId, 5, { inviteToken })
  // Both departures reach the device before Clara's join of second 5 does. At second 5 Boris was
  // still a member, so the join holds although he left at 7.
  await device.takeAll([await clara.leave(chatId, 6), await boris.leave(chatId, 7)])
  expect(await judge(join)).toEqual({ result: 'accept', inviterDid: boris.did })
  expect(await device.take(join)).toMatchObject({ accepted: true })
  // A member's profile update needs no invite token.
  expect(await judge(await clara.join(chatId, 5.5))).toMatchObject({ result: 'accept' })
  // Clara's stay runs from 5 to 6. At 5.5 she has a seat and needs no token, but at 6.5 she is
  // judged like any newcomer.
  expect(await judge(await clara.join(chatId, 6.5))).toMatchObject({ reason: 'no_invite_token' })
  const late = await clara.join(chatId, 8, { inviteToken })
  expect(await judge(late)).toEqual({ result: 'pending', inviterDid: boris.did })
})

it('accepts a join by a personal link if its maker has left since, but not if she was removed after a later stay', async () => {
  await annasChat({ inviteMode: 'closed' })
  await device.takeAll([
    await anna.invite(chatId, 2, boris),
    await boris.join(chatId, 3),
    await boris.invite(chatId, 4, clara),
    await boris.leave(chatId, 5),
  ])
  const inviteToken = await boris.token(chatId)
  const join = await clara.join(chatId, 6, { inviteToken })
  expect(await judge(join)).toEqual({ result: 'accept', inviterDid: boris.did })
  // Boris left at 5 and had invited only Clara by name. At second 6 the same token therefore works
  // for her, while Dora's join has to wait.
  const stranger = await (await Author.named('Dora')).join(chatId, 6, { inviteToken })
  expect(await judge(stranger)).toEqual({ result: 'pending', inviterDid: boris.did })

  // The join is still dated 6, before both of these events, yet the removal at 8 changes its
  // verdict from accepted to pending.
  await device.takeAll([await anna.invite(chatId, 7, boris), await anna.remove(chatId, 8, boris)])
  expect(await judge(join)).toEqual({ result: 'pending', inviterDid: boris.did })
})

it('accepts a join by a personal link whose maker was removed since, but not by one from after the removal', async () => {
  await annasChat({ inviteMode: 'closed' })
  const dora = await Author.named('Dora')
  await device.takeAll([
    await anna.invite(chatId, 2, boris),
    await boris.join(chatId, 3),
    await boris.invite(chatId, 4, clara),
    // This device hears of the removal last.
    await boris.invite(chatId, 6, dora),
    await anna.remove(chatId, 5, boris),
  ])
  // The removal counts from second 5, whatever the order of arrival. Clara's invitation at 4 comes
  // before it and holds; Dora's at 6 comes after it and does not, although the device took that
  // one first.
  const inviteToken = await boris.token(chatId)
  const join = await clara.join(chatId, 7, { inviteToken })
  expect(await judge(join)).toEqual({ result: 'accept', inviterDid: boris.did })
  expect(await device.take(join)).toMatchObject({ accepted: true })
  const late = await dora.join(chatId, 7, { inviteToken })
  expect(await judge(late)).toEqual({ result: 'pending', inviterDid: boris.did })
  expect(await device.take(late)).toMatchObject({ reason: 'inviter_unknown' })
})

it('does not hold up who joins by a link in a chat that was founded closed and has been opened', async () => {
  await annasChat({ inviteMode: 'closed' })
  await device.take(await anna.write(chatId, 2, buildAccessChangeEnvelope(anna.did, 'open')))
  // The genesis still says closed. `judgeRight` leaves the invite mode of a basic chat out of its
  // facts, so the founding mode does not block the join, and the engine follows the change made at
  // 2.
  const join = await boris.join(chatId, 3, { inviteToken: await anna.token(chatId) })
  expect(await judge(join)).toEqual({ result: 'accept', inviterDid: anna.did })
  expect(await device.take(join)).toMatchObject({ accepted: true })
})

it('does not accept invite tokens from a removed member', async () => {
  await annasChat()
  await device.takeAll([
    await boris.join(chatId, 3, { inviteToken: await anna.token(chatId) }),
    await anna.remove(chatId, 7, boris),
  ])
  // Second 5 lies within Boris's stay, which would be enough had he left by himself. After a
  // removal, the earlier date does not help a join that rests on his token alone.
  const dated = await clara.join(chatId, 5, { inviteToken: await boris.token(chatId) })
  expect(await judge(dated)).toEqual({ result: 'pending', inviterDid: boris.did })
  expect(await device.take(dated)).toMatchObject({ reason: 'inviter_unknown' })
})

it('gives the reason for each kind of rejected join', async () => {
  await annasChat()
  const inviteToken = await anna.token(chatId)
  const other = await newBase64KeyPair()
  const join = await boris.join(chatId, 3, { inviteToken })
  expect(await judge(join, { pk: other.publicKey })).toMatchObject({ reason: 'sig_not_own_key' })

  const { cold } = boris.identity
  const keyProofs = await proveHotKeys(
    boris.did,
    [other.publicKey],
    cold.privateKey,
    cold.publicKey,
  )
  const expired = await createInviteToken(chatId, anna.did, anna.hot.privateKey, { expiresIn: -1 })
  const joinOf = (options: Parameters<Author['join']>[2]) => boris.join(chatId, 3, options)
  // Clears the old signature so that the changed event is signed anew. Otherwise each of these
  // cases would stop at `sig_not_own_key` and never reach the check it is meant for.
  const signed = (change: Partial<ProtocolEvent>) =>
    boris.write(chatId, 3, { ...decodeEvent(join), sig: undefined, ...change })
  // Boris's valid join has not been taken yet, and these cases depend on that: with a seat at
  // second 3 he would need no token. The first three fail on key proofs, the fourth has neither
  // proof nor token, and the rest fail on the right to join.
  const cases: [string, TransportEnvelope][] = [
    ['did_proof_invalid', await signed({ cps: (await clara.vouchFor(boris.hot)).signature })],
    ['kp_invalid', await signed({ kp: [{ pk: other.publicKey, cps: 'none' }] })],
    ['kp_without_proof', await signed({ cpk: undefined, cps: undefined, kp: keyProofs })],
    ['no_seat_path', await joinOf({ proof: false })],
    ['no_invite_token', await joinOf({})],
    ['malformed_invite_token', await joinOf({ inviteToken: 'token' })],
    ['token_chat_mismatch', await joinOf({ inviteToken: await anna.token('dev:tea:other') })],
    ['non_creator_self_invite', await joinOf({ inviteToken: await boris.token(chatId) })],
  ]
  for (const [reason, refused] of cases)
    expect(await judge(refused)).toEqual({ result: 'reject', reason })
  // The token had expired when the join was written.
  const now = (Date.now() - dateAt(0).getTime()) / 1000
  // Expiry is judged by the time of the join, not by the time of the check, so this join is dated
  // by the real clock, converted to seconds from `dateAt(0)`.
  const late = await boris.join(chatId, now, { inviteToken: expired })
  expect(await judge(late)).toMatchObject({ reason: 'expired_invite_token' })

  await device.takeAll([join])
  // Boris now has a seat with a proven cold key, so an unproven foreign key is rejected at once,
  // even with a valid token. His own key passes without a proof in the event, because the logged
  // join already proves it.
  const foreign = await boris.join(chatId, 4, { inviteToken, proof: false, key: other })
  expect(await judge(foreign)).toEqual({ result: 'reject', reason: 'seat_key_mismatch' })
  expect(await judge(await boris.join(chatId, 4, { proof: false }))).toMatchObject({
    result: 'accept',
  })
})

it('defers a join that events still to arrive could make valid', async () => {
  const { chatId: id, genesis } = await anna.found()
  chatId = id
  await device.open(chatId)
  // Once the genesis is known, this same join is rejected with `no_seat_path`. Until then it
  // cannot be ruled out that Boris needs no token, so it waits.
  expect(await judge(await boris.join(chatId, 3, { proof: false }))).toEqual({
    result: 'pending',
    reason: 'did_proof_pending',
  })
  expect(await judge(await anna.join(chatId, 1))).toMatchObject({ reason: 'genesis_unknown' })
  // The creator's join is itself the proof that confirms the genesis.
  await device.log(genesis)
  expect(await judge(await anna.join(chatId, 1))).toEqual({ result: 'accept' })
  // Anna's join was only judged, so she has no seat yet and Boris's join waits for her.
  expect(await judge(await boris.join(chatId, 3, { inviteToken: await anna.token(chatId) }))).toEqual({ result: 'pending', inviterDid: anna.did }) // prettier-ignore
})

it('applies a local membership event, and runs its follow-up work only after the lock is released', async () => {
  await annasChat()
  const { state, locks } = context
  const join = await boris.join(chatId, 3, { inviteToken: await anna.token(chatId) })
  await device.log(join)
  // Fills the cache of periods before the change, so that the count of two at the end (Anna and
  // Boris) shows that it was invalidated.
  await state.membershipPeriods.getPeriods(chatId, device.db)
  // Copies the nested data as well and removes the mark, so that `bound` can only come from the
  // call under test.
  const line = { ...decodeMessage(join), technicalData: { ...decodeMessage(join).technicalData } }
  delete line.technicalData.bound
  await locks.withLiveChatLock(chatId, async () => {
    expect(await applyOwnMembershipEvent(context, line)).toEqual({ accepted: true })
    expect(line.technicalData).toMatchObject({ bound: true })
    expect(wake).not.toHaveBeenCalled()
    // The row is saved after the event is applied but under the same lock. Periods read before
    // this point would miss Boris, which is why the follow-up work waits for the unlock.
    await device.db.saveMessage(line)
  })
  expect(wake).toHaveBeenCalledWith(chatId)
  expect(evaluateParticipation).toHaveBeenCalledWith(chatId)
  expect(state.membershipCache.get(chatId)?.isActive(boris.did)).toBe(true)
  expect(await state.membershipPeriods.getPeriods(chatId, device.db)).toHaveLength(2)

  const refused = decodeMessage(await clara.join(chatId, 4))
  expect(await applyOwnMembershipEvent(context, refused)).toEqual({
    accepted: false,
    reason: 'no_invite_token',
  })
  // Still one call, from the accepted join: a refused event triggers no follow-up work.
  expect(evaluateParticipation).toHaveBeenCalledTimes(1)
})

it('auditLegacyJoins counts the joins signed with unproven keys', async () => {
  await annasChat()
  await device.log(await boris.join(chatId, 3, { proof: false }))
  const counts = { events: 1, chats: 1, inspected: 1, complete: false }
  expect(await auditLegacyJoins(context)).toEqual(counts)
  // The proof in the second join also covers the first one, as the audit looks up each unproven
  // key in the whole log of the chat. The count drops from 1 to 0 although the old event is
  // unchanged.
  await device.log(await boris.join(chatId, 4))
  expect(await auditLegacyJoins(context)).toMatchObject({ events: 0, complete: true })
})
