/*
 * Feeds signed membership events to a simulated device and checks the seats, refusals, store
 * events and log queries that result. Authors date their envelopes with small numbers, and a test
 * chooses the order in which the device takes them, so when an event was written and when it
 * arrives are separate matters. A chat's founder is confirmed by the genesis together with the
 * creator's join, which is why many tests start from a device that has taken both. A refusal is
 * marked retryable if a later arrival could still make the event valid.
 */
import { beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import {
  Author,
  ChatDevice,
  dateAt,
  envelopeOf,
  decodeEvent,
  decodeMessage,
} from '@test/support/chat/chat'
import { newBase64KeyPair } from '@test/support/identity'
import { createInviteToken } from '@/protocol/contact/invites'
import * as build from '@/protocol/events/builders'
import { opaqueId } from '@/protocol/encoding'
import { envelopeSigner } from '@/protocol/crypto/signatures'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import type { AvatarRow } from '@/keys/rows'
import type { StoreEvent } from '../event-store'

/**
 * The authors are shared between tests, and a key change in one test carries over to the next.
 * Expectations therefore read the hot key when they need it and do not rely on a fixed one.
 */
let anna: Author
let boris: Author
let clara: Author
let dan: Author

beforeAll(async () => {
  anna = await Author.named('Anna')
  boris = await Author.named('Boris')
  clara = await Author.named('Clara')
  dan = await Author.named('Dan')
})

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
})

/** Creates a device that has the genesis of Anna's chat and her join event. */
async function annasChat(parameters?: Parameters<Author['found']>[0]) {
  const { chatId, genesis } = await anna.found(parameters)
  const device = new ChatDevice()
  await device.open(chatId)
  await device.takeAll([genesis, await anna.join(chatId, 1)])
  return { chatId, genesis, device }
}

/**
 * Sorts by DID and levels the row ids, so that toEqual can compare the seats of different devices
 * without regard to the order or ids of their rows.
 */
async function seatsOf(device: ChatDevice, chatId: string) {
  const seats = await device.db.chatIntroductions.where({ chatId }).sortBy('avatarDid')
  return seats.map((seat) => ({ ...seat, id: '' }))
}

