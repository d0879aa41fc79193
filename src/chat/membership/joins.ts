import { isNonEmptyString, omitNullish } from '@/base/values'
import { isChatChannel, isChatDirect, isLanguageTag } from '@/protocol/codes'
import { verifyDidOwnership } from '@/protocol/crypto/did'
import { verifyKeyProofs } from '@/protocol/events/genesis'
import {
  type JoinFacts,
  type JoinRight,
  parseInviteToken,
  resolveJoinRight,
} from '@/protocol/contact/invites'
import {
  BUILTIN_ROLES,
  DEFAULT_CHANNEL_VIEWER_ROLE,
  DEFAULT_MEMBER_ROLE,
} from '@/protocol/trust/roles'
import { resolveInviteRight, roleLevel } from '@/protocol/trust/rules'
import type { ChatType, MessageView, TechnicalData } from '@/protocol/types'
import type { AccessChange } from '@/storage/schema'
import { isFounder } from '@/protocol/contact/invites'
import { seatIdOf } from '@/storage/user/identities'
import { type ClassGate, classGate } from './chat-class'
import {
  ACCEPTED,
  defer,
  type MembershipContext,
  type MembershipHandler,
  type MembershipRefusal,
  type MembershipVerdict,
  refuse,
  notifySeatUpdated,
} from './membership-context'
import type { ChatFacts } from './facts'
import {
  type SeatEntryOptions,
  foldEntry,
  foldProfile,
  nonEmptyOr,
  type Seat,
  type SeatEntry,
  seatTimeOf,
} from './seats'

// ── Who may join ──

/** A user who is trying to join a chat. */
export interface JoinCandidate {
  did: string
  hotPublicKey?: string | undefined
  inviteToken?: string | undefined
  /** Time of the join on the relays' clock, in milliseconds. */
  atMs: number
}

type ChatFounding = Omit<Extract<ClassGate, { ok: true }>, 'ok'>

export async function joinRightFor(
  context: MembershipContext,
  chatId: string,
  candidate: JoinCandidate,
): Promise<JoinRight> {
  const gate = await classGate(context, chatId)
  if (!gate.ok) return { right: 'waiting', reason: gate.refusal.reason }
  return (await judgeJoin(context, chatId, gate, candidate)).right
}

interface JudgedJoin {
  right: JoinRight
  /** The candidate's seat, whether active or closed. */
  seat: Seat | undefined
}

async function judgeJoin(
  context: MembershipContext,
  chatId: string,
  founding: ChatFounding,
  candidate: JoinCandidate,
): Promise<JudgedJoin> {
  const { storage } = context
  const { did, inviteToken } = candidate
  const inviterDid = inviteToken && parseInviteToken(inviteToken)?.i
  const [seat, inviter, accessChanges] = await Promise.all([
    storage.findIntroductionByDid(chatId, did),
    inviterDid && inviterDid !== did
      ? storage.findIntroductionByDid(chatId, inviterDid)
      : undefined,
    storage.getAccessChanges(chatId),
  ])
  const known = { seat, inviter, accessChanges }
  return { seat, right: await joinRightOf(context, chatId, founding, candidate, known) }
}

/**
 * Whether the seat is active or was closed only after `atMs`. A join can arrive after the exit that
 * followed it.
 */
export const wasSeatedAt = ({ isActive, leftAt }: Seat, atMs: number): boolean =>
  isActive || atMs <= Number(leftAt ?? -Infinity)

interface StoredJoinState {
  seat: Seat | undefined
  /** The seat of the member who signed the invite token. */
  inviter: Seat | undefined
  accessChanges: readonly AccessChange[]
}

async function joinRightOf(
  { facts }: MembershipContext,
  chatId: string,
  { facts: genesis, declaration }: ChatFounding,
  { did, hotPublicKey, inviteToken, atMs }: JoinCandidate,
  { seat, inviter, accessChanges }: StoredJoinState,
): Promise<JoinRight> {
  const { S: creatorDid, td } = genesis
  const targetDid = isNonEmptyString(td) ? td : undefined
  if (
    isChatDirect(declaration.form) &&
    !seat?.isActive &&
    did !== creatorDid &&
    did !== targetDid
  ) {
    console.warn(
      `[MembershipEngine] Direct chat: rejected ${did} (no seat: not creator/target and no invite)`,
    )
    return { right: 'denied', reason: 'direct_chat_not_invited' }
  }

  const access = accessChanges.findLast(({ at }) => at <= atMs)
  const known: CandidateFacts = {
    chatId,
    senderDid: did,
    senderHotPublicKey: hotPublicKey,
    inviteToken,
    eventTsMs: atMs,
    genesis: {
      creatorDid,
      targetDid,
      encryptionMode: declaration.encryption,
      inviteMode: declaration.invite,
    },
    inviteState: access && { mode: access.mode, changedAtMs: access.at },
    activeSeat: seat && wasSeatedAt(seat, atMs) ? seat : undefined,
  }
  return resolveJoinRightWithInviter(facts, known, inviter)
}

