import { isNonEmptyString } from '@/base/values'
import { classifyStream, isMessageEnvelope } from '@/protocol/codes'
import { ProtocolV3Adapter } from '@/protocol/events/protocol-adapter'
import type {
  EncryptionMode,
  MessageView,
  ProtocolEvent,
  TransportEnvelope,
} from '@/protocol/types'
import { clearStorageFull, noteStorageFull } from '@/storage/cleanup/quota'
import type { ChatRow, RawEventRow } from '@/storage/schema'
import type { ChatContext, LoggedOwnEvent, OwnEventTransaction } from '../chat-context'
import { toRawEventRow } from '../receive/event-log'
import { anySeatOf } from '../membership/any-seat-of'
import { hasJoined } from '@/storage/user/identities'
import { didOrAvatarId } from '../own-identities'
import { holdsChatKeys, sendEncryptionMode } from './encryption-mode'
import { directPeerWithoutWrapKey, enhancedRecipients } from './recipients'
import { isEncryptedPerRecipient, sealEvent } from './sealing'

/**
 * Encrypts and logs one of our messages. Returns undefined if that fails or a key or part of the
 * chat is still missing. Repeated calls for the same message return the same envelope.
 */
export async function buildTransportAndRawEvent(
  context: ChatContext,
  message: MessageView,
  write?: OwnEventTransaction,
): Promise<LoggedOwnEvent | undefined> {
  try {
    return await build(context, message, write)
  } catch (error) {
    console.error('[ChatService] Failed to build rawEvent for', message.type, message.id, error)
    noteStorageFull('own-log', error)
    return undefined
  }
}

async function build(
  context: ChatContext,
  message: MessageView,
  write?: OwnEventTransaction,
): Promise<LoggedOwnEvent | undefined> {
  const { id, chatId } = message
  const skipsChatRow =
    context.chatEncryptionMode.get(chatId) === 'basic' && message.type !== 'chat_key_rotation'
  const [sender, knownMode, chat] = await Promise.all([
    context.identities.findSigner(message.senderAvatarId),
    sendEncryptionMode(context, chatId),
    // Read the chat now: a later read would be blocked by the transaction that stores this message.
    skipsChatRow ? undefined : context.db.chats.get(chatId),
  ])
  if (!sender) {
    console.error('[ChatService] Cannot build rawEvent: no hot key for signing')
    return undefined
  }

  const event = ProtocolV3Adapter.messageToEnvelope(message, didOrAvatarId(sender))
  const mode = knownMode ?? (await modeWithoutClass(context, message, event))
  if (!mode || holdUntilAssembled(context, message, event, mode, chat)) return undefined
  const recipients = isEncryptedPerRecipient(event, mode)
    ? await enhancedRecipients(context, chatId, sender, event.T)
    : undefined
  const peer = recipients && directPeerWithoutWrapKey(chat, sender.did, recipients)
  if (peer && !(await mayMissEvent(context, chatId, peer, event))) {
    console.log(
      `[ChatService] Отправка ждёт состава: у второй стороны ${peer} ещё нет ключа заворота`,
    )
    return undefined
  }

  // Rows from older versions have `createdAt` but no `ts`.
  const ts = message.ts || message.createdAt.getTime() * 1000
  const sealed = await sealEvent(context, sender, event, { chatId, id, ts }, { mode, recipients })
  const transport = { ...sealed, ...previousKeysIn(message) }
  const own = await logBuilt(context, message, event, transport, write)
  if (own === 'changed') return build(context, context.state.localOps.getUnsent(id) ?? message)
  if (own) await recordEncryptionLevel(context, message, event.T === 'CK' ? 'enhanced' : mode)
  return own
}

/**
 * Whether the event is sent although the peer of a direct chat cannot read it. Before the peer has joined, and
 * after they have left, the user can still come back and change the chat's key. A message waits for the peer.
 */
const mayMissEvent = async (
  context: ChatContext,
  chatId: string,
  peer: string,
  { T }: ProtocolEvent,
): Promise<boolean> => {
  if (classifyStream(T) !== 'membership') return false
  const seat = await anySeatOf(context, chatId, peer)
  return !seat || !hasJoined(seat)
}

