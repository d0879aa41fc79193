import { asString } from '@/base/values'
import { classifyStream } from '@/protocol/codes'
import { isRecord, opaqueId } from '@/protocol/encoding'
import { relayTimeOf } from '@/protocol/events/envelope'
import { microsToDate, nowMicroseconds } from '@/protocol/time'
import type { MessageView, ProtocolEvent } from '@/protocol/types'
import { RelayError } from '@/relay/relay-error'
import { HotKeyPendingError, logSendFailure } from '@/keys/identity/hot-key-pending'
import type { ChatContext, LoggedOwnEvent, ApplyOwnEvent } from '../chat-context'
import { ACCEPTED, type MembershipVerdict } from '../membership/membership-context'
import { markApplied } from '../receive/event-log'
import { followOwnReceipts } from '../signals/unread-after-history'
import { noteAbsentPeer } from './absent-peer'
import { buildTransportAndRawEvent } from './build-event'
import { queueEnvelope } from './queue-envelope'
import { buildOwnEnvelope, sealEvent, type SentOwnEvent } from './sealing'
import { withdrawFile } from './withdraw'

/** The socket buffer size, in bytes, above which the next file chunk waits. */
export const BLOB_HIGH_WATER = 4 * 1024 * 1024

/** Encrypts, logs, applies and queues one of our events, given as a message. */
export async function publishOwnEvent(
  context: ChatContext,
  message: MessageView,
  apply?: ApplyOwnEvent,
): Promise<MembershipVerdict> {
  const own = await buildTransportAndRawEvent(context, message)
  if (!own) {
    if (context.keys.hotKeyPending.awaitsOtherDevice(message.chatId))
      throw new HotKeyPendingError(message.chatId)
    // Signing anything throws a `HotKeyLockedError` if the keys are locked, which tells the user why.
    const sender = await context.identities.findSender(message.senderAvatarId)
    if (sender) await context.keys.hotKeys.signData(sender.id, '')
    throw new Error(`Failed to build ${message.type} event ${message.id}`)
  }
  return applyOwnLogged(context, own, apply)
}

/**
 * Encrypts, logs, applies and queues one of our events. Without an `id`, it gets a new one. `apply` can
 * date our copy by the event as it is sent, as the others date theirs.
 */
export async function publishOwnEnvelope(
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
  id?: string,
  apply?: (own: SentOwnEvent) => Promise<MembershipVerdict>,
): Promise<{ timestamp: Date; verdict: MembershipVerdict }> {
  const own = await buildOwnEnvelope(context, event, chatId, id)
  const verdict = await applyOwnLogged(context, own, apply && (() => apply(own)))
  return { timestamp: own.rawEvent.wallClockTime, verdict }
}

/**
 * Applies our logged event under the chat's lock, then queues it for sending unless it was
 * permanently rejected.
 */
export async function applyOwnLogged(
  context: ChatContext,
  own: LoggedOwnEvent,
  apply: ApplyOwnEvent = async () => ACCEPTED,
): Promise<MembershipVerdict> {
  const { id, chatId } = own.rawEvent
  const verdict = await context.locks.withLiveChatLock(
    chatId,
    async () => {
      const result = await apply(own)
      if (result.accepted || !result.retryable) await markApplied(context, id)
      else context.seatWaits.noteLogWaiting(chatId)
      return result
    },
    { own: true },
  )
  if (verdict.accepted || verdict.retryable) queueEnvelope(context, own.transport)
  return verdict
}

// ── Reactions and receipts ──

export async function sendReactionEnvelope(
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
): Promise<void> {
  const { db } = context
  const type = event.T === 'RX' ? 'RX' : 'RC'
  const target = {
    messageId: asString(event.t) ?? '',
    emoji: asString(event.em) ?? '',
    senderDid: event.S,
  }
  try {
    await noteAbsentPeer(context, chatId)
    // The later change wins, and the last one may come from a device whose clock is ahead of ours.
    const afterLast = ((await db.lastReactionAt({ ...target, chatId })) + 1) * 1000
    const ts = Math.max(nowMicroseconds(), afterLast)
    const own = await buildOwnEnvelope(context, event, chatId, undefined, ts)
    const { id: eventId, timestamp, wallClockTime } = own.rawEvent
    const givenAt = microsToDate(relayTimeOf(own.sent, timestamp))
    await applyOwnLogged(context, own, async () => {
      const dated = { timestamp, wallClockTime, givenAt }
      await db.persistReactions([{ ...target, ...dated, chatId, type, eventId }])
      return ACCEPTED
    })
  } catch (error) {
    console.error('[ChatService] Failed to send reaction envelope:', error)
    throw error
  }
}

