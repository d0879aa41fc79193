import { refuseStorageChat } from '@/account/sync-chat'
import { SingleFlight } from '@/base/single-flight'
import { removeFromTrash } from '@/storage/cleanup/erasure'
import type { ChatDatabase } from '@/storage/database'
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

const purges = new SingleFlight<ChatDatabase, void>()

/**
 * Erases a chat for good. If the page closes meanwhile, this has to run again before the user joins the
 * chat once more: the log would hold events whose messages are gone, and nobody sends those again.
 */
export const purgeChatData = (context: ErasingContext, chatId: string): Promise<void> =>
  purges.share(context.db, chatId, () => purge(context, chatId))

async function purge(context: ErasingContext, chatId: string): Promise<void> {
  const { db, fileService, locks, quarantine, state, wsAdapter } = context
  await refuseStorageChat(db, chatId)
  await db.chats.update(chatId, { isPurged: true })
  await fileService?.forgetChat(chatId)
  context.sync?.cleanupChat(chatId)
  await quarantine.clearChat(chatId)
  await keepNamesElsewhere(db, chatId)
  await removeFromTrash(db, chatId)
  // Events that are being applied at this moment would otherwise bring members back.
  await locks.withLiveChatLock(chatId, () => db.deleteAllChatData(chatId, false))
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