export async function loggedBefore(
  { db }: ChatContext,
  id: string,
): Promise<LoggedOwnEvent | undefined> {
  const rawEvent = await db.rawEvents.get(id)
  return rawEvent && ownLogged(rawEvent)
}

const ownLogged = (rawEvent: RawEventRow): LoggedOwnEvent => ({
  rawEvent,
  // The cast is safe: this device serialized the envelope.
  transport: JSON.parse(rawEvent.envelope) as TransportEnvelope,
})

/**
 * Picks a mode while the chat's class is unknown. Only membership events may be sent then, as
 * "basic" if we hold chat keys.
 */
async function modeWithoutClass(
  context: ChatContext,
  { id, chatId }: MessageView,
  { T }: ProtocolEvent,
): Promise<EncryptionMode | undefined> {
  if (isMembership(T) && (await holdsChatKeys(context, chatId))) return 'basic'
  console.warn(`[ChatService] ${id}: класс чата ${chatId.slice(-12)} неизвестен, ${T} ждёт genesis`)
  return undefined
}

const isMembership = (code: string): boolean => classifyStream(code) === 'membership'

/**
 * Holds a message while its end-to-end encrypted chat is not assembled, because encryption needs
 * the full roster. Returns whether the message is held.
 */
function holdUntilAssembled(
  { state }: ChatContext,
  { id, chatId }: MessageView,
  { T }: ProtocolEvent,
  mode: EncryptionMode,
  { assemblyMissing }: Partial<ChatRow> = {},
): boolean {
  if (mode !== 'enhanced' || isMembership(T)) return false
  if (!assemblyMissing) {
    state.localOps.releaseHeld(id)
    return false
  }
  console.warn(`[ChatService] ${id} ждёт сборки чата ${chatId.slice(-12)}: нет ${assemblyMissing}`)
  state.localOps.markHeld(chatId, id)
  return true
}

/** Returns the previous chat keys that a rotation carries, encrypted under the new keys. */
export function previousKeysIn({
  technicalData,
}: MessageView): Pick<TransportEnvelope, 'pm' | 'pc'> {
  const { previousMetaSealed: pm, previousContentSealed: pc } = technicalData ?? {}
  return { ...(isNonEmptyString(pm) && { pm }), ...(isNonEmptyString(pc) && { pc }) }
}

/**
 * Logs an encrypted event once. Returns "changed" if the message was edited during encryption, and
 * undefined if it is no longer pending.
 */
async function logBuilt(
  context: ChatContext,
  message: MessageView,
  event: ProtocolEvent,
  transport: TransportEnvelope,
  write?: OwnEventTransaction,
): Promise<LoggedOwnEvent | 'changed' | undefined> {
  const { db, state } = context
  // The outbox writes a regular message's row itself, so its event is logged as already applied.
  const isUserMessage = isMessageEnvelope(event)
  const rawEvent = {
    ...toRawEventRow(transport, event),
    materialized: isUserMessage || Boolean(write),
  }
  const log = async () => {
    // This check runs in the logging transaction, so any later edit finds the message logged and
    // sends an edit event.
    const present = isUserMessage ? state.localOps.getUnsent(message.id) : message
    if (!present) return undefined
    const { content, format } = present
    if (content !== message.content || format !== message.format) return 'changed'
    const earlier = await db.addRawEvent(rawEvent)
    return earlier ? ownLogged(earlier) : { rawEvent, transport }
  }
  const own = await (write?.(log) ?? db.transaction('rw', db.rawEvents, db.chunkCache, log))
  if (typeof own !== 'object' || own.rawEvent !== rawEvent) return own
  clearStorageFull('own-log')
  return own
}

/** Records the encryption mode that was actually used for a message. */
async function recordEncryptionLevel(
  { db, state }: ChatContext,
  message: MessageView,
  encryptionLevel: EncryptionMode,
): Promise<void> {
  if (message.encryptionLevel === encryptionLevel) return
  if (!state.messageListRegistry.updateMessage(message.id, { encryptionLevel }))
    message.encryptionLevel = encryptionLevel
  // Only pending user messages have a stored row at this point. System events get theirs later.
  if (state.localOps.isPending(message.id))
    await db.messagesView.update(message.id, { encryptionLevel })
}
