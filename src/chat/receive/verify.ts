import { isNonEmptyString } from '@/base/values'
import {
  GENESIS_BINDING_VERSION,
  isDeclaringChatMetadata,
  isEphemeralType,
  isGenesisEnvelope,
  isInviteEnvelope,
  isJoinEnvelope,
  isLoggedType,
  isNewSyncEnvelope,
  isStateType,
  senderCheckClassOf,
  TrustLevel,
} from '@/protocol/codes'
import {
  type EventContent,
  isFullyBound,
  readWrappedKeys,
  relayTimeOf,
} from '@/protocol/events/envelope'
import type { ProtocolEvent, TransportEnvelope, TrustVerdict } from '@/protocol/types'
import { countWork } from '@/base/counters'
import { participationOf, type ParticipationState } from '@/sync/participation'
import type { ChatContext } from '../chat-context'
import { admitJoin } from '../membership/admit-join'
import { cachedChatRows } from '../membership/cached-chat-rows'
import { validateJoinEvent } from '../membership/join-validation'
import { isAfterOwnExclusion } from '../membership/own-exclusion'
import { isPackTransfer } from '../membership/pack-chat'
import { verifyGenesis } from '../membership/verify-genesis'
import { evaluateParticipation } from '../participation/evaluate-participation'
import { resendHotKeys } from '../rotation/resend-hot-keys'
import { affectsMembership } from './apply/verified-event'
import { logUnappliedEnvelope } from './event-log'
import { isEncryptedEnvelope, openSealed } from './decrypt'
import type { Arrival, RouteOutcome } from './outcomes'
import { pauseForHistory } from './pause-for-history'
import type { HoldReason } from './quarantine'
import { noteDropped } from './resync-dropped'
import { routeVerifiedEvent } from './route'

/** A decoded envelope that is being verified. */
interface Incoming {
  transport: TransportEnvelope
  metadata: ProtocolEvent
  content: EventContent | null
  arrival: Arrival
  wasEncrypted: boolean
}

/**
 * Verifies a decoded envelope and routes it if it passes. The outcome names the check that stopped
 * it, if any.
 */
export async function verifyAndRouteEnvelope(
  context: ChatContext,
  transport: TransportEnvelope,
  metadata: ProtocolEvent,
  content: EventContent | null,
  arrival: Arrival,
  needsDecryption?: boolean,
): Promise<RouteOutcome> {
  const isEncrypted = needsDecryption ?? (await isEncryptedEnvelope(context, transport))
  // A sticker pack's readers have no seat, like those of a public channel.
  const wasEncrypted = isEncrypted && !(await isPackTransfer(context, transport.c, metadata))
  const incoming = { transport, metadata, content, arrival, wasEncrypted }
  await pauseForHistory(transport)
  // The sync checks our participation once for all the records of a response.
  const isSyncedRecord = arrival === 'history' && isStateType(metadata.T)
  const [part, verdict] = await Promise.all([
    isSyncedRecord ? ('member' as const) : getParticipation(context, transport.c),
    verifySignature(context, incoming),
  ])
  // Each check returns the outcome of an envelope that it stops, and undefined for one that may go on.
  return (
    stoppedByLeaving(incoming, part) ??
    (await stoppedBySignature(context, incoming, verdict)) ??
    (await stoppedByGenesis(incoming)) ??
    (await stoppedByJoinRules(context, incoming)) ??
    (await stoppedBySeat(context, incoming)) ??
    (await stoppedByUndecryptedContent(context, incoming)) ??
    (await stoppedByOwnExclusion(context, incoming)) ??
    (await routeVerifiedEvent(context, transport, metadata, incoming.content, arrival))
  )
}

const verifySignature = (
  { verifier }: ChatContext,
  { transport, metadata, wasEncrypted }: Incoming,
): Promise<TrustVerdict> =>
  verifier.verify(metadata, transport, { skipEphemeral: true, wasEncrypted })

// ── Our participation ──

