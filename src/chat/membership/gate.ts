/*
 * Decides whether an incoming join may seat its sender, applies the user's own membership events,
 * and counts logged joins whose key is unproven. A join passes three stages: its signature must
 * match the key it carries, that key must belong to the sender's DID, and the sender must have a
 * right to a seat. The first two can end the process early, and the last turns the answer of
 * `rightByToken` into a verdict. An own event skips these stages and goes to `processMessage`,
 * with further work left until the chat's lock is free.
 */
import { isJoinEnvelope } from '@/protocol/codes'
import { verifyJoinDidBinding } from '@/protocol/crypto/did'
import { isNonEmptyString, omitNullish } from '@/protocol/encoding'
import { verifyKeyProofs } from '@/protocol/events/genesis'
import { type JoinRight, parseInviteToken } from '@/protocol/contact/invites'
import { envelopeSigner } from '@/protocol/crypto/signatures'
import type { MessageView, ProtocolEvent } from '@/protocol/types'
import type { ChatContext } from '../context'
import type { MembershipVerdict } from './context'
import { rightByToken, wasSeatedAt } from './joins'
import type { Seat } from './seats'
import { membershipSources } from './sources'
import { storedEventOf } from './storage'

/**
 * A pending verdict made by `wait` carries either the inviter's DID or a reason, not both. The
 * inviter's DID takes precedence, and the reason then appears only in the log.
 */
export type JoinVerdict =
  | { result: 'accept'; inviterDid?: string }
  | { result: 'reject'; reason: string }
  /** Without a reason, the inviter is not known yet. */
  | { result: 'pending'; reason?: string; inviterDid?: string }

/** A join that is signed with the key it carries. */
interface SignedJoin {
  chatId: string
  event: ProtocolEvent
  did: string
  hotPublicKey: string
  inviteToken?: string
  /** The sender's, if they sat in the chat when they wrote it. */
  seat?: Seat
}

/** What every incoming join has to pass. `ts` is microseconds. */
export async function validateJoinEvent(
  context: ChatContext,
  chatId: string,
  event: ProtocolEvent,
  ts: number,
): Promise<JoinVerdict> {
  const { S: did, pk, it } = event
  // The signature comes first because the later stages take it for granted that the holder of `pk`
  // wrote the join. It does not yet show that `pk` belongs to the DID; `stoppedByProofs` settles
  // that.
  if (!isNonEmptyString(pk) || !(await envelopeSigner.verify(event, pk)).valid)
    return reject('sig_not_own_key', `J of ${did} is not signed by the key it carries`)

  // Seats are compared in milliseconds. A `ts` of 1700000000123456 becomes 1700000000123.
  const eventTsMs = Math.floor(ts / 1000)
  const seat = await seatOf(context, chatId, did)
  // A seat that does not cover the time of the join is left out, so the later stages treat its
  // sender like somebody without a seat. An empty token likewise counts as none.
  const join: SignedJoin = {
    chatId,
    event,
    did,
    hotPublicKey: pk,
    ...omitNullish({
      inviteToken: isNonEmptyString(it) ? it : undefined,
      seat: seat && wasSeatedAt(seat, eventTsMs) ? seat : undefined,
    }),
  }
  // Undefined from `stoppedByProofs` means that the key is proven. The order matters, because
  // `judgeRight` offers this key as one that may confirm the genesis.
  return (await stoppedByProofs(context, join)) ?? judgeRight(context, join, eventTsMs)
}

function reject(reason: string, cause: string): JoinVerdict {
  console.warn(`[validateJoinEvent] REJECT: ${cause}`)
  return { result: 'reject', reason }
}

function wait(reason: string, { did, chatId }: SignedJoin, inviterDid?: string): JoinVerdict {
  console.log(`[validateJoinEvent] PENDING: ${reason} for ${did} in chat ${chatId}`)
  return { result: 'pending', ...(inviterDid ? { inviterDid } : { reason }) }
}

/** Closed or not. */
const seatOf = ({ db }: ChatContext, chatId: string, did: string): Promise<Seat | undefined> =>
  membershipSources(db).storage.findIntroductionByDid(chatId, did)

/** Whether the hot key is the sender's: by the join's own proofs, else by the chat's log. */
async function stoppedByProofs(
  { membership }: ChatContext,
  join: SignedJoin,
): Promise<JoinVerdict | undefined> {
  const { chatId, event, did, hotPublicKey, inviteToken, seat } = join
  const { cpk, cps, kp } = event
  // One of the two fields is enough to demand a complete proof. A join with a broken proof of its
  // own is rejected and does not fall back on the log.
  if (cpk || cps) {
    if (!(await verifyJoinDidBinding(event)))
      return reject('did_proof_invalid', `J of ${did} does not prove its DID`)
    // The further key proofs are checked against the `cpk` of the same join, which the binding
    // check has just tied to the DID.
    if (kp && !(await verifyKeyProofs(did, String(cpk), kp)))
      return reject('kp_invalid', `key proofs of ${did} do not hold`)
    return undefined
  }
  // Without a `cpk` in the join there is no cold key to check these proofs against.
  if (kp) return reject('kp_without_proof', `J of ${did} has key proofs, but no DID proof`)
  if (await membership.findKeyProof(chatId, did, hotPublicKey)) return undefined

  // A seat with a known cold key has already been proven, so an unproven hot key for it is refused
  // outright instead of waiting for a proof.
  if (seat?.coldPublicKey)
    return reject('seat_key_mismatch', `unproven key for ${did}, whose seat is proven`)
  const facts = await membership.getGenesisFacts(chatId)
  const isFounder = did === facts?.creatorDid || did === facts?.targetDid
  // The join waits if a later proof could still give it a seat. An unknown genesis also means
  // waiting, since the sender might turn out to be a founder. If the genesis is known and names
  // others, a sender without token or seat is rejected.
  if (inviteToken || seat || isFounder || !facts) return wait('did_proof_pending', join)
  return reject('no_seat_path', `J of ${did} has neither proof nor a path to a seat`)
}

