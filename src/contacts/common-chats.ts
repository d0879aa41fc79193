import { logError } from '@/base/errors'
import type { ChatDatabase } from '@/storage/database'

/** Returns the chats in which both people have an active seat. */
export async function getCommonChats(
  { chatIntroductions }: Pick<ChatDatabase, 'chatIntroductions'>,
  didA: string,
  didB: string,
): Promise<string[]> {
  const chatsOf = async (avatarDid: string) =>
    (await chatIntroductions.where({ avatarDid }).toArray()).flatMap(({ isActive, chatId }) =>
      isActive ? chatId : [],
    )
  try {
    const [ofA, ofB] = await Promise.all([chatsOf(didA), chatsOf(didB)])
    const shared = new Set(ofA)
    return [...new Set(ofB)].filter((chatId) => shared.has(chatId))
  } catch (error) {
    logError('Failed to calculate common chats:')(error)
    return []
  }
}