describe('applying membership events', () => {
  it('produces the same seats in any arrival order', async () => {
    const { chatId, genesis } = await anna.found()
    const eve = await Author.named('Eve')
    // Kept apart from the later events so that the orders below can move either the genesis or the
    // creator's join to the very end.
    const founding = [genesis, await anna.join(chatId, 1)]
    const later = [
      await anna.invite(chatId, 2, boris, { name: 'Boris', role: 'admin' }),
      await boris.join(chatId, 3),
      await clara.join(chatId, 4, { inviteToken: await boris.token(chatId) }),
      await dan.join(chatId, 5, { inviteToken: await anna.token(chatId) }),
      await eve.join(chatId, 6, { inviteToken: await clara.token(chatId) }),
      await boris.changeKey(chatId, 7),
      await clara.leave(chatId, 8),
      await boris.remove(chatId, 9, dan),
      await boris.remove(chatId, 10, eve),
      await dan.join(chatId, 11, { inviteToken: await anna.token(chatId) }),
    ]
    // In the last two orders one half of the founding pair is missing until the end. Neither half
    // confirms the founder alone, so the events in between have to take effect afterwards.
    const orders = {
      written: [...founding, ...later],
      'genesis last': [founding[1]!, ...later, founding[0]!],
      'creator last': [founding[0]!, ...later, founding[1]!],
    }
    const outcomes = await Promise.all(
      Object.values(orders).map(async (order) => {
        const device = new ChatDevice()
        await device.open(chatId)
        await device.takeAll(order)
        return { seats: await seatsOf(device, chatId), chat: await device.db.chats.get(chatId) }
      }),
    )

    // The first outcome, from the order of writing, is the reference. The checks on single seats
    // below then hold for the other orders too, because their seats are equal to it.
    const [{ seats, chat }] = outcomes as [(typeof outcomes)[0]]
    for (const outcome of outcomes) expect(outcome.seats).toEqual(seats)
    expect(chat).toMatchObject({ name: 'Tea', type: 'group', encryptionMode: 'basic' })
    const seatOf = ({ did }: Author) => seats.find((seat) => seat.avatarDid === did)
    expect(seatOf(anna)).toMatchObject({ roles: ['creator'], isActive: true, avatarName: 'Anna' })
    // The seat dates from Anna's invite at 2, not from the join at 3, and the key is the one from
    // the change at 7.
    expect(seatOf(boris)).toMatchObject({
      roles: ['admin'],
      inviterDid: anna.did,
      hotPublicKey: boris.hot.publicKey,
      hotKeyAt: dateAt(7),
      introducedAt: dateAt(2),
    })
    // Clara came with a token from Boris, so he is her inviter although Anna founded the chat.
    expect(seatOf(clara)).toMatchObject({
      inviterDid: boris.did,
      isActive: false,
      leftAt: dateAt(8),
      leftReason: 'left',
    })
    // Dan was removed at 9 and came back at 11. The new stay replaces the dates of the old one, so
    // the seat starts at 11 and has no exit.
    expect(seatOf(dan)).toMatchObject({ isActive: true, introducedAt: dateAt(11) })
    expect(seatOf(dan)).not.toHaveProperty('leftAt')
    // Eve joined with Clara's token, yet Boris can remove her at 10 because he is an admin, even
    // though Clara had left by then.
    expect(seatOf(eve)).toMatchObject({ leftReason: 'removed', removedBy: boris.did })
  })

  // The inviter may remove their guest, so the members must agree on who it is.
  it('names the maker of a personal link as the inviter, although somebody else has invited too', async () => {
    const founded = await anna.found({ inviteMode: 'closed' })
    const { chatId } = founded
    const founding = [founded.genesis, await anna.join(chatId, 1)]
    // Both need seats of their own first, because their invites for Dan count only if they come
    // from members.
    for (const member of [boris, clara])
      founding.push(await anna.invite(chatId, 2, member), await member.join(chatId, 3))
    // The token is created without being given a time, so the faked clock is what dates it to 100.
    // Faking Date alone leaves real timers running for the awaited signing.
    vi.useFakeTimers({ toFake: ['Date'], now: dateAt(100) })
    // The recipient is what makes this a personal link for Dan instead of one that anybody could
    // use.
    const options = { recipientDid: dan.did }
    const inviteToken = await createInviteToken(chatId, boris.did, boris.hot.privateKey, options)
    vi.useRealTimers()
    const first = await boris.invite(chatId, 100, dan)
    const second = await clara.invite(chatId, 700, dan)
    const join = await dan.join(chatId, 800, { inviteToken })
    // In the second order Clara's invite arrives first and the one from Boris last. Going by
    // arrival would name Clara there, and going by the latest date, 700 against 100, would name
    // her in both orders.
    for (const order of [
      [first, second, join],
      [second, join, first],
    ]) {
      const device = new ChatDevice()
      await device.open(chatId)
      await device.takeAll([...founding, ...order])
      expect(await device.seat(chatId, dan)).toMatchObject({ inviterDid: boris.did })
    }
  })

  it("lets the user's own join wait for a newer key, unless they were removed since", async () => {
    const { chatId, device } = await annasChat()
    // An avatar row with Clara's DID makes her the device's own user, whose joins are treated
    // differently from those of others.
    await device.db.avatars.put({ id: 'clara', did: clara.did } as AvatarRow)
    const inviteToken = await anna.token(chatId)
    const first = await clara.join(chatId, 2, { inviteToken })
    await device.takeAll([first, await anna.remove(chatId, 3, clara)])
    const rotation = build.buildChatKeyRotationEnvelope(anna.did, dateAt(4).getTime(), 'unknown')
    const newKey = await anna.write(chatId, 4, rotation)
    // The rotation is put into the log and marked as applied by hand, without passing through
    // take.
    await device.log(newKey)
    await device.db.markEventsMaterialized([newKey.id])

    // This join was written at 2, before the removal at 3, so the newer key from 4 does not make
    // it wait. Accepting it again must not reopen the seat. The join at 5 is later than the
    // removal and is refused, and the exit stays at 3.
    expect(await device.take(first)).toMatchObject({ accepted: true })
    const second = await clara.join(chatId, 5, { inviteToken })
    expect(await device.take(second)).toMatchObject({ reason: 'seat_not_announced' })
    expect(await device.seat(chatId, clara)).toMatchObject({ isActive: false, leftAt: dateAt(3) })
  })

  it('creates one seat when two tabs apply the same join at once', async () => {
    const { chatId, device } = await annasChat()
    const join = await boris.join(chatId, 2, { inviteToken: await anna.token(chatId) })
    // Both calls start before either has finished, so each may find no seat for Boris yet.
    const results = await Promise.all([device.take(join), device.take(join)])
    expect(results.map(({ accepted }) => accepted)).toEqual([true, true])
    // These are the seats of Anna and Boris. A second one for the same join would make three.
    expect(await seatsOf(device, chatId)).toHaveLength(2)
  })

  it('accepts only the genesis that the creator signed', async () => {
    const { chatId, genesis } = await anna.found()
    const true_ = decodeEvent(genesis)
    // Both forgeries name Boris as the sender, and his own join is logged beside them. The
    // supposed founder thus has a join as well, and it must not confirm him.
    const forge = (changes: object, id: string) =>
      envelopeOf(chatId, 0, id, { ...true_, ...changes } as ProtocolEvent)
    const device = new ChatDevice()
    await device.open(chatId)
    // The second forgery matches the chat id, because it names no key to check against.
    await device.log(
      forge({ cn: 'Forged', S: boris.did }, '!0'),
      forge({ cn: 'Forged', S: boris.did, pk: undefined }, '!1'),
      await boris.join(chatId, 0),
    )

    // Even the genuine genesis has to wait here, because Anna's join, which confirms it, has not
    // arrived.
    expect(await device.take(genesis)).toMatchObject({ reason: 'genesis_unconfirmed' })
    expect(await device.processor.getGenesisFacts(chatId)).toBeUndefined()
    // A join signed with a different key does not confirm the genesis.
    const borrowed = await anna.join(chatId, 1, { key: await newBase64KeyPair() })
    expect(await device.take(borrowed)).toMatchObject({ reason: 'genesis_unknown' })
    // The order matters: the join is accepted on the strength of the genesis that was offered
    // before, and only then does the genesis itself pass on a second attempt.
    expect(await device.take(await anna.join(chatId, 1))).toMatchObject({ accepted: true })
    expect(await device.take(genesis)).toMatchObject({ accepted: true })
    expect(await device.processor.getGenesisFacts(chatId)).toMatchObject({
      creatorDid: anna.did,
      chatForm: 'group',
      encryptionMode: 'basic',
      classKnown: true,
      promises: { known: true, reactions: true, readReceipts: true },
    })
  })

  it('rejects a join permanently only if no later event could make it valid', async () => {
    const { chatId, device } = await annasChat({ inviteMode: 'closed' })
    // Boris signs this token with the key he has before his change at 5, and before the device
    // knows of any seat for him.
    const token = await boris.token(chatId)
    const claras = await clara.join(chatId, 4, { inviteToken: token })
    // Boris may yet turn out to be a member once his invite and join arrive, so this refusal is
    // not final.
    expect(await device.take(claras)).toMatchObject({ reason: 'inviter_unknown', retryable: true })
    await device.takeAll([await anna.invite(chatId, 2, boris), await boris.join(chatId, 3)])
    // The inviter is known now, but a closed group also wants the newcomer's seat announced by a
    // member's invite. Anna's invite at 3 provides that.
    expect(await device.take(claras)).toMatchObject({ reason: 'seat_not_announced' })
    // The inviter's key rotation does not invalidate tokens signed with the previous key.
    await device.take(await boris.changeKey(chatId, 5))
    await device.take(await anna.invite(chatId, 3, clara))
    expect(await device.take(claras)).toMatchObject({ accepted: true })
    // A member's removal can arrive before their join.
    await device.takeAll([await anna.invite(chatId, 4, dan), await anna.remove(chatId, 6, dan)])
    const inviteToken = await anna.token(chatId)
    // One join is dated before the removal at 6 and one after it. The join at 5 is accepted as
    // part of the ended stay and leaves the seat closed at 6, whereas the one at 7 would begin a
    // new stay and needs a new announcement.
    const [dans, again] = [5, 7].map((at) => dan.join(chatId, at, { inviteToken }))
    expect(await device.take(await dans!)).toMatchObject({ accepted: true })
    expect(await device.take(await again!)).toMatchObject({ reason: 'seat_not_announced' })
    expect(await device.seat(chatId, dan)).toMatchObject({ isActive: false, leftAt: dateAt(6) })
    // The same token served Clara's join at 4, but this join is dated 7, after Boris changed his
    // key at 5. No later event can mend that, so the result carries no retryable flag.
    const late = await dan.join(chatId, 7, { inviteToken: token })
    expect(await device.take(late)).toEqual({
      handled: true,
      accepted: false,
      reason: 'invalid_token_signature',
    })
  })
})

