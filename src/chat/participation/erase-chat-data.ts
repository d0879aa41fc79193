import { refuseStorageChat } from '@/account/sync-chat'
import { removeFromTrash } from '@/storage/cleanup/erasure'
import type { ChatContext } from '../chat-context'
import { keepNamesElsewhere } from '../send/direct-chat-titles'

export type ErasingContext = Pick<
  ChatContext,
  | 'chatEncryptionMode'
  | 'db'
  | 'fileService'
  | 'keys'
  | 'locks'
  | 'quarantine'
  | 'state'
  | 'sync'
  | 'wsAdapter'
>

/**
 * Erases a left chat's content but keeps its membership log, which other members may still request.
 */
export async function retireLocalChatData(context: ErasingContext, chatId: string): Promise<void> {
  const { db, fileService, quarantine, state } = context
  await fileService?.forgetChat(chatId)
  await quarantine.clearChat(chatId)
  await db.retireChatData(chatId)
  state.membershipPeriods.invalidate(chatId)
  forgetInMemory(context, chatId)
}

export async function purgeChatData(context: ErasingContext, chatId: string): Promise<void> {
  const { db, fileService, locks, quarantine, state, wsAdapter } = context
  await refuseStorageChat(db, chatId)
  await fileService?.forgetChat(chatId)
  context.sync?.cleanupChat(chatId)
  await quarantine.clearChat(chatId)
  await keepNamesElsewhere(db, chatId)
  // Events that are being applied at this moment would otherwise bring members back.
  await locks.withLiveChatLock(chatId, () => db.deleteAllChatData(chatId, false))
  await removeFromTrash(db, chatId)
  // If the user is invited again, the old member list must not reappear.
  state.membershipCache.delete(chatId)
  state.membershipPeriods.invalidate(chatId)
  forgetInMemory(context, chatId)
  wsAdapter.unsubscribe(chatId)
}

function forgetInMemory(
  { keys, chatEncryptionMode, state }: Pick<ChatContext, 'chatEncryptionMode' | 'keys' | 'state'>,
  chatId: string,
): void {
  // Messages that wait for the other members would otherwise go out if the user comes back.
  for (const { message } of state.localOps.getPendingForChat(chatId))
    state.localOps.confirmMessage(message.id)
  keys.chatKeys.invalidateChat(chatId)
  chatEncryptionMode.delete(chatId)
}
