import { perOwner } from '@/base/per-owner'
import {
  isChatChannel,
  isKeyRotationEnvelope,
  isLeaveEnvelope,
  senderCheckClassOf,
} from '@/protocol/codes'
import { contentHashMatches, type EventContent } from '@/protocol/events/envelope'
import { mayPublishDurable } from '@/protocol/trust/rules'
import { isSignedWithAny } from '@/protocol/crypto/signatures'
import type { ProtocolEvent } from '@/protocol/types'
import type { ChatContext } from '../chat-context'
import type { GenesisFacts } from './processor'

// Only a channel's authors may publish in it. Readers may send only leave and key rotation events.

export type ChatFormRule = (event: ProtocolEvent) => Promise<boolean>

/**
 * Creates a filter that rejects channel events from non-authors. It caches its look-ups, so create
 * one per batch.
 */
export function chatFormRule(
  context: Pick<ChatContext, 'db' | 'membership' | 'permissions'>,
  chatId: string,
): ChatFormRule {
  let asked: ReturnType<typeof readChannelFacts> | undefined
  const seats = new Map<string, ReturnType<typeof seatOf>>()
  const seatOf = (did: string) => context.permissions.getActiveIntroduction(chatId, did)

  return async (event) => {
    if (senderCheckClassOf(event) !== 'seated') return true
    const channel = await (asked ??= readChannelFacts(context, chatId))
    if (!channel) return true
    const { T: type, S: senderDid } = event
    if (channel === 'unknown')
      return refuse(chatId, `genesis ещё не разобран, событие ${type} отложено`)

    const { creatorDid } = channel
    const known = seats.get(senderDid) ?? seatOf(senderDid)
    seats.set(senderDid, known)
    const seat = await known
    if (seat && isReaderEvent(event)) return true
    const facts = { senderDid, creatorDid, hasActiveSeat: Boolean(seat), seatRoles: seat?.roles }
    if (mayPublishDurable('channel', facts)) return true
    return refuse(chatId, `событие ${type} не от автора и не от соавтора (${senderDid})`)
  }
}

/** Chats known not to be channels. A chat's form never changes. */
const otherFormsOf = perOwner<object, Set<string>>(() => new Set())

/**
 * Returns a channel's genesis facts, "unknown" if they have not arrived yet, or undefined if the
 * chat is not a channel.
 */
async function readChannelFacts(
  context: Pick<ChatContext, 'db' | 'membership'>,
  chatId: string,
): Promise<GenesisFacts | 'unknown' | undefined> {
  const others = otherFormsOf(context)
  if (others.has(chatId)) return undefined
  const { db, membership } = context
  const facts = await membership.getGenesisFacts(chatId)
  if (facts?.classKnown && isChatChannel(facts.chatForm)) return facts
  if (facts?.classKnown) return void others.add(chatId)
  const chat = await db.chats.get(chatId)
  return isChatChannel(chat?.type ?? chat?.classHint?.form) ? 'unknown' : undefined
}

const isReaderEvent = (event: ProtocolEvent): boolean =>
  isLeaveEnvelope(event) || isKeyRotationEnvelope(event)

function refuse(chatId: string, reason: string): false {
  console.warn(`[ChatService] Канал ${chatId}: ${reason}`)
  return false
}

export const acceptByChatForm = (
  context: Pick<ChatContext, 'db' | 'membership' | 'permissions'>,
  chatId: string,
  event: ProtocolEvent,
): Promise<boolean> => chatFormRule(context, chatId)(event)

/**
 * Checks an event of an unencrypted channel, where only the author's signature prevents forgery.
 */
export async function acceptOpenChannelEnvelope(
  context: Pick<ChatContext, 'membership' | 'permissions' | 'verifier'>,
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
  if (!isCreator && !(isReaderEvent(event) && (await isSeated())))
    return refuse(chatId, `событие ${type} не от автора (${sender})`)

  if (content && !ph) return refuse(chatId, 'содержимое без привязки к подписи (ph)')
  if (content && !contentHashMatches(event, content, contentPayload))
    return refuse(chatId, 'содержимое не сходится с ph')

  const keys = await keysOf(context, chatId, event)
  if (isCreator && !keys.length && facts.creatorHotPublicKey) keys.push(facts.creatorHotPublicKey)
  if (!keys.length) return refuse(chatId, 'ключ автора неизвестен')
  if (await isSignedWithAny(event, keys)) return true
  return refuse(chatId, 'подпись не сходится с ключом автора')
}

/**
 * Returns the keys that may have signed the event. Without a signed timestamp, that is any of the
 * sender's keys.
 */
const keysOf = (
  { verifier }: Pick<ChatContext, 'verifier'>,
  chatId: string,
  { S: sender, tb }: ProtocolEvent,
): Promise<string[]> => verifier.resolver.keysAt(chatId, sender, typeof tb === 'number' ? tb : 0)