describe('rejected events', () => {
  it('give a reason, leave the database unchanged and do not block the next event', async () => {
    const { chatId, device } = await annasChat()
    await device.takeAll([
      await anna.invite(chatId, 2, boris, { role: 'admin' }),
      await boris.join(chatId, 3),
      await clara.join(chatId, 4, { inviteToken: await anna.token(chatId) }),
    ])
    // Three kinds of outsider: the stranger never gets a seat, the viewer has one with few rights,
    // and the former member's seat is closed at 5.
    const [stranger, viewer, former] = (await Promise.all(
      ['Stranger', 'Viewer', 'Former'].map((name) => Author.named(name)),
    )) as [Author, Author, Author]
    await device.takeAll([
      await anna.invite(chatId, 4, viewer, { role: 'viewer' }),
      await former.join(chatId, 4, { inviteToken: await anna.token(chatId) }),
      await former.leave(chatId, 5),
    ])
    // A genuine signature by Boris over Dan's key. In Dan's join it has to fail, because it comes
    // from the wrong identity.
    const foreignProof = await boris.vouchFor(dan.hot)
    // Sends a bare type and sender. The sender defaults to Anna, the creator, so that the missing
    // fields cause the refusal and not a lack of rights.
    const malformed = async (T: string, S = anna.did) =>
      anna.write(chatId, 9, { T, S } as ProtocolEvent)

    // Each case holds the expected reason, whether a retry may help, and the envelope. The same
    // reason can go either way: a stranger's exit is retryable because their join may still
    // arrive, but the exit of somebody who has already left is final. Most events are dated 9,
    // after the whole setup; those dated 1 are stale because Boris's seat dates from 2. The role
    // "constructor" exists on every plain object, so a careless look-up would take it for a known
    // role.
    const cases: [string, boolean, Promise<TransportEnvelope>][] = [
      ['did_proof_pending', true, dan.join(chatId, 9, { proof: false })],
      ['did_proof_invalid', false, dan.join(chatId, 9, { didProof: foreignProof })],
      [
        'key_proofs_invalid',
        false,
        dan.join(chatId, 9, { keyProofs: [{ pk: 'other', cps: foreignProof.signature }] }),
      ],
      [
        'key_proofs_without_proof',
        false,
        dan.write(chatId, 9, { ...build.buildJoinEnvelope(dan.did, 'key', 'Dan'), kp: [] }),
      ],
      ['no_invite_token', false, dan.join(chatId, 9)],
      ['malformed_invite_token', false, dan.join(chatId, 9, { inviteToken: 'x' })],
      [
        'token_chat_mismatch',
        false,
        anna.token('o:t:her').then((inviteToken) => dan.join(chatId, 9, { inviteToken })),
      ],
      [
        'non_creator_self_invite',
        false,
        dan.token(chatId).then((inviteToken) => dan.join(chatId, 9, { inviteToken })),
      ],
      ['inviter_unknown', true, stranger.invite(chatId, 9, dan)],
      ['actor_not_member', false, former.invite(chatId, 9, dan)],
      ['no_invite_permission', false, viewer.invite(chatId, 9, dan)],
      ['unknown_role', false, anna.invite(chatId, 9, dan, { role: 'constructor' })],
      ['role_exceeds_inviter', false, boris.invite(chatId, 9, dan, { role: 'admin' })],
      ['not_member', true, stranger.leave(chatId, 9)],
      ['not_member', false, former.leave(chatId, 9)],
      ['stale', false, boris.leave(chatId, 1)],
      ['stale', false, clara.leave(chatId, 9, { bound: false })],
      ['seat_unknown', true, anna.remove(chatId, 9, stranger)],
      ['creator_immutable', false, boris.remove(chatId, 9, anna)],
      ['self_removal', false, boris.remove(chatId, 9, boris)],
      ['actor_not_member', false, former.remove(chatId, 9, clara)],
      ['target_not_member', false, anna.remove(chatId, 9, former)],
      ['no_remove_permission', false, viewer.remove(chatId, 9, clara)],
      ['not_inviter', false, clara.remove(chatId, 9, viewer)],
      ['target_not_below', false, clara.remove(chatId, 9, boris)],
      ['stale', false, anna.remove(chatId, 1, boris)],
      ['missing_participant', false, malformed('R')],
      ['missing avatarDid', false, malformed('I')],
      ['malformed', false, malformed('K')],
      [
        'seat_unknown',
        true,
        stranger.write(chatId, 9, build.buildKeyRotationEnvelope(stranger.did, '', 'x')),
      ],
      [
        'did_proof_invalid',
        false,
        boris.write(chatId, 9, build.buildKeyRotationEnvelope(boris.did, '', 'x', 'y', 'z')),
      ],
    ]
    // Reads both tables whole, so that a partial write to a seat or to the chat row shows up as
    // well.
    const contents = () =>
      Promise.all([device.db.chatIntroductions.toArray(), device.db.chats.toArray()])
    const before = await contents()
    // The cases run one after another and the tables are compared after each, so that a stray
    // write is reported under the reason that caused it.
    for (const [reason, retryable, writing] of cases) {
      const envelope = await writing
      expect(await device.take(envelope)).toEqual({
        handled: true,
        accepted: false,
        reason,
        ...(retryable && { retryable }),
      })
      expect(await contents(), reason).toEqual(before)
    }
    for (const type of [
      'avatar_introduction',
      'invite',
      'participant_removed',
      'key_rotation',
      'access_change',
      'chat_metadata',
      'constructor',
    ]) {
      // Takes a real message and strips its decoded data, so each known type meets a message
      // without content. It must be refused, not throw. "constructor" has no handler and must not
      // be mistaken for one through an inherited property, hence handled is false.
      const { technicalData: _, ...empty } = decodeMessage(await stranger.leave(chatId, 9))
      const result = await device.processor.processMessage({ ...empty, type })
      expect(result, type).toMatchObject({ accepted: false, handled: type !== 'constructor' })
    }
    expect(await contents()).toEqual(before)
    // Dan's joins were refused many times above, some of them for good. That must not count
    // against a valid join of his.
    const next = await dan.join(chatId, 10, { inviteToken: await clara.token(chatId) })
    expect(await device.take(next)).toMatchObject({ accepted: true })
  })

  it('a third user cannot join a direct chat, even with a valid token', async () => {
    const { chatId, device } = await annasChat({
      chatType: 'direct',
      encryptionMode: 'enhanced',
      inviteMode: 'closed',
      targetDid: boris.did,
    })
    // The creator herself signs this token, so the refusal is due to the chat's form and not to
    // the link.
    const inviteToken = await anna.token(chatId)
    const third = await device.take(await clara.join(chatId, 2, { inviteToken }))
    expect(third).toMatchObject({ reason: 'direct_chat_not_invited' })
    // Boris needs neither an invite nor a token, because the genesis names him as the target.
    expect(await device.take(await boris.join(chatId, 3))).toMatchObject({ accepted: true })
  })
})