/**
 * Whether the member's invites and invite tokens were valid at `atMs`. Leaving keeps earlier ones
 * valid, since they may arrive late. Removal invalidates them all, because they can be backdated.
 */
const mayVouchAt = ({ isActive, leftReason, leftAt }: Seat, atMs: number): boolean =>
  isActive || (leftReason === 'left' && atMs <= Number(leftAt))

/**
 * Whether a reserved seat still admits somebody whose token comes from a former member. If she was removed and had
 * reserved it herself, it must date from the stay that the removal has ended: what she reserved afterwards is accepted
 * only by devices that had not heard of the removal.
 */
const outlastsExitOf = (signer: Seat, { inviterDid, introducedAt }: Seat): boolean =>
  signer.leftReason === 'left' ||
  inviterDid !== signer.avatarDid ||
  (introducedAt >= signer.introducedAt && Number(introducedAt) <= Number(signer.leftAt))

interface CandidateFacts extends JoinFacts {
  activeSeat?: Seat | undefined
}

/**
 * Resolves the right to join. Also accepts a token that the inviter signed with an earlier key, as
 * long as that key was still hers: a link may be opened long after it was made.
 *
 * @param inviter the seat of the token's signer, whether active or closed
 */
export async function resolveJoinRightWithInviter(
  facts: Pick<ChatFacts, 'provenKeys'>,
  known: CandidateFacts,
  inviter: Seat | undefined,
): Promise<JoinRight> {
  const { activeSeat } = known
  if (!inviter || !mayVouchAt(inviter, known.eventTsMs)) {
    const right = await resolveJoinRight(known)
    if (!inviter || right.right !== 'waiting') return right
    // The seat was reserved while the inviter was a member, and is enough without any token.
    if (activeSeat && outlastsExitOf(inviter, activeSeat))
      return { right: 'granted', inviterDid: activeSeat.inviterDid }
    // The creator and the two people of a direct chat need no token either.
    return isFounder(known.genesis, known.senderDid)
      ? { right: 'granted', inviterDid: inviter.avatarDid }
      : right
  }

  const rightUnder = (key: string) =>
    resolveJoinRight({ ...known, inviterSeat: { hotPublicKey: key, roles: rolesOf(inviter) } })
  const right = await rightUnder(inviter.hotPublicKey)
  if (!isBadSignature(right)) return right
  // A seat was reserved for the candidate, so the token is not needed. The inviter may have changed
  // her hot key since she signed it.
  if (activeSeat) return { right: 'granted', inviterDid: activeSeat.inviterDid }
  const signedAt = parseInviteToken(known.inviteToken ?? '')?.ts || Infinity
  if (!(Math.min(signedAt, known.eventTsMs) <= Number(inviter.hotKeyAt))) return right
  for (const key of await facts.provenKeys(known.chatId, inviter.avatarDid)) {
    const earlier = await rightUnder(key)
    if (!isBadSignature(earlier)) return earlier
  }
  return right
}

const isBadSignature = (right: JoinRight): boolean =>
  right.right === 'denied' && right.reason === 'invalid_token_signature'

const rolesOf = ({ roles }: Seat): string[] => nonEmptyOr(roles, [DEFAULT_MEMBER_ROLE])

const roleByForm = (form: ChatType): string =>
  isChatChannel(form) ? DEFAULT_CHANNEL_VIEWER_ROLE : DEFAULT_MEMBER_ROLE

// ── Joins ──

