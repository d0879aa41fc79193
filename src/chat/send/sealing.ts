import type { AvatarRow } from '@/keys/ports'
import { HotKeyPendingError } from '@/keys/identity/hot-key-pending'
import { isContentBearingType } from '@/protocol/codes'
import { opaqueId } from '@/protocol/encoding'
import {
  type EnvelopeBinding,
  isSelfKeyedEnvelope,
  type PackedEvent,
  packSignedPayload,
} from '@/protocol/events/envelope'
import { ProtocolV3Adapter } from '@/protocol/events/messages'
import { nowMicroseconds } from '@/protocol/time'
import type { EncryptionMode, FrameClass, ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import { clockOffsets } from '@/storage/messages/relay-clock'
import type { ChatContext, OwnLogged } from '../context'
import { logOwnRawEvent, rawEventOf } from '../receive/log'
import { hotKeysIn, signerOf } from './identity'
import { getChatEncryptionMode } from './mode'
import { enhancedRecipients } from './recipients'

// ── One core for everything that leaves this device ──

export interface SealingOptions {
  /** The chat's, unless given. */
  mode?: EncryptionMode | undefined
  /** Members for whom a key was registered; all of them unless given. */
  recipients?: readonly string[] | undefined
  cl?: FrameClass | undefined
}

/** Signs an event as one of the own identities and seals it for its chat. */
export async function sealEvent(
  context: ChatContext,
  sender: AvatarRow,
  event: ProtocolEvent,
  { chatId, id, ts }: EnvelopeBinding,
  { mode, recipients, cl }: SealingOptions = {},
): Promise<TransportEnvelope> {
  const { envelopes } = context.keys
  // What brings its own key is signed with that one.
  const hotKeys = isSelfKeyedEnvelope(event)
    ? context.keys.hotKeys
    : await hotKeysIn(context, sender, chatId)
  const chatMode = mode ?? (await getChatEncryptionMode(context, chatId))
  let packed: PackedEvent
  if (isWrapped(event, chatMode)) {
    const readers = recipients ?? (await enhancedRecipients(context, chatId, sender))
    const options = { recipients: readers, avatarId: sender.id, hotKeys, binding: { id, ts } }
    packed = await envelopes.encryptEnvelope(event, chatId, 'enhanced', options, id)
  } else if (chatMode === 'none') {
    packed = await sealOpen(context, event, { chatId, id, ts }, sender.id, hotKeys)
  } else {
    const options = { avatarId: sender.id, hotKeys, binding: { id, ts } }
    packed = await envelopes.encryptEnvelope(event, chatId, 'basic', options, id)
  }
  const { encryptedPayload, contentPayload } = packed
  return ProtocolV3Adapter.createTransport(id, chatId, encryptedPayload, { ts, contentPayload, cl })
}

/** Whether only chosen members can read an event. A new chat key always goes to each of them. */
export const isWrapped = ({ T }: ProtocolEvent, mode: EncryptionMode | undefined): boolean =>
  T === 'CK' || (mode === 'enhanced' && isContentBearingType(T))

/** Packs and signs an event for a chat without encryption. */
export async function sealOpen(
  { keys, currentAvatarId }: ChatContext,
  event: ProtocolEvent,
  binding: EnvelopeBinding,
  avatarId = currentAvatarId,
  hotKeys = keys.hotKeys,
): Promise<PackedEvent> {
  if (keys.hotKeyPending.has(binding.chatId)) throw new HotKeyPendingError(binding.chatId)
  return packSignedPayload(event, binding, (metadata) => hotKeys.signMetadata(avatarId, metadata))
}

// ── What other services send ──

/** Seals an own event for its chat. `ts` is microseconds. */
export async function sealOwnTransport(
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
  id: string,
  ts: number,
): Promise<TransportEnvelope> {
  const sender = await signerOf(context, event.S)
  if (!sender) throw new Error('No hot key for signing')
  const o = event.o ?? clockOffsets.offsetFor(ts)
  const timed = o === undefined ? event : { ...event, o }
  return sealEvent(context, sender, timed, { chatId, id, ts })
}

/** Seals an own event and logs it unapplied. */
export async function buildOwnEnvelope(
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
  id: string,
): Promise<OwnLogged> {
  const transport = await sealOwnTransport(context, event, chatId, id, nowMicroseconds())
  const rawEvent = rawEventOf(transport, event)
  await logOwnRawEvent(context, rawEvent)
  return { rawEvent, transport }
}

export interface EphemeralOptions {
  /** DIDs; all members unless given. */
  recipients?: readonly string[]
}

/** Sends a signal that is never kept; nothing happens while it cannot be sent. */
export async function sendEphemeralEnvelope(
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
  { recipients }: EphemeralOptions = {},
): Promise<void> {
  const { wsAdapter } = context
  if (!wsAdapter.isConnected()) return
  const sender = await signerOf(context, event.S)
  if (!sender) return
  const mode = await getChatEncryptionMode(context, chatId)
  // Their keys come from the seats, also when one member alone is to read it.
  if (recipients && isWrapped(event, mode)) await enhancedRecipients(context, chatId, sender)
  const binding = { chatId, id: opaqueId(), ts: nowMicroseconds() }
  wsAdapter.sendTransportEnvelopeNoAck(
    await sealEvent(context, sender, event, binding, { mode, recipients }),
  )
}
