import {
  isChatChannel,
  isKeyRotationEnvelope,
  isLeaveEnvelope,
  senderCheckClassOf,
} from '@/protocol/codes'
import { contentHashHolds, type EventContent } from '@/protocol/events/envelope'
import { mayPublishDurable } from '@/protocol/trust/rules'
import { envelopeSigner } from '@/protocol/crypto/signatures'
import type { ProtocolEvent } from '@/protocol/types'
import type { ChatContext } from '../context'
import type { GenesisFacts } from './processor'

// A channel belongs to its authors. Readers say of themselves only that they leave, or have a new key.

export type ChatFormRule = (event: ProtocolEvent) => Promise<boolean>

/** Keeps a channel to its authors. One rule serves a whole batch. */
export function chatFormRule(context: ChatContext, chatId: string): ChatFormRule {
  let asked: ReturnType<typeof channelIn> | undefined
  const seats = new Map<string, ReturnType<typeof seatOf>>()
  const seatOf = (did: string) => context.permissions.getActiveIntroduction(chatId, did)

  return async (event) => {
    if (senderCheckClassOf(event) !== 'seated') return true
    const channel = await (asked ??= channelIn(context, chatId))
    if (!channel) return true
    const { T: type, S: senderDid } = event
    if (channel === 'unknown')
      return refuse(chatId, `genesis ещё не разобран, событие ${type} отложено`)

    const { creatorDid } = channel
    const known = seats.get(senderDid) ?? seatOf(senderDid)
    seats.set(senderDid, known)
    const seat = await known
    if (seat && speaksOfItself(event)) return true
    const facts = { senderDid, creatorDid, hasActiveSeat: Boolean(seat), seatRoles: seat?.roles }
    if (mayPublishDurable('channel', facts)) return true
    return refuse(chatId, `событие ${type} не от автора и не от соавтора (${senderDid})`)
  }
}

/** Chats that are no channels, and never will be. */
const otherForms = new WeakMap<ChatContext, Set<string>>()

/** Nothing for a chat of another form. */
async function channelIn(
  context: ChatContext,
  chatId: string,
): Promise<GenesisFacts | 'unknown' | undefined> {
  const others = otherForms.get(context) ?? new Set()
  if (others.has(chatId)) return undefined
  const { db, membership } = context
  const facts = await membership.getGenesisFacts(chatId)
  if (facts?.classKnown && isChatChannel(facts.chatForm)) return facts
  if (facts?.classKnown) return void otherForms.set(context, others.add(chatId))
  const chat = await db.chats.get(chatId)
  return isChatChannel(chat?.type ?? chat?.classHint?.form) ? 'unknown' : undefined
}

const speaksOfItself = (event: ProtocolEvent): boolean =>
  isLeaveEnvelope(event) || isKeyRotationEnvelope(event)

function refuse(chatId: string, reason: string): false {
  console.warn(`[ChatService] Канал ${chatId}: ${reason}`)
  return false
}

export const acceptByChatForm = (
  context: ChatContext,
  chatId: string,
  event: ProtocolEvent,
): Promise<boolean> => chatFormRule(context, chatId)(event)

/** The same for events that arrive without encryption: only their author's signature protects them. */
export async function acceptOpenChannelEnvelope(
  context: ChatContext,
  chatId: string,
  event: ProtocolEvent,
  content: EventContent | null,
  contentPayload?: string,
): Promise<boolean> {
  if (senderCheckClassOf(event) !== 'seated') return true
  const { T: type, S: sender, ph } = event
  const facts = await context.membership.getGenesisFacts(chatId)
  if (!facts) return refuse(chatId, 'genesis ещё не разобран, событие потеряно — вернётся историей')

  const isCreator = sender === facts.creatorDid
  const isSeated = () => context.permissions.getActiveIntroduction(chatId, sender)
  if (!isCreator && !(speaksOfItself(event) && (await isSeated())))
    return refuse(chatId, `событие ${type} не от автора (${sender})`)

  if (content && !ph) return refuse(chatId, 'содержимое без привязки к подписи (ph)')
  if (content && !contentHashHolds(event, content, contentPayload))
    return refuse(chatId, 'содержимое не сходится с ph')

  const keys = await keysOf(context, chatId, event)
  if (isCreator && !keys.length && facts.creatorHotPublicKey) keys.push(facts.creatorHotPublicKey)
  if (!keys.length) return refuse(chatId, 'ключ автора неизвестен')
  for (const key of keys) if ((await envelopeSigner.verify(event, key)).valid) return true
  return refuse(chatId, 'подпись не сходится с ключом автора')
}

/** What does not say when it was signed may have been signed with any of the sender's keys. */
const keysOf = (
  { verifier }: ChatContext,
  chatId: string,
  { S: sender, tb }: ProtocolEvent,
): Promise<string[]> => verifier.resolver.keysAt(chatId, sender, typeof tb === 'number' ? tb : 0)
