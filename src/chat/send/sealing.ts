import type { EpochPair } from '@/keys/epochs/chat-epochs'
import type { AvatarRow } from '@/keys/rows'
import type { HotKeyAccess } from '@/keys/identity/key-access'
import { HotKeyPendingError } from '@/keys/identity/hot-key-pending'
import { isContentBearingType } from '@/protocol/codes'
import { opaqueId } from '@/protocol/encoding'
import { withClockOffset } from '@/protocol/events/collection-events'
import {
  bindEnvelope,
  type EnvelopeBinding,
  isSelfKeyedEnvelope,
  type PackedEvent,
  packSignedPayload,
} from '@/protocol/events/envelope'
import { ProtocolV3Adapter } from '@/protocol/events/protocol-adapter'
import { nowMicroseconds } from '@/protocol/time'
import type { EncryptionMode, FrameClass, ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import { clockOffsets } from '@/storage/messages/relay-clock'
import type { ChatContext, LoggedOwnEvent } from '../chat-context'
import { logOwnRawEvent, toRawEventRow } from '../receive/event-log'
import { getSigningKeys } from './signing-keys'
import { getChatEncryptionMode } from './encryption-mode'
import { newEventId } from './new-event-id'
import { contentRecipients, enhancedRecipients } from './recipients'

// ── Signing and encryption of all outgoing events ──

export interface SealingOptions {
  /** Defaults to the chat's encryption mode. */
  mode?: EncryptionMode | undefined
  /** DIDs to encrypt for, whose keys must already be registered. Defaults to all members. */
  recipients?: readonly string[] | undefined
  cl?: FrameClass | undefined
  /** The keys to encrypt under, such as a new chat's. Defaults to the chat's current keys. */
  chatKeys?: EpochPair | undefined
  /** The hot key to sign with. Defaults to the one that the chat's members know. */
  signer?: HotKeyAccess | undefined
}

/** Signs an event as a local identity and encrypts it according to the chat's mode. */
export async function sealEvent(
  context: ChatContext,
  sender: AvatarRow,
  event: ProtocolEvent,
  { chatId, id, ts }: EnvelopeBinding,
  { mode, recipients, cl, chatKeys, signer }: SealingOptions = {},
): Promise<TransportEnvelope> {
  const { envelopes } = context.keys
  // An event that carries its own public key is signed with our current key, not the one on our
  // seat.
  const hotKeys = isSelfKeyedEnvelope(event)
    ? context.keys.hotKeys
    : (signer ?? (await getSigningKeys(context, sender, chatId)))
  const chatMode = mode ?? (await getChatEncryptionMode(context, chatId))
  let packed: PackedEvent
  if (isEncryptedPerRecipient(event, chatMode)) {
    const readers = recipients ?? (await contentRecipients(context, chatId, sender, event))
    const options = {
      recipients: readers,
      avatarId: sender.id,
      hotKeys,
      binding: { id, ts },
      chatKeys,
    }
    packed = await envelopes.encryptEnvelope(event, chatId, 'enhanced', options, id)
  } else if (chatMode === 'none') {
    packed = await sealOpen(context, event, { chatId, id, ts }, sender.id, hotKeys)
  } else {
    const options = { avatarId: sender.id, hotKeys, binding: { id, ts }, chatKeys }
    packed = await envelopes.encryptEnvelope(event, chatId, 'basic', options, id)
  }
  const { encryptedPayload, contentPayload } = packed
  return ProtocolV3Adapter.createTransport(id, chatId, encryptedPayload, { ts, contentPayload, cl })
}

/**
 * Encrypts a sync frame without signing it, for a device that does not have its new hot key yet.
 * Open chats answer anyone who holds their keys. The account's storage chat is one of them, and the
 * new key can only come from there.
 */
export async function sealUnsigned(
  { keys }: ChatContext,
  frame: ProtocolEvent,
  binding: EnvelopeBinding,
  cl: FrameClass | undefined,
): Promise<TransportEnvelope> {
  const { chatId, id, ts } = binding
  const packed = await keys.envelopes.encryptDualKey(bindEnvelope(frame, binding), chatId)
  return ProtocolV3Adapter.createTransport(id, chatId, packed.encryptedPayload, { ts, cl })
}

/** Whether an event's content is encrypted per recipient. Chat key rotations always are. */
export const isEncryptedPerRecipient = (
  { T }: ProtocolEvent,
  mode: EncryptionMode | undefined,
): boolean => T === 'CK' || (mode === 'enhanced' && isContentBearingType(T))

/** Encodes and signs an event for an unencrypted chat. */
export async function sealOpen(
  { keys }: ChatContext,
  event: ProtocolEvent,
  binding: EnvelopeBinding,
  avatarId: string,
  hotKeys: HotKeyAccess,
): Promise<PackedEvent> {
  if (keys.hotKeyPending.has(binding.chatId)) throw new HotKeyPendingError(binding.chatId)
  return packSignedPayload(event, binding, (metadata) => hotKeys.signMetadata(avatarId, metadata))
}

// ── Entry points for other services ──

/** Signs and encrypts one of our events for its chat, as it is. `ts` is in microseconds. */
export async function sealOwnTransport(
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
  id: string,
  ts: number,
  options?: Pick<SealingOptions, 'chatKeys'>,
): Promise<TransportEnvelope> {
  const sender = await context.identities.findSigner(event.S)
  if (!sender) throw new Error('No hot key for signing')
  return sealEvent(context, sender, event, { chatId, id, ts }, options)
}

/** One of our events, ready to be sent. */
export interface SealedEvent {
  transport: TransportEnvelope
  /** The event as the others receive it: with our clock's offset, by which they date it. */
  sent: ProtocolEvent
}

export const isSealed = (event: ProtocolEvent | SealedEvent): event is SealedEvent =>
  'transport' in event

/**
 * Signs and encrypts a new event of ours. Omit `id` to get a new one.
 */
export async function sealNewEvent(
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
  id?: string,
  ts = nowMicroseconds(),
): Promise<SealedEvent> {
  id ??= newEventId(context, { chatId, sender: event.S, ts })
  const sent = withClockOffset(event, clockOffsets.offsetFor(ts, chatId))
  return { transport: await sealOwnTransport(context, sent, chatId, id, ts), sent }
}

export type SentOwnEvent = LoggedOwnEvent & SealedEvent

/** Does the same as `sealNewEvent`, and logs the event as pending. */
export async function buildOwnEnvelope(
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
  id?: string,
  ts?: number,
): Promise<SentOwnEvent> {
  return logSealedEvent(context, await sealNewEvent(context, event, chatId, id, ts))
}

/** Logs a sealed event as pending. */
export async function logSealedEvent(
  context: ChatContext,
  { transport, sent }: SealedEvent,
): Promise<SentOwnEvent> {
  const rawEvent = toRawEventRow(transport, sent)
  await logOwnRawEvent(context, rawEvent)
  return { rawEvent, transport, sent }
}

export interface EphemeralOptions {
  /** The DIDs to encrypt for. Defaults to all members. */
  recipients?: readonly string[]
}

/**
 * Sends an event that is never logged. Does nothing while offline, without a signing key, or for a
 * public channel's reader, whose event nobody would accept and anybody could read.
 */
export async function sendEphemeralEnvelope(
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
  { recipients }: EphemeralOptions = {},
): Promise<void> {
  const { wsAdapter } = context
  if (!wsAdapter.isConnected()) return
  const sender = await context.identities.findSigner(event.S)
  if (!sender) return
  const mode = await getChatEncryptionMode(context, chatId)
  if (mode === 'none' && !(await context.db.getJoinedIntroduction(chatId, sender.id, sender.did)))
    return
  // Called for its side effect: it registers the members' keys, which explicit recipients need too.
  if (recipients && isEncryptedPerRecipient(event, mode))
    await enhancedRecipients(context, chatId, sender, event.T)
  const binding = { chatId, id: opaqueId(), ts: nowMicroseconds() }
  wsAdapter.sendTransportEnvelopeNoAck(
    await sealEvent(context, sender, event, binding, { mode, recipients }),
  )
}