describe('participant events', () => {
  async function withBorisAndClara() {
    const { chatId, device } = await annasChat()
    const told: StoreEvent[] = []
    // Subscribes after the founding events, so the list starts with the events about Boris and
    // Clara. It goes on filling while a test runs.
    device.state.eventStore.on('*', (event) => told.push(event))
    await device.takeAll([
      await anna.invite(chatId, 2, boris, { role: 'admin' }),
      await boris.join(chatId, 3),
      await clara.join(chatId, 4, { inviteToken: await boris.token(chatId) }),
    ])
    return { chatId, device, told }
  }

  it('report the seat as saved, not what the invite claimed', async () => {
    const { chatId, device, told } = await withBorisAndClara()
    // Clara is a plain member, and Boris already has a seat. Her invite is taken, but none of
    // these claims may reach his seat or the event about it.
    const claims = { name: 'Nobody', publicKey: 'foreign', role: 'viewer' }
    await device.take(await clara.invite(chatId, 5, boris, claims))
    expect(await device.seat(chatId, boris)).toMatchObject({
      roles: ['admin'],
      avatarName: 'Boris',
      inviterDid: anna.did,
    })
    expect(told.at(-1)).toMatchObject({
      type: 'PARTICIPANT_INVITED',
      aggregateId: chatId,
      payload: {
        participantDid: boris.did,
        participantName: 'Boris',
        participantPublicKey: boris.hot.publicKey,
        inviterDid: anna.did,
        roles: ['admin'],
      },
    })

    // Boris is an admin, so his invite does change Clara's role, and the event reports the new
    // one.
    await device.take(await boris.invite(chatId, 6, clara, { role: 'mod' }))
    expect(told.at(-1)).toMatchObject({ payload: { participantDid: clara.did, roles: ['mod'] } })
    // A key change is reported too. The expectation reads the key after the change, so it is the
    // new one.
    await device.take(await clara.changeKey(chatId, 7))
    expect(told.at(-1)).toMatchObject({
      payload: { participantDid: clara.did, participantPublicKey: clara.hot.publicKey },
    })
  })

  it("are not emitted for a removed member's join with an unsigned timestamp", async () => {
    const { chatId, device, told } = await withBorisAndClara()
    await device.take(await boris.remove(chatId, 5, clara))
    // Empties the array in place, because the listener goes on pushing to this same array.
    told.length = 0
    const inviteToken = await boris.token(chatId)
    // Without a signed time the join cannot prove that it is later than the removal at 5, so it
    // must not bring Clara back.
    await device.take(await clara.join(chatId, 6, { inviteToken, bound: false }))
    expect(await device.seat(chatId, clara)).toMatchObject({ isActive: false, leftAt: dateAt(5) })
    expect(told).toEqual([])
    // The same token works once the time is signed. The return is announced before the invitation,
    // and both carry the time of the join, 7.
    await device.take(await clara.join(chatId, 7, { inviteToken }))
    expect(told).toMatchObject([
      { type: 'PARTICIPANT_RETURNED', payload: { returnedAt: dateAt(7) } },
      { type: 'PARTICIPANT_INVITED', payload: { invitedAt: dateAt(7) } },
    ])
  })
})