export const handleJoin: MembershipHandler = async (context, message) => {
  const { chatId, senderAvatarId, createdAt, technicalData: data = {} } = message
  const { avatarDid: did, hotPublicKey = '', inviteToken, avatarLanguage } = data
  if (!did) {
    // Log only the field names: the values may include an invite token.
    const fields = Object.keys(data)
    console.warn('[MembershipEngine] Join message missing technicalData.avatarDid:', fields)
    return refuse('missing avatarDid')
  }

  const coldKey = await provenColdKey(context, chatId, did, data)
  if (typeof coldKey !== 'string') return coldKey

  const gate = await classGate(context, chatId)
  if (!gate.ok) {
    const { reason } = gate.refusal
    console.log(`[MembershipEngine] JOIN for ${did} in ${chatId} not applied: ${reason}`)
    return gate.refusal
  }

  const candidate = { did, hotPublicKey, inviteToken, atMs: seatTimeOf(message).getTime() }
  const { right, seat: existing } = await judgeJoin(context, chatId, gate, candidate)
  if (right.right === 'denied') {
    console.warn(`[MembershipEngine] Rejecting JOIN for ${did} in ${chatId}: ${right.reason}`)
    return refuse(right.reason)
  }
  if (right.right === 'waiting') {
    console.log(`[MembershipEngine] Deferring JOIN for ${did} in ${chatId}: ${right.reason}`)
    return defer(right.reason)
  }

  const inviterDid = right.inviterDid ?? data.inviterDid
  // The join's row in the timeline names the same inviter as the seat.
  if (inviterDid) data.inviterDid = inviterDid
  const role = did === gate.facts.S ? 'creator' : roleByForm(gate.declaration.form)
  const record: Seat = {
    ...newSeat(message, did, role),
    avatarId: senderAvatarId,
    hotPublicKey,
    ...(hotPublicKey && { hotKeyAt: createdAt }),
    coldPublicKey: coldKey,
    ...omitNullish({
      didProofSignature: data.didProof?.signature,
      mailboxPublicKey: data.mailboxPublicKey,
      avatarImage: data.avatarImage,
      avatarImageFile: data.avatarImageFile,
      language: isLanguageTag(avatarLanguage) ? avatarLanguage : undefined,
      inviterDid,
      mutedUntil: data.mutedUntil,
    }),
  }
  const isOtherKey = existing?.hotPublicKey && existing.hotPublicKey !== hotPublicKey
  const isKeyReplaced = isOtherKey && (await context.facts.isReplaced(chatId, did, hotPublicKey))
  const options = { defaultRole: role, bound: data.bound, isKeyReplaced: Boolean(isKeyReplaced) }
  const seat = await upsertIntroduction(context, record, existing, options)
  notifySeatUpdated(context, seat)
  console.log(
    `[MembershipEngine] Processed JOIN for ${data.avatarName || did} in chat ${chatId} (role: ${role})`,
  )
  return ACCEPTED
}

/**
 * Returns the cold key that vouches for the join's hot key, from the join itself or the log, or
 * else a refusal.
 */
async function provenColdKey(
  { facts }: MembershipContext,
  chatId: string,
  did: string,
  { hotPublicKey = '', didProof, keyProofs }: TechnicalData,
): Promise<string | MembershipRefusal> {
  const reject = (reason: string, cause: string) => {
    console.warn(`[MembershipEngine] Rejecting JOIN for ${did} in ${chatId}: ${cause}`)
    return refuse(reason)
  }
  if (didProof) {
    if (!(await verifyDidOwnership(did, hotPublicKey, didProof)))
      return reject('did_proof_invalid', 'DID ownership not proven')
    const { coldPublicKey } = didProof
    if (keyProofs && !(await verifyKeyProofs(did, coldPublicKey, keyProofs)))
      return reject('key_proofs_invalid', 'key proofs do not hold')
    return coldPublicKey
  }

  if (keyProofs) return refuse('key_proofs_without_proof')
  const proof = await facts.findKeyProof(chatId, did, hotPublicKey)
  if (proof) return proof.coldPublicKey
  console.log(
    `[MembershipEngine] Deferring JOIN for ${did} in ${chatId}: DID ownership not proven yet`,
  )
  return defer('did_proof_pending')
}

// ── Invites ──

