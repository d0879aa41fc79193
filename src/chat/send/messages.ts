import { classifyStream, isMessageEnvelope } from '@/protocol/codes'
import { isNonEmptyString, opaqueId, omitNullish } from '@/protocol/encoding'
import { ProtocolV3Adapter } from '@/protocol/events/messages'
import { nowMicroseconds } from '@/protocol/time'
import type {
  EncryptionMode,
  MessageFormat,
  MessageView,
  ProtocolEvent,
  TransportEnvelope,
} from '@/protocol/types'
import { clearStorageFull, noteStorageFull } from '@/storage/cleanup/quota'
import { clockOffsets } from '@/storage/messages/relay-clock'
import type { ChatRow, RawEventRow } from '@/storage/schema'
import type { ChatContext, OwnLogged, OwnWrite } from '../context'
import { rawEventOf } from '../receive/log'
import { didOf, senderOf, signerOf } from './identity'
import { holdsChatKeys, requireChatEncryptionMode, sendEncryptionMode } from './mode'
import { queueEnvelope } from './own'
import { sendOrWaitForChat } from './parked'
import { directPeerWithoutWrapKey, enhancedRecipients } from './recipients'
import { isWrapped, sealEvent } from './sealing'

// ── Writing ──

/** Answers the id of the new message, also when it has to wait. */
export async function sendMessage(
  context: ChatContext,
  content: string,
  chatId = context.currentChatId,
  replyToId?: string,
  format?: MessageFormat,
  quote?: string,
): Promise<string> {
  const reply = omitNullish({ replyToId, quote: replyToId && quote })
  const text = { type: 'text', content, ...omitNullish({ format }), ...reply }
  const message = newMessage(context, chatId, text)
  await sendOwnMessage(context, message)
  return message.id
}

export async function sendMessageWithFiles(
  context: ChatContext,
  text: string,
  fileIds: readonly string[],
  chatId = context.currentChatId,
  { type = 'text' }: { type?: string } = {},
): Promise<string> {
  await requireChatEncryptionMode(context, chatId)
  const files = fileIds.length ? { fileRefs: [...fileIds] } : {}
  const message = newMessage(context, chatId, { type, content: text, ...files })
  await sendOwnMessage(context, message)
  return message.id
}

/** What the identity on screen says now, also before its services are up. */
export function newMessage(
  { currentAvatarId, chatEncryptionMode, ports }: ChatContext,
  chatId: string,
  said: Partial<MessageView> & Pick<MessageView, 'type' | 'content'>,
): MessageView {
  const ts = nowMicroseconds()
  return {
    id: opaqueId(),
    chatId,
    senderAvatarId: currentAvatarId || (ports.identity.current()?.id ?? ''),
    createdAt: new Date(Math.floor(ts / 1000)),
    ts,
    status: 'pending',
    ...omitNullish({ encryptionLevel: chatEncryptionMode.get(chatId) }),
    ...said,
  }
}

/** Shows an own message at once and sends it as soon as its chat allows. */
export async function sendOwnMessage(context: ChatContext, message: MessageView): Promise<void> {
  const { id, chatId } = message
  const clockOffset = message.clockOffset ?? clockOffsets.offsetFor(message.ts)
  const { eventStore } = context.state
  eventStore.emit('MESSAGE_CREATED', chatId, { ...message, ...omitNullish({ clockOffset }) })
  await sendOrWaitForChat(context, chatId, () => sendUnsent(context, id))
}

/** True also when there is nothing left to send. */
async function sendUnsent(context: ChatContext, id: string, built?: OwnLogged): Promise<boolean> {
  const { localOps } = context.state
  const message = localOps.getUnsent(id)
  if (!message) return true
  const own = built ?? (await buildTransportAndRawEvent(context, message))
  if (own) queueEnvelope(context, own.transport)
  else localOps.setEnvelopeState(id, 'unbuilt')
  return Boolean(own)
}

/** Sends a message that had to wait, if its sender may still write in the chat. */
export async function trySendMessage(
  context: ChatContext,
  { id, chatId, senderAvatarId }: MessageView,
): Promise<boolean> {
  try {
    const sender = await senderOf(context, senderAvatarId)
    const did = sender ? didOf(sender) : senderAvatarId
    const right = await context.permissions.canSendMessage(chatId, did)
    if (right.allowed) {
      const stored = await context.db.messagesView.get(id)
      if (stored) context.state.localOps.takeStored(stored)
      return await sendUnsent(context, id, await loggedBefore(context, id))
    }
    console.warn(`[ChatService] Permission denied for send: ${right.reason}`)
  } catch (error) {
    console.error('[ChatService] Failed to send message:', error)
  }
  context.state.localOps.setEnvelopeState(id, 'unbuilt')
  return false
}

// ── Building ──

