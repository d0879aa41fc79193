import { isNewSyncEnvelope, isLoggedType, isStateType } from '@/protocol/codes'
import {
  carriesPreviousKeys,
  dropsSyncFrame,
  frameClass,
  readEvent,
  type SplitEvent,
} from '@/protocol/events/envelope'
import { errorMessageOf, logError } from '@/base/errors'
import { inBatches } from '@/base/in-batches'
import { perOwner } from '@/base/per-owner'
import { isKnockTransport } from '@/protocol/contact/knocks'
import { RING_EXPIRY_MS } from '@/protocol/events/calls'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'
import type { RawEventRow } from '@/storage/schema'
import type { ChatContext } from '../chat-context'
import { acceptByChatForm } from '../membership/channels'
import { holdUntilEpochKey } from '../rotation/epochs'
import { askForChatKey } from '../rotation/key-requests'
import { resendHotKeys } from '../rotation/resend-hot-keys'
import { resendOwnJoin } from '../rotation/resend-own-join'
import { noteDropped, resyncDropped } from './resync-dropped'
import { handleKnock } from './knocks'
import { isWrittenHere } from './event-log'
import type { DecodedEnvelope } from './lanes'
import { isEncryptedEnvelope, decodePlainEnvelope, openSealed } from './decrypt'
import type { Arrival } from './outcomes'
import { markSentIfPending } from './apply/mark-sent'
import { takeReadableCopy } from './take-readable-copy'
import { pauseForHistory } from './pause-for-history'

/**
 * Decrypts or decodes a new envelope. Returns undefined if it is dropped, quarantined or handled as
 * a knock.
 */
export async function decodeTransport(
  context: ChatContext,
  transport: TransportEnvelope,
  arrival: Arrival,
): Promise<DecodedEnvelope | undefined> {
  try {
    if (dropIfForOthers(context, transport)) return undefined
    if (isKnockTransport(transport)) return receiveKnock(context, transport)
    if (transport.c.includes(':__debug-')) return undefined

    const needsDecryption = await isEncryptedEnvelope(context, transport)
    await pauseForHistory(transport)
    const event = await (needsDecryption ? unseal : decodePlainEnvelope)(context, transport)
    if (!event) return undefined
    // The sender chooses what a frame claims to be, so the decrypted type has the last word.
    const isDisguised = claimsUnlogged(transport) && isLoggedType(event.metadata.T)
    if (isDisguised && (await dropIfLogged(context, transport))) return undefined
    return { transport, ...event, arrival, needsDecryption }
  } catch (error) {
    logError(`[ChatService] Failed to process V3 envelope: ${errorMessageOf(error)}`)(error)
    return undefined
  }
}

/** Like `dropIfLogged`, but spares knocks, sync frames and file chunks the look-up. */
export const checkDuplicate = async (
  context: ChatContext,
  transport: TransportEnvelope,
): Promise<boolean> =>
  !isKnockTransport(transport) && !claimsUnlogged(transport) && dropIfLogged(context, transport)

const claimsUnlogged = (transport: TransportEnvelope): boolean =>
  frameClass(transport) !== undefined || transport.b !== undefined

/**
 * Whether an envelope can be dropped because its id is already in the log. If it is there, also releases
 * it from quarantine and, if it is our own pending message, marks it as sent.
 */
export async function dropIfLogged(
  context: ChatContext,
  transport: TransportEnvelope,
): Promise<boolean> {
  const stored = await findLogged(context, transport)
  if (!stored) return false
  await Promise.all([
    releaseFromQuarantine(context, transport),
    markSentIfPending(context, transport),
  ])
  await takeReadableCopy(context, transport, stored)
  return stored.streamType !== 'calls' || isWrittenHere(stored) || !isJustReceived(stored)
}

/**
 * Whether another tab can have logged the event a moment ago. Each tab follows the calls of others itself. But
 * an old event that is repeated must not take somebody out of a call to which they have returned.
 */
const isJustReceived = ({ syncedAt }: RawEventRow): boolean =>
  Math.abs(Date.now() - Number(syncedAt)) < RING_EXPIRY_MS

/**
 * Whether an envelope is a history response that another member asked for. If so, it is dropped, and
 * only noted.
 */
function dropIfForOthers({ sync }: ChatContext, transport: TransportEnvelope): boolean {
  const session = sync?.sessionOf(transport.c)
  if (!session) return false
  const { tag, hasOpenRequest, busyReceiving } = session
  const isOthers = dropsSyncFrame(transport, tag, hasOpenRequest, busyReceiving)
  if (isOthers) sync?.noteOthersResponse(transport)
  return isOthers
}

/** Handles a knock in the background, because answering it may wait on the network. */
function receiveKnock(context: ChatContext, transport: TransportEnvelope): undefined {
  handleKnock(context, transport).catch(logError('[ChatService] Стук не принят:'))
}

/**
 * Returns an event's log row. What arrives in a burst shares a look-up. It finds hardly any row, so it is
 * cheaper than counting them, which takes a query for each id.
 */
const loggedRow = perOwner((db: ChatDatabase) =>
  inBatches((ids: string[]) => db.rawEvents.bulkGet(ids)),
)

async function findLogged(
  { db, state }: ChatContext,
  transport: TransportEnvelope,
): Promise<RawEventRow | undefined> {
  const { id, c: chatId } = transport
  const stored = await loggedRow(db)(id)
  if (!stored) return undefined
  if (stored.materialized || stored.envelope === JSON.stringify(transport)) return stored
  // Sync may just have logged a copy whose signature is wrong, and which is not verified yet.
  if (!db.unverifiedEvents.has(id)) await state.historyBatches.whenApplied(chatId)
  return db.unverifiedEvents.has(id) ? undefined : stored
}