describe('event log queries', () => {
  it("finds a user's invite token, unproven keys and pending joins", async () => {
    const { chatId, device } = await annasChat()
    const { processor } = device
    expect(await processor.hasPendingJoinFrom(chatId, boris.did)).toBe(false)
    const inviteToken = await anna.token(chatId)
    // Boris's first join brings a proof for one of these keys. Nothing vouches for the other.
    const [older, proven] = [await newBase64KeyPair(), await newBase64KeyPair()]
    const keyProofs = [{ pk: proven.publicKey, cps: (await boris.vouchFor(proven)).signature }]
    await device.take(await boris.join(chatId, 2, { inviteToken, keyProofs }))
    // This join and the next carry no identity proof, so they stay pending in the log, although
    // Boris already has a seat from the join at 2.
    await device.take(await boris.join(chatId, 3, { proof: false, key: older }))
    await device.take(await boris.join(chatId, 4, { proof: false, key: proven }))

    expect(await processor.ownJoinToken(chatId, boris.did)).toBe(inviteToken)
    // The key of the join at 4 is left out, because the join at 2 has brought its proof. Only the
    // key of the join at 3 still lacks one.
    expect(await processor.unprovenJoinKeys(chatId, boris.did)).toEqual([older.publicKey])
    expect(await processor.hasPendingJoinFrom(chatId, boris.did)).toBe(true)
    expect(await processor.hasPendingJoinFrom(chatId, clara.did)).toBe(false)
    expect(await processor.isCreator(chatId, anna.did)).toBe(true)
    expect(await processor.getCreator(chatId)).toMatchObject({ avatarDid: anna.did })
  })

  it('reads join events that are encrypted with a chat key', async () => {
    const { chatId, genesis } = await anna.found()
    const device = new ChatDevice()
    await device.open(chatId)
    const { metaKey } = await device.chatKeys.generateDualKeys(chatId)
    const join = await anna.join(chatId, 1)
    // Seals the whole event under the chat's meta key, as an envelope that can be read only after
    // decryption.
    const e = await device.chatKeys.sealUnder(metaKey.key, JSON.stringify(decodeEvent(join)))
    const row = { ...join, id: opaqueId(), e }
    await device.log(genesis, join)
    // The readable join is logged first, and its stored envelope is then swapped for the sealed
    // one.
    await device.db.rawEvents.update(join.id, { envelope: JSON.stringify(row) })
    // The genesis needs the creator's join to be confirmed, so an answer here shows that the
    // sealed join was opened.
    expect(await device.processor.getGenesisCreatorDid(chatId)).toBe(anna.did)
  })

  it('genesisForMigration trusts the given keys without caching the result', async () => {
    const { chatId, genesis } = await anna.found()
    // The log gets the genesis without Anna's join, so the keys passed in are all there is to
    // confirm it.
    const device = new ChatDevice()
    await device.log(genesis)
    const keys = [anna.hot.publicKey]
    const text = await device.processor.genesisForMigration(chatId, anna.did, keys)
    expect((await envelopeSigner.verify(JSON.parse(text!), keys[0]!)).valid).toBe(true)
    // The caller's keys count for that one call. If the result were cached, other checks would
    // treat the genesis as confirmed although no join supports it.
    expect(await device.processor.confirmedGenesis(chatId)).toBeUndefined()
  })
})