async function judgeRight(
  context: ChatContext,
  join: SignedJoin,
  eventTsMs: number,
): Promise<JoinVerdict> {
  const { chatId, event, did, hotPublicKey, inviteToken, seat } = join
  // The creator's own join confirms the genesis, and it is not logged yet.
  const claimed = event.cpk && event.cps ? { did, keys: [hotPublicKey] } : undefined
  // The key is claimed only if the join brings both `cpk` and `cps`, which `stoppedByProofs` has
  // verified by now. A key proven by the log needs no claim.
  const genesis = await context.membership.getGenesisFacts(chatId, claimed)
  // A missing genesis does not stop here: it is passed on as undefined, and `rightByToken` decides
  // what that means.
  if (genesis && !genesis.classKnown) return wait('class_unknown', join)

  // A token in which the sender names themselves yields no inviter seat. Otherwise the seat is
  // passed on even if it is closed, so its state is left for `rightByToken` to judge.
  const inviterDid = inviteToken && parseInviteToken(inviteToken)?.i
  const inviter =
    inviterDid && inviterDid !== did ? await seatOf(context, chatId, inviterDid) : undefined
  const known = {
    chatId,
    senderDid: did,
    senderHotPublicKey: hotPublicKey,
    inviteToken,
    eventTsMs,
    genesis,
    activeSeat: seat,
  }
  return verdictOf(await rightByToken(membershipSources(context.db).facts, known, inviter), join)
}

function verdictOf(right: JoinRight, join: SignedJoin): JoinVerdict {
  if (right.right === 'granted') {
    const { inviterDid } = right
    return { result: 'accept', ...(inviterDid && { inviterDid }) }
  }
  const { reason } = right
  if (right.right === 'denied')
    return reject(reason, `${reason} from ${join.did} in chat ${join.chatId}`)
  return wait(reason, join, right.inviterDid)
}

// ── Own events ──

/**
 * Applies an own membership event, and what follows from it once the lock is free. From then on the
 * message says, as it does for everybody else, that it was signed with its time.
 */
export async function applyOwnMembershipEvent(
  context: ChatContext,
  message: MessageView,
): Promise<MembershipVerdict> {
  const { chatId } = message
  const { membership, state, db, locks, seatWaits } = context
  // This changes the caller's own object, and does so before processing, so that `processMessage`
  // already sees the mark.
  message.technicalData = { ...message.technicalData, bound: true }
  const { accepted, reason, retryable } = await membership.processMessage(message)
  // The cache is reloaded before the work for after the lock is registered, so that work finds the
  // new members. A refused event leaves the cache alone and wakes nobody.
  if (accepted) {
    await state.membershipCache.loadFromDB(chatId, db)
    await locks.afterChatUnlock(chatId, () => {
      // Only now the message has its line in the timeline.
      state.membershipPeriods.invalidate(chatId)
      // Neither this nor the participation step is awaited. A failure is logged and cannot undo
      // the event, which has been accepted already.
      seatWaits
        .wake(chatId)
        .catch(failure(`[ChatService] Пробуждение ждущих места не удалось для ${chatId}:`))
      context
        .evaluateParticipation(chatId)
        .catch(failure(`[ChatService] Шаг участия не удался для ${chatId}:`))
    })
  }
  return { accepted, ...omitNullish({ reason, retryable }) }
}

const failure =
  (words: string) =>
  (error: unknown): void =>
    console.error(words, error)

// ── Old joins ──

export interface LegacyJoinAudit {
  /**
   * With three chats that hold 0, 2 and 1 unproven joins, `events` is 3, `chats` is 2 and
   * `inspected` is 3. `complete` is false until no such join is left.
   */
  events: number
  chats: number
  inspected: number
  complete: boolean
}

/** Counts the logged joins whose key nothing proves, in all chats. */
export async function auditLegacyJoins(context: ChatContext): Promise<LegacyJoinAudit> {
  const { db } = context
  const chatIds = await db.chats.toCollection().primaryKeys()
  let events = 0
  let chats = 0
  for (const chatId of chatIds) {
    const joins = await db.eventsOfTypes(chatId, ['J'])
    const isLegacy = await Promise.all(
      joins.map(async ({ envelope }) => !(await isProven(context, chatId, envelope))),
    )
    const found = isLegacy.filter(Boolean).length
    events += found
    if (found) chats++
  }
  return { events, chats, inspected: chatIds.length, complete: events === 0 }
}

async function isProven(
  { keys, membership }: ChatContext,
  chatId: string,
  envelope: string,
): Promise<boolean> {
  // A join that cannot be read counts as unproven, so it keeps the audit from reporting
  // completion.
  const join = await storedEventOf(chatId, envelope, keys.chatKeys)
  if (!join || !isJoinEnvelope(join)) return false
  const { S: did, pk, cpk, cps } = join
  // The presence of both fields is enough for the count; their signatures are not verified here. A
  // join without them needs its key proven by the log.
  if (isNonEmptyString(cpk) && isNonEmptyString(cps)) return true
  return isNonEmptyString(pk) && Boolean(await membership.findKeyProof(chatId, did, pk))
}