/** Returns our participation in a chat. Runs the full evaluation only if we may have left it. */
async function getParticipation(
  context: ChatContext,
  chatId: string,
): Promise<ParticipationState | 'gone'> {
  const { db, state } = context
  const chat = await cachedChatRows(db)(chatId)
  const [own, roster] = await Promise.all([
    context.identities.participantOf(chat),
    state.membershipCache.ensureLoaded(chatId, db),
  ])
  const hasLeft = own && roster.get(own.did)?.isActive === false
  if (!hasLeft && participationOf(chat?.participation) === 'member') return 'member'
  return evaluateParticipation(context, chatId)
}

function stoppedByLeaving(
  { transport, metadata }: Incoming,
  part: ParticipationState | 'gone',
): RouteOutcome | undefined {
  if (part === 'gone') return 'chat-gone'
  // Sync frames still pass after we leave, because peers may request the membership events we keep.
  if (part !== 'departed' || isNewSyncEnvelope(metadata)) return undefined
  countWork('live.departed.dropped', 1, transport.c)
  return 'departed'
}

// ── Signature ──

async function stoppedBySignature(
  context: ChatContext,
  incoming: Incoming,
  verdict: TrustVerdict,
): Promise<RouteOutcome | undefined> {
  const { transport, metadata } = incoming
  const { T: type, S: sender } = metadata
  if (verdict.level === TrustLevel.REJECTED) {
    console.warn(describeRejection(incoming, verdict))
    if (incoming.arrival === 'live') resendHotKeys(context, transport.c, metadata)
    if (isLoggedType(type)) {
      noteDropped(context, transport.c)
      // It may have overtaken its sender's new hot key. If a new chat key has followed, no sync can
      // fetch it, and a member sends it again.
      context.wsAdapter.forgetEnvelope(transport)
    }
    await endWait(context, transport, `signature: ${verdict.reason ?? 'rejected'}`)
    return 'signature'
  }
  if (await violatesStrictBinding(context, transport.c, metadata)) {
    console.warn(
      `[ChatService] Rejected envelope ${transport.id} (${type}): строгий чат, событие без подписанных копий cb/tb/ib`,
    )
    await endWait(context, transport, 'strict-binding')
    return 'strict-binding'
  }
  // A join event from an unknown sender is checked by the join rules instead.
  if (verdict.level !== TrustLevel.SUSPICIOUS || isJoinEnvelope(metadata)) return undefined
  if (isLoggedType(type)) {
    console.log(`[ChatService] Карантин (подпись): ${sender} type=${type} reason=${verdict.reason}`)
    await hold(context, incoming, 'unknown-sender', async () => {
      const { level } = await verifySignature(context, incoming)
      return level === TrustLevel.SUSPICIOUS
    })
  } else
    console.log(`[ChatService] Dropping suspicious non-persistent envelope: ${sender} type=${type}`)
  return 'held-unknown-sender'
}

function describeRejection(
  { transport, metadata, arrival }: Incoming,
  { reason, metadata: facts }: TrustVerdict,
): string {
  const { D: device } = metadata
  const key = facts?.verifyingKey
  const isLate = facts?.keyAnnouncedAfterEvent
  return [
    `[ChatService] Rejected envelope: вид ${metadata.T || 'не назван'}`,
    `приезд ${arrival}`,
    `устройство ${isNonEmptyString(device) ? device : 'не названо'}`,
    `причина ${reason ?? 'не названа'}`,
    `ключ проверки ${isNonEmptyString(key) ? key : 'не назван'}${isLate ? ' (ключ места объявлен ПОЗЖЕ события — окно ротации, docs/131)' : ''}`,
    `событие ${transport.id || 'не названо'}`,
    `чат ${transport.c}`,
    `отправитель ${metadata.S || 'не назван'}`,
  ].join('; ')
}

/**
 * Whether the chat's genesis requires events to be bound to their envelope and this event is not.
 */
