import { isBlobProtocol } from '@/protocol/codes'
import { isRecord } from '@/protocol/encoding'
import type { ProtocolEvent } from '@/protocol/types'
import { chatIsLeft } from '@/storage/log/events'
import type { ChatRow } from '@/storage/schema'
import { isPackChatTitle, isTitledAsPack } from '@/stickers/pack-chats'
import type { PackChatFacts } from '@/stickers/service/deps'
import type { ChatContext } from '../chat-context'
import type { GenesisFacts } from './processor'

type Context = Pick<ChatContext, 'db' | 'membership'>

/**
 * Returns whether a chat carries a sticker pack. A mark alone proves nothing: a sticker's invite can
 * name any chat. The genesis decides, once it is known.
 */
export async function readPackChat(
  { db, membership }: Context,
  chatId: string,
): Promise<PackChatFacts> {
  const chat = await db.chats.get(chatId)
  if (!chat) return { kind: 'other', isLeft: false }
  const facts = await membership.getGenesisFacts(chatId)
  const isLeft = chatIsLeft(chat)
  if (!isMarkedAsPack(chat) && !isPackChatTitle(facts?.chatName ?? ''))
    return { kind: 'other', creatorDid: facts?.creatorDid, isLeft }
  if (!facts) return { kind: 'unproven', isLeft }
  return { kind: isPackClass(facts) ? 'pack' : 'other', creatorDid: facts.creatorDid, isLeft }
}

export const isMarkedAsPack = ({ metadata, name, type }: ChatRow): boolean =>
  (isRecord(metadata) && metadata.isStickerPack === true) || isTitledAsPack(name, type)

/** Packs live in channels that anybody with the key may read. */
const isPackClass = ({ chatForm, encryptionMode, inviteMode }: GenesisFacts): boolean =>
  chatForm === 'channel' && encryptionMode === 'basic' && inviteMode === 'open'

/**
 * Whether the event asks for or brings a sticker's bytes, and is from somebody who has only installed
 * the pack: they hold its key, but no seat in its chat.
 */
export async function isPackTransfer(
  context: Context & Pick<ChatContext, 'state'>,
  chatId: string,
  { T, S }: ProtocolEvent,
): Promise<boolean> {
  if (!isBlobProtocol(T)) return false
  const roster = await context.state.membershipCache.ensureLoaded(chatId, context.db)
  return !roster.get(S)?.isActive && (await readPackChat(context, chatId)).kind !== 'other'
}