async function releaseFromQuarantine(
  { quarantine }: Pick<ChatContext, 'quarantine'>,
  { id }: TransportEnvelope,
): Promise<undefined> {
  if (quarantine.has(id)) await quarantine.release(id)
}

async function unseal(
  context: ChatContext,
  transport: TransportEnvelope,
): Promise<SplitEvent | undefined> {
  const { id, c: chatId } = transport
  const [opened] = await openSealed(context, chatId, [transport])
  if (opened!.error !== undefined) {
    if (opened!.epochKeyUnknown) return waitForKey(context, transport)
    const refused = readEvent(opened!.metadata)
    if (refused) resendHotKeys(context, chatId, refused)
    await waitForHotKey(context, transport)
    throw new Error(opened!.error)
  }
  const { metadata, content, senderBlocked } = opened!
  if (senderBlocked) {
    const [frame, sender] = [id.slice(-8), metadata.S.slice(-12)]
    console.log(`[ChatService] Чёрный список: кадр ${frame} от ${sender} не всасываем`)
    noteDropped(context, chatId)
    return undefined
  }
  // An ephemeral event that sat in quarantine waiting for its key is stale by now.
  if (context.quarantine.has(id) && !isWorthKeeping(metadata))
    return releaseFromQuarantine(context, transport)
  if (await acceptByChatForm(context, chatId, metadata)) return { metadata, content }
  if (isLoggedType(metadata.T)) {
    // It may have overtaken its author's right to post.
    noteDropped(context, chatId)
    // If the author gets the right only later, the same envelope is sent again.
    context.wsAdapter.forgetEnvelope(transport)
  }
  return undefined
}

const isWorthKeeping = (event: ProtocolEvent): boolean =>
  isLoggedType(event.T) || isStateType(event.T) || isNewSyncEnvelope(event)

/**
 * Prepares to recover an envelope whose content may be signed with a hot key that is still on its
 * way. A new chat key is quarantined: no sync could fetch it, because sync frames are already
 * encrypted under it.
 */
async function waitForHotKey(context: ChatContext, transport: TransportEnvelope): Promise<void> {
  const { c: chatId } = transport
  noteDropped(context, chatId)
  if (!carriesPreviousKeys(transport)) return
  const metadata = { T: '', S: '' }
  await context.quarantine.hold({ transport, metadata, content: null, reason: 'epoch-key' })
  // The hot key may have arrived just before the envelope was quarantined.
  const [opened] = await openSealed(context, chatId, [transport])
  if (opened!.error === undefined) void context.seatWaits.wake(chatId)
}

/**
 * Whether the user has joined the chat, but the members have not accepted that yet. Members of a
 * chat get its keys on request, so they are no guests. A removed member gets no keys, and counts as
 * a guest only after joining again.
 */
async function isGuest({ db, membership }: ChatContext, chatId: string): Promise<boolean> {
  for (const { did } of (await db.localAvatars()).values()) {
    const seat = await db.getIntroductionByDid(chatId, did)
    if (seat?.isActive) return false
    const isRemoved = seat?.leftReason === 'removed'
    if (isRemoved && !(await membership.hasPendingJoinFrom(chatId, did))) return false
  }
  return true
}

/**
 * Whether to drop an envelope instead of quarantining it. Members who share files send hundreds of envelopes
 * a minute, and a removed person can open none of them. Storing each would hold up that person's other chats.
 */
const isOneOfTooMany = (
  { quarantine }: Pick<ChatContext, 'quarantine'>,
  transport: TransportEnvelope,
): boolean =>
  quarantine.isCrowded(transport.c) &&
  !quarantine.has(transport.id) &&
  !carriesPreviousKeys(transport)

async function waitForKey(context: ChatContext, transport: TransportEnvelope): Promise<undefined> {
  const { id, c: chatId } = transport
  const kind = frameClass(transport)
  if (!kind) {
    const isDropped = isOneOfTooMany(context, transport)
    await (isDropped ? leaveToSync : holdUntilEpochKey)(context, transport)
    return
  }
  // Sync frames and file chunks will be requested again, so they are not quarantined.
  const chat = chatId.slice(-12)
  console.log(
    `[ChatService] Кадр переговоров не открылся (${kind}): в карантин ему нельзя — ${id} в ${chat}`,
  )
  askForChatKey(context, chatId)
  const { keylessChats } = context.state
  if (!keylessChats.has(chatId) && (await isGuest(context, chatId))) {
    keylessChats.set(chatId, Date.now())
    // Members accept a guest when he requests history, but none may have been online at his first
    // request.
    context.sync?.requestSync(chatId).catch(logError('[ChatService] No sync as a guest:'))
  }
  if (kind === 'b') return
  if (kind !== 'r') {
    resendOwnJoin(context, chatId).catch(logError('[ChatService] Join not resent:'))
    // The members tell us which keys we have missed, or that we were removed, when we request history.
    context.sync?.noteUnreadable(chatId)
  }
  await leaveToSync(context, transport)
}

/** Drops an envelope that no known key opens. A sync will fetch it once the key has come. */
async function leaveToSync(context: ChatContext, transport: TransportEnvelope): Promise<void> {
  const { c: chatId } = transport
  noteDropped(context, chatId)
  // The key may have arrived since the envelope failed to open.
  if (await context.keys.envelopes.opensMetadata(transport, chatId)) resyncDropped(context, chatId)
}