export async function violatesStrictBinding(
  { membership }: ChatContext,
  chatId: string,
  metadata: ProtocolEvent,
): Promise<boolean> {
  if (isGenesisEnvelope(metadata) || isFullyBound(metadata)) return false
  if (senderCheckClassOf(metadata) === 'unsigned') return false
  const facts = await membership.getGenesisFacts(chatId)
  return facts?.bindingVersion === GENESIS_BINDING_VERSION
}

// ── Genesis and joins ──

async function stoppedByGenesis({
  transport,
  metadata,
}: Incoming): Promise<RouteOutcome | undefined> {
  if (!isGenesisEnvelope(metadata)) return undefined
  const { c: chatId } = transport
  if (await verifyGenesis(metadata, chatId)) {
    const creator = metadata.S
    console.log(`[ChatService] Valid genesis received for chat: ${chatId}, creator: ${creator}`)
    return undefined
  }
  console.warn(`[ChatService] Rejecting invalid genesis for chat: ${chatId}`)
  return 'genesis-refused'
}

async function stoppedByJoinRules(
  context: ChatContext,
  incoming: Incoming,
): Promise<RouteOutcome | undefined> {
  const { transport, metadata } = incoming
  if (!isJoinEnvelope(metadata)) return undefined
  const { c: chatId } = transport
  const { S: sender, cpk, cps } = metadata
  if (cpk && cps && (await context.membership.hasPendingJoinFrom(chatId, sender))) {
    await logUnappliedEnvelope(context, transport, metadata)
    await context.seatWaits.applyLog(chatId)
    return 'join-awaits-proof'
  }

  const verdict = await admitJoin(context, transport, metadata)
  if (verdict.result === 'accept') return undefined
  const { result, reason } = verdict
  if (result === 'reject') {
    console.warn(`[ChatService] Rejecting J event from ${sender} in ${chatId} (${reason})`)
    return 'join-rejected'
  }

  const isStillPending = async () =>
    (await validateJoinEvent(context, chatId, metadata, transport.ts)).result === 'pending'
  if (reason) {
    await waitInLog(context, incoming, isStillPending)
    return 'join-waits-in-log'
  }
  const { inviterDid } = verdict
  if (inviterDid) {
    const inviter = inviterDid.slice(-12)
    console.log(`[ChatService] Карантин (приглашающий ${inviter} ещё не известен): J от ${sender}`)
    await hold(context, incoming, 'unknown-inviter', isStillPending)
  }
  return 'held-unknown-inviter'
}

/**
 * Whether a declaration of the chat's type and modes comes from someone who has no seat and did not
 * create the chat. It carries its own signing key, so anybody can sign one, and logging it would
 * block a genuine event with the same id.
 */
export async function isStrangersDeclaration(
  { db, membership, state }: Pick<ChatContext, 'db' | 'membership' | 'state'>,
  chatId: string,
  event: ProtocolEvent,
): Promise<boolean> {
  if (!isDeclaringChatMetadata(event)) return false
  const creator = await membership.getGenesisCreatorDid(chatId)
  if (!creator || creator === event.S) return false
  return !(await state.membershipCache.ensureLoaded(chatId, db)).get(event.S)
}

// ── The sender's seat ──

