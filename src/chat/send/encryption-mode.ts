import { sendModeFromHint } from '@/protocol/events/genesis'
import { isEncryptionMode } from '@/protocol/trust/rules'
import type { EncryptionMode } from '@/protocol/types'
import type { ChatContext } from '../chat-context'

export async function getChatEncryptionMode(
  { db, chatEncryptionMode }: ChatContext,
  chatId: string,
): Promise<EncryptionMode | undefined> {
  const known = chatEncryptionMode.get(chatId)
  if (known) return known
  const mode = (await db.chats.get(chatId))?.encryptionMode
  if (!isEncryptionMode(mode)) return undefined
  chatEncryptionMode.set(chatId, mode)
  return mode
}

/**
 * Returns the mode to send with. While the genesis is missing, falls back to the class hint from
 * our other devices.
 */
export async function sendEncryptionMode(
  context: ChatContext,
  chatId: string,
): Promise<EncryptionMode | undefined> {
  const mode = await getChatEncryptionMode(context, chatId)
  if (mode) return mode
  const hint = (await context.db.chats.get(chatId))?.classHint
  return hint && sendModeFromHint(hint, await holdsChatKeys(context, chatId))
}

/** Returns the mode to send with, and throws if the chat's class is unknown. */
export async function requireChatEncryptionMode(
  context: ChatContext,
  chatId: string,
): Promise<EncryptionMode> {
  const mode = await sendEncryptionMode(context, chatId)
  if (!mode) throw new Error(`Chat class is unknown for ${chatId}: genesis not parsed yet`)
  return mode
}

export const holdsChatKeys = async (
  { keys }: Pick<ChatContext, 'keys'>,
  chatId: string,
): Promise<boolean> => (await keys.chatKeys.getChatKeyChain(chatId)).length > 0