/**
 * Seals and logs what a person wrote or did. Nothing while a key, a right or a part of the chat is
 * missing. The same message always has the same envelope.
 */
export async function buildTransportAndRawEvent(
  context: ChatContext,
  message: MessageView,
  write?: OwnWrite,
): Promise<OwnLogged | undefined> {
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
  write?: OwnWrite,
): Promise<OwnLogged | undefined> {
  const { id, chatId } = message
  const isForAll =
    context.chatEncryptionMode.get(chatId) === 'basic' && message.type !== 'chat_key_rotation'
  const [sender, knownMode, chat] = await Promise.all([
    signerOf(context, message.senderAvatarId),
    sendEncryptionMode(context, chatId),
    // At once: later, readers of the chat wait until this message is stored.
    isForAll ? undefined : context.db.chats.get(chatId),
  ])
  if (!sender) {
    console.error('[ChatService] Cannot build rawEvent: no hot key for signing')
    return undefined
  }

  const event = ProtocolV3Adapter.messageToEnvelope(message, didOf(sender))
  const mode = knownMode ?? (await modeWithoutClass(context, message, event))
  if (!mode || waitsForChat(context, message, event, mode, chat)) return undefined
  const recipients = isWrapped(event, mode)
    ? await enhancedRecipients(context, chatId, sender)
    : undefined
  const peer = recipients && directPeerWithoutWrapKey(chat, recipients)
  if (peer) {
    console.log(
      `[ChatService] Отправка ждёт состава: у второй стороны ${peer} ещё нет ключа заворота`,
    )
    return undefined
  }

  // Old rows know their time only as a date.
  const ts = message.ts || message.createdAt.getTime() * 1000
  const sealed = await sealEvent(context, sender, event, { chatId, id, ts }, { mode, recipients })
  const transport = { ...sealed, ...previousKeysIn(message) }
  const own = await logBuilt(context, message, event, transport, write)
  if (own === 'changed') return build(context, context.state.localOps.getUnsent(id) ?? message)
  if (own) await noteLevel(context, message, event.T === 'CK' ? 'enhanced' : mode)
  return own
}

async function loggedBefore({ db }: ChatContext, id: string): Promise<OwnLogged | undefined> {
  const rawEvent = await db.rawEvents.get(id)
  return rawEvent && ownLogged(rawEvent)
}

const ownLogged = (rawEvent: RawEventRow): OwnLogged => ({
  rawEvent,
  // This device wrote the text itself.
  transport: JSON.parse(rawEvent.envelope) as TransportEnvelope,
})

/** Membership goes out before the class is known: the chat's keys tell that it is encrypted. */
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

/** End-to-end encryption needs all members, so the chat has to be whole first. */
function waitsForChat(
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

/** A new chat key brings the ones before it, sealed under itself. */
function previousKeysIn({ technicalData }: MessageView): Pick<TransportEnvelope, 'pm' | 'pc'> {
  const { previousMetaSealed: pm, previousContentSealed: pc } = technicalData ?? {}
  return { ...(isNonEmptyString(pm) && { pm }), ...(isNonEmptyString(pc) && { pc }) }
}

/** Logs a sealed event once, and a message only while it is still wanted as it was sealed. */
async function logBuilt(
  context: ChatContext,
  message: MessageView,
  event: ProtocolEvent,
  transport: TransportEnvelope,
  write?: OwnWrite,
): Promise<OwnLogged | 'changed' | undefined> {
  const { db, state, ports } = context
  // The outbox writes the message itself, so nothing is left to apply.
  const isSaid = isMessageEnvelope(event)
  const rawEvent = { ...rawEventOf(transport, event), materialized: isSaid || Boolean(write) }
  const log = async () => {
    // Whoever changes the message after this look finds it logged.
    const present = isSaid ? state.localOps.getUnsent(message.id) : message
    if (!present) return undefined
    const { content, format } = present
    if (content !== message.content || format !== message.format) return 'changed'
    const earlier = await db.addRawEvent(rawEvent)
    return earlier ? ownLogged(earlier) : { rawEvent, transport }
  }
  const own = await (write?.(log) ?? db.transaction('rw', db.rawEvents, db.chunkCache, log))
  if (typeof own !== 'object' || own.rawEvent !== rawEvent) return own
  clearStorageFull('own-log')
  ports.sync.onRawEvent(rawEvent)
  return own
}

/** Keeps how a message was really sealed. */
async function noteLevel(
  { db, state }: ChatContext,
  message: MessageView,
  encryptionLevel: EncryptionMode,
): Promise<void> {
  if (message.encryptionLevel === encryptionLevel) return
  if (!state.messageListRegistry.updateMessage(message.id, { encryptionLevel }))
    message.encryptionLevel = encryptionLevel
  // What no person wrote gets its line later.
  if (state.localOps.isPending(message.id))
    await db.messagesView.update(message.id, { encryptionLevel })
}
