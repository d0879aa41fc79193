import { isNonEmptyString, omitNullish } from '@/base/values'
import { isJoinEnvelope } from '@/protocol/codes'
import { verifyJoinDidBinding } from '@/protocol/crypto/did'
import { verifyKeyProofs } from '@/protocol/events/genesis'
import { joinNeedsToken, type JoinRight, parseInviteToken } from '@/protocol/contact/invites'
import { envelopeSigner } from '@/protocol/crypto/signatures'
import type { MessageView, ProtocolEvent } from '@/protocol/types'
import { relayTimeOf } from '@/protocol/events/envelope'
import type { ChatContext } from '../chat-context'
import { defer, type MembershipVerdict } from './membership-context'
import { resolveJoinRightWithInviter, wasSeatedAt } from './joins'
import type { Seat } from './seats'
import { anySeatOf } from './any-seat-of'
import { storedEventOf } from './membership-storage'

type OwnEventContext = Pick<
  ChatContext,
  'db' | 'locks' | 'membership' | 'membershipChanges' | 'seatWaits' | 'state'
>

export type JoinVerdict =
  | { result: 'accept'; inviterDid?: string }
  | { result: 'reject'; reason: string }
  /** `reason` is omitted when the join is waiting for its inviter to become known. */
  | { result: 'pending'; reason?: string; inviterDid?: string }

/** A join event whose signature matches the key it carries. */
interface SignedJoin {
  chatId: string
  event: ProtocolEvent
  did: string
  hotPublicKey: string
  inviteToken?: string
  /** The sender's seat, if they were a member at the time of the join. */
  seat?: Seat
}

/**
 * Validates an incoming join event: signature, key proofs and the right to join. `ts` is in
 * microseconds.
 */
export async function validateJoinEvent(
  context: Pick<ChatContext, 'db' | 'membership'>,
  chatId: string,
  event: ProtocolEvent,
  ts: number,
): Promise<JoinVerdict> {
  const { S: did, pk, it } = event
  if (!isNonEmptyString(pk) || !(await envelopeSigner.verify(event, pk)).valid)
    return reject('sig_not_own_key', `J of ${did} is not signed by the key it carries`)

  const eventTsMs = Math.floor(relayTimeOf(event, ts) / 1000)
  const seat = await anySeatOf(context, chatId, did)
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
  return (await checkKeyProofs(context, join)) ?? judgeRight(context, join, eventTsMs)
}

function reject(reason: string, cause: string): JoinVerdict {
  console.warn(`[validateJoinEvent] REJECT: ${cause}`)
  return { result: 'reject', reason }
}

function wait(reason: string, { did, chatId }: SignedJoin, inviterDid?: string): JoinVerdict {
  console.log(`[validateJoinEvent] PENDING: ${reason} for ${did} in chat ${chatId}`)
  return { result: 'pending', ...(inviterDid ? { inviterDid } : { reason }) }
}

/**
 * Checks that the hot key belongs to the sender, using the join's proofs or else the chat's log.
 * Returns undefined if it does.
 */
async function checkKeyProofs(
  { membership }: Pick<ChatContext, 'membership'>,
  join: SignedJoin,
): Promise<JoinVerdict | undefined> {
  const { chatId, event, did, hotPublicKey, inviteToken, seat } = join
  const { cpk, cps, kp } = event
  if (cpk || cps) {
    if (!(await verifyJoinDidBinding(event)))
      return reject('did_proof_invalid', `J of ${did} does not prove its DID`)
    if (kp && !(await verifyKeyProofs(did, String(cpk), kp)))
      return reject('kp_invalid', `key proofs of ${did} do not hold`)
    return undefined
  }
  if (kp) return reject('kp_without_proof', `J of ${did} has key proofs, but no DID proof`)
  if (await membership.findKeyProof(chatId, did, hotPublicKey)) return undefined

  if (seat?.coldPublicKey)
    return reject('seat_key_mismatch', `unproven key for ${did}, whose seat is proven`)
  const facts = await membership.getGenesisFacts(chatId)
  const needsToken = joinNeedsToken({
    genesis: facts,
    hasActiveSeat: Boolean(seat),
    senderDid: did,
  })
  if (inviteToken || !needsToken) return wait('did_proof_pending', join)
  return reject('no_seat_path', `J of ${did} has neither proof nor a path to a seat`)
}

async function judgeRight(
  context: Pick<ChatContext, 'db' | 'membership'>,
  join: SignedJoin,
  eventTsMs: number,
): Promise<JoinVerdict> {
  const { chatId, event, did, hotPublicKey, inviteToken, seat } = join
  // The creator's join confirms the genesis but is not in the log yet, so pass its key explicitly.
  const claimed = event.cpk && event.cps ? { did, keys: [hotPublicKey] } : undefined
  const genesis = await context.membership.getGenesisFacts(chatId, claimed)
  if (genesis && !genesis.classKnown) return wait('class_unknown', join)

  const inviterDid = inviteToken && parseInviteToken(inviteToken)?.i
  const inviter =
    inviterDid && inviterDid !== did ? await anySeatOf(context, chatId, inviterDid) : undefined
  const known = {
    chatId,
    senderDid: did,
    senderHotPublicKey: hotPublicKey,
    inviteToken,
    eventTsMs,
    // The invite mode of a basic chat can change. Only the membership engine judges by the changes.
    genesis: genesis?.encryptionMode === 'basic' ? { ...genesis, inviteMode: undefined } : genesis,
    activeSeat: seat,
  }
  return verdictOf(await resolveJoinRightWithInviter(context.membership, known, inviter), join)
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

// ── Local events ──

/**
 * Applies a locally created membership event, and runs its follow-up work once the chat lock is
 * released. Marks the message as bound (its signature covers its timestamp), which is how other
 * members will see it.
 */
export async function applyOwnMembershipEvent(
  context: OwnEventContext,
  message: MessageView,
): Promise<MembershipVerdict> {
  const { chatId } = message
  const { membership, membershipChanges, state, db, locks, seatWaits } = context
  message.technicalData = { ...message.technicalData, bound: true }
  const { accepted, reason, retryable } = await membership.processMessage(message)
  if (accepted) {
    await state.membershipCache.loadFromDB(chatId, db)
    await locks.afterChatUnlock(chatId, () => {
      // Invalidate only now: the message's timeline row was not saved until the locked work ended.
      state.membershipPeriods.invalidate(chatId)
      void seatWaits.wake(chatId)
      membershipChanges.followUpOwn(chatId)
    })
  }
  // Our inviter may have signed with a hot key that only the chat's history will tell us of.
  if (reason === 'invalid_token_signature') return defer(reason)
  return { accepted, ...omitNullish({ reason, retryable }) }
}

// ── Legacy joins ──

export interface LegacyJoinAudit {
  events: number
  chats: number
  inspected: number
  complete: boolean
}

/** Counts the logged join events, across all chats, whose key has no proof. */
export async function auditLegacyJoins(
  context: Pick<ChatContext, 'db' | 'keys' | 'membership'>,
): Promise<LegacyJoinAudit> {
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
  { keys, membership }: Pick<ChatContext, 'keys' | 'membership'>,
  chatId: string,
  envelope: string,
): Promise<boolean> {
  const join = await storedEventOf(chatId, envelope, keys.chatKeys)
  if (!join || !isJoinEnvelope(join)) return false
  const { S: did, pk, cpk, cps } = join
  if (isNonEmptyString(cpk) && isNonEmptyString(cps)) return true
  return isNonEmptyString(pk) && Boolean(await membership.findKeyProof(chatId, did, pk))
}