export const handleInvite: MembershipHandler = async (context, message) => {
  const { storage } = context
  const { chatId, senderAvatarId, technicalData: data = {} } = message
  const { avatarDid: did, hotPublicKey } = data
  if (!did) {
    console.warn('[MembershipEngine] Invite message missing technicalData')
    return refuse('missing avatarDid')
  }

  const inviterId = data.inviterDid || senderAvatarId
  const inviter =
    (await storage.findActiveIntroductionByAvatarId(chatId, inviterId)) ??
    (await storage.findActiveIntroductionByAvatarId(chatId, senderAvatarId)) ??
    (await storage.findIntroductionByDid(chatId, inviterId))
  if (!inviter) {
    console.log(
      `[MembershipEngine] Deferring INVITE from ${inviterId} in ${chatId}: their J is not here yet`,
    )
    return defer('inviter_unknown')
  }

  const mayInvite = mayVouchAt(inviter, seatTimeOf(message).getTime())
  const inviterRoles = mayInvite ? rolesOf(inviter) : undefined
  const right = resolveInviteRight(inviterRoles)
  if (!right.allowed) {
    console.warn(
      `[MembershipEngine] Rejecting INVITE from ${senderAvatarId} in ${chatId}: ${right.reason}`,
    )
    return refuse(right.reason)
  }

  const gate = await classGate(context, chatId)
  if (!gate.ok) return gate.refusal
  const inviterLevel = roleLevel(inviterRoles)
  const refusal = data.role ? refusalOfRole(data.role, inviterLevel, senderAvatarId) : undefined
  if (refusal) return refusal
  const role = data.role || roleByForm(gate.declaration.form)

  const existing = await storage.findIntroductionByDid(chatId, did)
  const seated = existing?.isActive ? existing : undefined
  // Changing a seated member needs a higher role. Otherwise any member could demote an admin, or
  // become someone's inviter in order to remove them. One who has left could backdate the change.
  const roleAuthority = !seated || (inviter.isActive && inviterLevel > roleLevel(rolesOf(seated)))
  const record: Seat = {
    ...newSeat(message, did, role),
    ...(!existing && hotPublicKey && { wrapPublicKey: hotPublicKey }),
    ...(roleAuthority && data.inviterDid && { inviterDid: data.inviterDid }),
  }
  const options = { defaultRole: role, roleAuthority, bound: data.bound }
  notifySeatUpdated(context, await upsertIntroduction(context, record, existing, options))
  console.log(
    `[MembershipEngine] Processed INVITE for ${data.avatarName || did} in chat ${chatId} (role: ${role})`,
  )
  return ACCEPTED
}

/** Refuses a role that is unknown or not below the inviter's own. */
function refusalOfRole(
  role: string,
  inviterLevel: number,
  sender: string,
): MembershipVerdict | undefined {
  const level = BUILTIN_ROLES.get(role)?.level
  if (level === undefined) {
    console.warn(`[MembershipEngine] Rejecting INVITE: unknown role '${role}'`)
    return refuse('unknown_role')
  }
  if (level < inviterLevel) return undefined
  console.warn(
    `[MembershipEngine] Rejecting INVITE: ${sender} (level ${inviterLevel}) cannot grant '${role}' (level ${level})`,
  )
  return refuse('role_exceeds_inviter')
}

// ── Writing the seat ──

function newSeat(message: MessageView, did: string, role: string) {
  const { chatId, createdAt, technicalData } = message
  const { avatarName = '', coldPublicKeyHash, signature } = technicalData ?? {}
  return {
    // The id is deterministic, because two tabs may apply the same event at once.
    id: seatIdOf(chatId, did, createdAt.getTime()),
    chatId,
    avatarId: did,
    avatarDid: did,
    avatarName,
    hotPublicKey: '',
    coldPublicKeyHash: isNonEmptyString(coldPublicKeyHash) ? coldPublicKeyHash : '',
    introducedAt: seatTimeOf(message),
    isActive: true,
    roles: [role],
    ...(isNonEmptyString(signature) && { signature }),
  }
}

type WritingOptions = SeatEntryOptions & Pick<SeatEntry, 'bound' | 'isKeyReplaced'>

/** Creates the seat, or merges the record into the existing one. Returns the seat as saved. */
export async function upsertIntroduction(
  { storage, callbacks }: MembershipContext,
  record: Seat,
  existing: Seat | undefined,
  { bound, isKeyReplaced, ...options }: WritingOptions,
): Promise<Seat> {
  const at = record.introducedAt
  if (!existing) {
    const seat: Seat = {
      ...record,
      ...omitNullish(foldProfile({}, { ...record, at })),
      ...(options.roleAuthority && { rolesAt: at }),
      ...(record.hotPublicKey && bound && { hotKeyBound: true }),
      ...(bound && { periodBound: true }),
    }
    await storage.addIntroduction(seat)
    return seat
  }

  const { patch, returning } = foldEntry(existing, { ...record, at, bound, isKeyReplaced }, options)
  await storage.updateIntroduction(existing, patch)
  // Safe: the patch never clears a required field.
  const seat = omitNullish({ ...existing, ...patch }) as Seat
  if (existing.hotPublicKey && seat.hotPublicKey !== existing.hotPublicKey)
    await callbacks.onSeatKeyChanged?.(seat.chatId, seat.avatarDid)
  // It may have begun a stay before the one that we know of.
  const isEarlier = at < existing.introducedAt
  if (returning || isEarlier)
    callbacks.onParticipantReturned?.(seat.chatId, {
      participantDid: seat.avatarDid,
      returnedAt: at,
      ...(isEarlier && { leftBy: existing.introducedAt }),
    })
  return seat
}