async function stoppedBySeat(
  context: ChatContext,
  incoming: Incoming,
): Promise<RouteOutcome | undefined> {
  const { transport, metadata, wasEncrypted } = incoming
  const { id, c: chatId, ts } = transport
  const { T: type, S: sender } = metadata
  if (await isStrangersDeclaration(context, chatId, metadata)) {
    console.warn(`[ChatService] Rejected envelope ${id}: a declaration by the stranger ${sender}`)
    return 'held-not-member'
  }
  const checkClass = senderCheckClassOf(metadata)
  // An open channel also serves files to readers who have no seat.
  const needsSeat = checkClass === 'seated' || (checkClass === 'unsigned' && wasEncrypted)
  // An ephemeral event acts on arrival, whatever time its sender gives it.
  const shownAt =
    isEphemeralType(type) && !isLoggedType(type) ? Infinity : relayTimeOf(metadata, ts)
  const isSeated = () =>
    context.state.membershipPeriods.seatedForEvent(chatId, sender, shownAt, context.db)

  // The user's own devices sync the chat also while the user is no member.
  const isOwnSync =
    isNewSyncEnvelope(metadata) && context.identities.all().some(({ did }) => did === sender)
  if (!needsSeat || isOwnSync || (await isSeated())) {
    if (isInviteEnvelope(metadata)) await context.keys.envelopes.registerKeysFromInvite(metadata)
    return undefined
  }
  if (isLoggedType(type)) {
    console.log(`[ChatService] Карантин (места нет): ${sender} type=${type} id=${id}`)
    await hold(context, incoming, 'not-member', async () => !(await isSeated()))
  } else
    console.log(
      `[ChatService] Rejecting ephemeral-like envelope from non-member: ${sender} type=${type} id=${id}`,
    )
  return 'held-not-member'
}

// ── Content that could not be decrypted because our key was missing or locked ──

async function stoppedByUndecryptedContent(
  context: ChatContext,
  incoming: Incoming,
): Promise<RouteOutcome | undefined> {
  const { transport, metadata, content } = incoming
  const { id, c: chatId } = transport
  if (content || !transport.p || !readWrappedKeys(metadata).length) return undefined

  // Retry the decryption: the key may have become available since the envelope was decoded.
  const open = async () => (await openSealed(context, chatId, [transport]))[0]!
  const opened = await open()
  if (opened.error !== undefined || opened.senderBlocked) {
    const reason = opened.error ?? 'sender is blocked'
    console.warn(`[ChatService] Rejected envelope ${id} (${metadata.T}): ${reason}`)
    return 'signature'
  }
  incoming.content = opened.content
  if (!opened.contentWaits) return undefined
  // An ephemeral event is useless without its content and stale later, so drop it.
  if (!isLoggedType(metadata.T)) return 'unlogged'
  await waitInLog(context, incoming, async () => Boolean((await open()).contentWaits))
  return 'content-waits-in-log'
}

// ── Our removal, or the closing of the chat before we joined ──

async function stoppedByOwnExclusion(
  context: ChatContext,
  incoming: Incoming,
): Promise<RouteOutcome | undefined> {
  const { transport, metadata } = incoming
  // Changes of the members and keys are applied, because our return may depend on them.
  if (!isLoggedType(metadata.T) || affectsMembership(metadata)) return undefined
  const isOut = () => isAfterOwnExclusion(context, transport.c, relayTimeOf(metadata, transport.ts))
  if (!(await isOut())) return undefined
  await waitInLog(context, incoming, isOut)
  return 'waits-for-return'
}

// ── Waiting ──

/** Quarantines an envelope until the chat's membership changes. */
async function hold(
  context: ChatContext,
  { transport, metadata, content }: Incoming,
  reason: HoldReason,
  isStillMissing: () => Promise<boolean>,
): Promise<void> {
  await context.quarantine.hold({ transport, metadata, content, reason })
  await wakeIfResolved(context, transport.c, isStillMissing)
}

async function waitInLog(
  context: ChatContext,
  { transport, metadata }: Incoming,
  isStillMissing: () => Promise<boolean>,
): Promise<void> {
  await logUnappliedEnvelope(context, transport, metadata)
  context.seatWaits.noteLogWaiting(transport.c)
  await wakeIfResolved(context, transport.c, isStillMissing)
}

/**
 * Closes a race: retries at once if the missing dependency arrived just before the envelope was
 * stored.
 */
async function wakeIfResolved(
  { seatWaits }: ChatContext,
  chatId: string,
  isStillMissing: () => Promise<boolean>,
): Promise<void> {
  if (!(await isStillMissing())) void seatWaits.wake(chatId)
}

async function endWait(
  { quarantine }: ChatContext,
  { id }: TransportEnvelope,
  reason: string,
): Promise<void> {
  if (quarantine.has(id)) await quarantine.reject(id, reason)
}
