/*
 * Applies the messages that end a membership or change a member's hot key. Leaves and removals
 * build a SeatExit and let decideExit compare it with the stored seat; a key rotation is judged by
 * its proof and date instead. When the seat needed is not there yet, the message is normally
 * deferred, since the join may still arrive. Storage is written before the callbacks run, so a
 * listener that reads the seat finds the new state.
 */
import { omitNullish } from '@/base/values'
import { verifyDidOwnership } from '@/protocol/crypto/did'
import { DEFAULT_MEMBER_ROLE } from '@/protocol/trust/roles'
import { resolveRemoveRight } from '@/protocol/trust/rules'
import {
  ACCEPTED,
  defer,
  type MembershipHandler,
  refuse,
  notifySeatUpdated,
} from './membership-context'
import { decideExit, nonEmptyOr, type Seat, type SeatExit, seatTimeOf } from './seats'

export const handleLeave: MembershipHandler = async ({ storage, callbacks }, message) => {
  const { chatId, senderAvatarId, technicalData: data = {} } = message
  const at = seatTimeOf(message)
  const { bound } = data
  // A function, so that storage is searched only if the message names no participantDid.
  const sender = async () =>
    (await storage.findIntroductionByDid(chatId, senderAvatarId)) ??
    (await storage.findActiveIntroductionByAvatarId(chatId, senderAvatarId))
  const did = data.participantDid || (await sender())?.avatarDid
  if (!did) {
    console.warn('[MembershipEngine] Leave message: could not determine participantDid')
    return refuse('not_member')
  }

  const seat = await storage.findIntroductionByDid(chatId, did)
  if (!seat) {
    console.log(`[MembershipEngine] Deferring LEAVE of ${did} in ${chatId}: no seat yet`)
    return defer('not_member')
  }
  const exit: SeatExit = { at, reason: 'left', bound }
  const verdict = decideExit(seat, exit)
  // A repeated leave counts as done: it writes nothing and does not call onParticipantLeft a
  // second time.
  if (verdict === 'duplicate') return ACCEPTED
  if (verdict === 'stale') warnOfStale('LEAVE', seat, exit)
  if (verdict !== 'apply') return refuse(verdict)

  await storage.deactivateIntroduction(chatId, did, { leftAt: at, reason: 'left', bound })
  callbacks.onParticipantLeft?.(chatId, { participantDid: did, leftAt: at })
  console.log(`[MembershipEngine] Processed LEAVE for ${did} in chat ${chatId}`)
  return ACCEPTED
}

export const handleRemove: MembershipHandler = async ({ storage, callbacks }, message) => {
  const { chatId, senderAvatarId, technicalData: data = {} } = message
  const at = seatTimeOf(message)
  const { participantDid: targetDid, removedBy, bound } = data
  if (!targetDid) {
    console.warn('[MembershipEngine] Remove message missing technicalData.participantDid')
    return refuse('missing_participant')
  }

  // The named remover is tried before the sender. If neither has an active seat, the DID search
  // below may still find a closed one, so a remover who has since left does not hold the message
  // back.
  const active =
    (removedBy && (await storage.findActiveIntroductionByAvatarId(chatId, removedBy))) ||
    (await storage.findActiveIntroductionByAvatarId(chatId, senderAvatarId))
  const actorDid = active?.avatarDid ?? (removedBy || senderAvatarId)
  const actor = active ?? (await storage.findIntroductionByDid(chatId, actorDid))
  const target = await storage.findIntroductionByDid(chatId, targetDid)
  if (!actor || !target) {
    console.log(
      `[MembershipEngine] Deferring REMOVE of ${targetDid} by ${actorDid} in ${chatId}: seat not known yet`,
    )
    return defer('seat_unknown')
  }

  const exit: SeatExit = { at, reason: 'removed', removedBy: actorDid, bound }
  // The verdict is needed before the rights, because not_member makes the target count as without
  // roles. A duplicate returns first, so a repeated removal is not judged again against roles that
  // have since changed.
  const verdict = decideExit(target, exit)
  if (verdict === 'duplicate') return ACCEPTED
  const right = resolveRemoveRight({
    actorDid,
    actorRoles: activeRoles(actor),
    targetDid,
    targetRoles: activeRoles({ ...target, isActive: verdict !== 'not_member' }),
    targetInviterDid: target.inviterDid,
  })
  if (!right.allowed) {
    console.warn(
      `[MembershipEngine] Rejecting REMOVE of ${targetDid} by ${actorDid} in ${chatId}: ${right.reason}`,
    )
    return refuse(right.reason)
  }
  if (verdict === 'stale') warnOfStale('REMOVE', target, exit)
  if (verdict !== 'apply') return refuse(verdict)

  // receivedAt is the present time and not the event's, and is left out unless storage reports the
  // message as received.
  await storage.deactivateIntroduction(chatId, targetDid, {
    leftAt: at,
    reason: 'removed',
    removedBy: actorDid,
    bound,
    ...((await storage.wasReceived(message.id)) && { receivedAt: Date.now() }),
  })
  callbacks.onParticipantRemoved?.(chatId, {
    participantDid: targetDid,
    removedBy: actorDid,
    removedAt: at,
  })
  console.log(
    `[MembershipEngine] Processed REMOVE for ${targetDid} by ${actorDid} in chat ${chatId}`,
  )
  return ACCEPTED
}

