import { logError } from '@/base/errors'
import { type EventContent, mergeEnvelope, relayTimeOf } from '@/protocol/events/envelope'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import type { RawEventRow } from '@/storage/schema'
import type { ChatContext } from '../../chat-context'
import { handleMembershipChange } from '../../membership/handle-membership-change'
import { ACCEPTED, refuse } from '../../membership/membership-context'
import { applyChatKeyRotation, retryWaitingEnvelopes } from '../../rotation/epochs'
import { acceptAnnouncedKeys } from '../../rotation/given-keys'
import type { ChatFeature } from '../../membership/chat-promises'
import { refusedSignal } from '../../signals/promise-verdicts'
import { followOwnReceipts } from '../../signals/unread-after-history'
import {
  logLiveEvent,
  releaseLogged,
  toReceivedEventRow,
  withStorageFullWarning,
} from '../event-log'
import { takeReadableCopy } from '../take-readable-copy'
import {
  applyMessage,
  applyNewMessages,
  hasOtherGenesis,
  isMembershipMessage,
  isReadableCopy,
  type ApplyOutcome,
  type LoggedMessage,
  reconcileKnownMessage,
  settleEvent,
} from './apply-message'
import { applyFileEvent } from './apply-file-event'
import { judgeOwnJoinAgain } from './judge-joins-again'
import {
  affectsMembership,
  type DedicatedCode,
  isDedicatedCode,
  toReaction,
  toReadReceipt,
  toTimelineMessage,
  type VerifiedEvent,
} from './verified-event'
import type { Arrival } from '../outcomes'

/** Logs and applies one received event. The caller must hold the chat's lock. */
export async function applyLiveLogged(
  context: ChatContext,
  transport: TransportEnvelope,
  metadata: ProtocolEvent,
  content: EventContent | null,
): Promise<void> {
  const { id, c: chatId } = transport
  const event = { transport, metadata, content }
  const message = toTimelineMessage(event)
  if (message === null) {
    console.warn(`[ChatService] Записываемый тип без формы сообщения: ${metadata.T}`)
    if (context.quarantine.has(id)) await context.quarantine.release(id)
    return
  }
  if (message && (await reconcileKnownMessage(context, message))) return
  if (message?.type === 'genesis' && (await hasOtherGenesis(context, chatId, id)))
    return console.warn(`[ChatService] Rejected envelope ${id}: a second genesis`)

  const row = toReceivedEventRow(transport, metadata)
  // Regular messages are logged in the same transaction that applies them.
  const isWritten = message && !isMembershipMessage(message)
  if (!isWritten && (await logLiveEvent(context, row)) === 'terminal')
    return takeReadableCopy(context, transport)
  const outcome = await applyLoggedEvent(context, event, row, 'live', message)
  if (isWritten) await releaseLogged(context, id)
  if (outcome === 'waiting') context.seatWaits.noteLogWaiting(chatId)
  if (outcome === 'applied' && affectsMembership(metadata))
    await handleMembershipChange(context, chatId)
}

/**
 * Logs and applies new messages of one chat in a single transaction. The caller must hold the chat's
 * lock.
 */
export async function applyLiveMessages(
  context: ChatContext,
  events: readonly VerifiedEvent[],
): Promise<void> {
  const entries = new Map<string, LoggedMessage>()
  for (const event of events) {
    const message = toTimelineMessage(event)
    if (!message) throw new Error(`Event ${event.transport.id} is not a message`)
    const logged = toReceivedEventRow(event.transport, event.metadata)
    const first = entries.get(message.id)?.message
    if (!first || isReadableCopy(message, first)) entries.set(message.id, { message, logged })
  }
  if (!(await applyUnknownMessages(context, [...entries.values()]))) {
    const stored = await context.db.messagesView.bulkGet([...entries.keys()])
    for (const [at, { message }] of [...entries.values()].entries())
      if (await reconcileKnownMessage(context, message, () => stored[at]))
        entries.delete(message.id)
    await applyNewMessages(context, [...entries.values()], 'live')
  }
  for (const id of entries.keys()) await releaseLogged(context, id)
}

/** Logs declarations of one chat together, and applies them. The caller must hold the chat's lock. */
export async function applyLiveDeclarations(
  context: ChatContext,
  events: readonly VerifiedEvent[],
): Promise<void> {
  const byId = new Map(events.map((event) => [event.transport.id, event]))
  const rows = Array.from(byId.values(), ({ transport, metadata }) =>
    toReceivedEventRow(transport, metadata),
  )
  const unapplied = await withStorageFullWarning(() => context.db.logRawEventsIfAbsent(rows))
  for (const { id } of unapplied) await applyDeclaration(context, byId.get(id)!)
  for (const id of byId.keys()) await releaseLogged(context, id)
}