export async function sendReadReceiptEnvelope(
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
): Promise<void> {
  const { S: senderDid, rids, rat } = event
  const messageIds = Array.isArray(rids) ? rids.map((id) => asString(id) ?? '') : []
  try {
    await noteAbsentPeer(context, chatId)
    await publishOwnEnvelope(context, event, chatId, undefined, async ({ transport, sent }) => {
      const { id: eventId, ts } = transport
      // Shown by the relay's clock, as the receipts of the others and the messages are.
      const readAt = microsToDate(relayTimeOf(sent, typeof rat === 'number' ? rat * 1e6 : ts))
      const senderName = context.identities.current()?.name ?? ''
      const receipt = { eventId, chatId, senderDid, senderName, messageIds, readAt }
      await context.readReceiptService.handleIncomingBatch([receipt])
      await context.locks.afterChatUnlock(chatId, () => followOwnReceipts(context, chatId, 'local'))
      return ACCEPTED
    })
  } catch (error) {
    console.error('[ChatService] Failed to send read receipt envelope:', error)
    throw error
  }
}

// ── Files ──

/**
 * Sends a file event. Announcements are logged like other events; transfer frames are ephemeral.
 */
export async function sendFileEnvelope(
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
  apply?: ApplyOwnEvent,
): Promise<void> {
  const isMedia = classifyStream(event.T) === 'media'
  try {
    await (isMedia
      ? publishMedia(context, event, chatId, apply)
      : sendBlobFrame(context, event, chatId))
  } catch (error) {
    logSendFailure('[ChatService] Failed to send file envelope:', error)
    if (isMedia || carriesBytes(event)) throw error
  }
}

async function publishMedia(
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
  apply?: ApplyOwnEvent,
): Promise<void> {
  await publishOwnEnvelope(context, event, chatId, undefined, async (own) => {
    if (event.T === 'FD') await withdrawFile(context, asString(event.t) ?? '')
    await apply?.(own)
    const { id } = own.rawEvent
    context.state.unsentChanges.add(asString(event.fid) ?? id, id)
    return ACCEPTED
  })
}

const carriesBytes = ({ T }: ProtocolEvent): boolean => T === 'BRS'

/**
 * Sends a file transfer frame, such as a chunk request or a chunk. It is never queued while
 * offline.
 */
async function sendBlobFrame(
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
): Promise<void> {
  const { wsAdapter } = context
  const hasBytes = carriesBytes(event)
  if (!wsAdapter.isConnected()) {
    if (hasBytes) throw new RelayError('Not connected')
    return
  }
  const sender = await context.identities.findSigner(event.S)
  if (!sender)
    return console.error('[ChatService] Cannot send file envelope: no hot key for signing')

  const { frame, bytes } = withoutBytes(event)
  const binding = { chatId, id: opaqueId(), ts: nowMicroseconds() }
  const cl = hasBytes ? 'b' : undefined
  const transport = await sealEvent(context, sender, frame, binding, { cl })
  if (bytes) {
    transport.b = bytes
    await wsAdapter.waitForDrain(chatId, BLOB_HIGH_WATER)
  }
  if (!wsAdapter.sendTransportEnvelopeEphemeral(transport) && hasBytes)
    throw new RelayError('Not connected')
}

/**
 * Separates a chunk's bytes from its event. They travel outside the encrypted event, which keeps
 * only their hash.
 */
function withoutBytes(event: ProtocolEvent): { frame: ProtocolEvent; bytes?: string } {
  const { bchunks, ...frame } = event
  const [chunk]: unknown[] = carriesBytes(event) && Array.isArray(bchunks) ? bchunks : []
  if (!isRecord(chunk)) return { frame: event }
  return { frame: { ...frame, bh: chunk.h }, bytes: asString(chunk.d) ?? '' }
}
