import { db } from '../../storage/database'

/** Opens a chat with an identity, and makes it the one that the opening status tells of. */
export async function connectToChat(
  avatarId: string,
  chatId: string,
  avatarName: string,
): Promise<void> {
  const { getChatLifecycleManager, sharedChatService } = await import('../../chat/shared')
  await sharedChatService.ensureReady(avatarId)
  const did = (await db.avatars.get(avatarId))?.did ?? null
  const chats = getChatLifecycleManager()
  const opened = chats.openChat(chatId, avatarId, avatarName, did)
  chats.focusChat(chatId)
  await opened
}