/**
 * Applies messages without looking for them in the database first, where they hardly ever are.
 * Returns false and writes nothing if one of them is known.
 */
async function applyUnknownMessages(
  context: ChatContext,
  entries: readonly LoggedMessage[],
): Promise<boolean> {
  const { localOps } = context.state
  if (entries.some(({ message }) => localOps.isPending(message.id))) return false
  try {
    await applyNewMessages(context, entries, 'live', { areNew: true })
    return true
  } catch {
    return false
  }
}

/** Applies a logged event and marks it as materialized, unless it has to be retried later. */
export async function applyLoggedEvent(
  context: ChatContext,
  event: VerifiedEvent,
  row: RawEventRow,
  arrival: Arrival,
  message = toTimelineMessage(event),
): Promise<ApplyOutcome> {
  const { T: code } = event.metadata
  if (isDedicatedCode(code)) return APPLIERS[code](context, event)
  return message ? applyMessage(context, message, row, arrival) : 'unserved'
}

// ── Events other than messages ──

type Applier = (context: ChatContext, event: VerifiedEvent) => Promise<ApplyOutcome>

const APPLIERS: Readonly<Record<DedicatedCode, Applier>> = {
  CK: applyChatKey,
  RC: applyReaction,
  RX: applyReaction,
  RR: applyReceipt,
  FA: applyFileEvent,
  FI: applyFileEvent,
  FD: applyFileEvent,
  SP: applyStickerPack,
  SC: applyDeclaration,
}

async function applyChatKey(
  context: ChatContext,
  { transport: { id, c: chatId, ts }, metadata, content }: VerifiedEvent,
): Promise<ApplyOutcome> {
  const outcome = await settleEvent(
    context,
    id,
    await applyChatKeyRotation(context, chatId, metadata, content, relayTimeOf(metadata, ts)),
  )
  const version = Number(metadata.nv)
  if (await acceptAnnouncedKeys(context, chatId, version))
    await retryWaitingEnvelopes(context, chatId)
  const held = (await context.keys.chatKeys.getCurrentMetaKey(chatId))?.version ?? 0
  if (version > held)
    await context.locks.afterChatUnlock(chatId, () => judgeOwnJoinAgain(context, chatId))
  return outcome
}

async function applyReaction(context: ChatContext, event: VerifiedEvent): Promise<ApplyOutcome> {
  const { id, c: chatId } = event.transport
  const refused = await checkFeatureAllowed(context, chatId, 'reactions', id)
  if (refused) return refused
  const reaction = toReaction(event)
  if (!reaction) return settleEvent(context, id, refuse('unreadable'))
  await context.db.persistReactions([reaction])
  return 'applied'
}

async function applyReceipt(context: ChatContext, event: VerifiedEvent): Promise<ApplyOutcome> {
  const { id, c: chatId } = event.transport
  const refused = await checkFeatureAllowed(context, chatId, 'readReceipts', id)
  if (refused) return refused
  const receipt = toReadReceipt(event)
  await context.readReceiptService.handleIncomingBatch([receipt])
  // Another device of the user sends receipts at once, but its read mark a few seconds later. It may be
  // closed by then.
  if (context.identities.all().some(({ did }) => did === receipt.senderDid))
    await context.locks.afterChatUnlock(chatId, () => followOwnReceipts(context, chatId))
  return settleEvent(context, id, ACCEPTED)
}

/**
 * Returns the outcome for a reaction or read receipt that the chat does not allow (or is not yet
 * known to allow), and undefined if it is allowed.
 */
async function checkFeatureAllowed(
  context: ChatContext,
  chatId: string,
  feature: ChatFeature,
  eventId: string,
): Promise<ApplyOutcome | undefined> {
  const verdict = await refusedSignal(context, chatId, feature, eventId)
  if (verdict === 'wait') return 'waiting'
  return verdict ? settleEvent(context, eventId, refuse(verdict)) : undefined
}

async function applyStickerPack(
  context: ChatContext,
  { transport, metadata, content }: VerifiedEvent,
): Promise<ApplyOutcome> {
  const { id, c: chatId, ts } = transport
  if (!context.stickers) return 'unserved'
  const event = mergeEnvelope(metadata, content)
  const at = relayTimeOf(metadata, ts)
  const outcome = await context.stickers.handleStickerPackManifest(event, chatId, at)
  return outcome ?? settleEvent(context, id, ACCEPTED)
}

/** Leaves the declaration to the chat's collections, so that a flood of them delays no message. */
async function applyDeclaration(
  { collections }: ChatContext,
  { transport: { c, id }, metadata, content }: VerifiedEvent,
): Promise<ApplyOutcome> {
  collections.intake
    .receiveDeclaration(c, id, mergeEnvelope(metadata, content))
    .catch(logError(`[Collections] Declaration ${id} stays pending:`))
  return 'applied'
}