/**
 * A closed seat gives undefined, which differs from an active seat without roles: that one gets
 * the default role.
 */
const activeRoles = ({ isActive, roles }: Seat): string[] | undefined =>
  isActive ? nonEmptyOr(roles, [DEFAULT_MEMBER_ROLE]) : undefined

function warnOfStale(what: string, seat: Seat, { at, bound }: SeatExit): void {
  const { avatarDid, chatId, introducedAt, periodBound } = seat
  // The event's flag comes first, then the seat's: true/false means a bound exit against an
  // unbound period.
  const flags = `${Boolean(bound)}/${Boolean(periodBound)}`
  console.warn(
    `[MembershipEngine] Stale ${what} for ${avatarDid} in ${chatId}: ${at.toISOString()}, joined ${introducedAt.toISOString()}, bound ${flags}`,
  )
}

/**
 * Applies a hot key rotation. It also applies to former members, because their messages may still
 * be arriving.
 */
export const handleKeyRotation: MembershipHandler = async (context, message) => {
  const { facts, storage, callbacks } = context
  const { chatId, senderAvatarId, createdAt, technicalData: data = {} } = message
  const { newHotPublicKey, coldPublicKey, coldKeyProof: signature, bound } = data
  if (!newHotPublicKey) {
    console.warn('[MembershipEngine] KeyRotation message missing newHotPublicKey')
    return refuse('malformed')
  }

  // The second search can find a closed seat, which is how former members are covered.
  const seat =
    (await storage.findActiveIntroductionByAvatarId(chatId, senderAvatarId)) ??
    (await storage.findIntroductionByDid(chatId, senderAvatarId))
  if (!seat) return defer('seat_unknown')
  const { avatarDid: did, hotKeyAt } = seat
  // The proof is checked against the seat's DID before any write, so a key that fails it never
  // reaches the seat.
  if (!(await verifyDidOwnership(did, newHotPublicKey, { coldPublicKey, signature }))) {
    console.warn(
      `[MembershipEngine] Rejecting KEY_ROTATION for ${did} in ${chatId}: DID ownership not proven`,
    )
    return refuse('did_proof_invalid')
  }
  // A device that had not heard of the change may have announced the replaced key again since.
  const isLatest =
    !hotKeyAt || createdAt > hotKeyAt || (await facts.isReplaced(chatId, did, seat.hotPublicKey))
  // With hotKeyAt 10:00, a rotation from 09:00 or from 10:00 exactly applies only if the seat's
  // present key is known to be replaced.
  if (!isLatest) {
    console.log(`[MembershipEngine] KEY_ROTATION for ${did} in ${chatId} superseded by a later one`)
    // If the later one is ours, it must be signed with this key.
    await callbacks.onSeatKeyChanged?.(chatId, did)
    return ACCEPTED
  }

  const patch = omitNullish({
    hotPublicKey: newHotPublicKey,
    hotKeyAt: createdAt,
    coldPublicKey,
    // A seat without a proof belongs to somebody who has not joined yet.
    didProofSignature: seat.didProofSignature && signature,
    hotKeyBound: bound || undefined,
  })
  await storage.updateIntroduction(seat, patch)
  await callbacks.onSeatKeyChanged?.(chatId, did)
  // The seat was read before the write, so the patch is laid over it to report the new key.
  notifySeatUpdated(context, { ...seat, ...patch })
  console.log(
    `[MembershipEngine] Processed KEY_ROTATION for sender ${senderAvatarId} in chat ${chatId}`,
  )
  return ACCEPTED
}
