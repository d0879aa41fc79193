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

/** Updates the common chats of all contacts that have come to share or left a chat with the user. */
export async function syncAllCommonChats(
  db: Pick<ChatDatabase, 'contacts' | 'chatIntroductions'>,
  localUserId: string,
  ownDid: string,
): Promise<void> {
  const contacts = await db.contacts.where({ localUserId }).toArray()
  if (!contacts.length) return
  const own = await db.chatIntroductions.where({ avatarDid: ownDid }).toArray()
  const chatIds = own.flatMap(({ isActive, chatId }) => (isActive ? chatId : []))
  const seats = await db.chatIntroductions.where('chatId').anyOf(chatIds).toArray()
  const chatsOf = new Map<string, Set<string>>()
  for (const { isActive, avatarDid, chatId } of seats)
    if (isActive) chatsOf.set(avatarDid, (chatsOf.get(avatarDid) ?? new Set()).add(chatId))

  const changes = contacts.flatMap(({ id, avatarDid, commonChats }) => {
    const shared = chatsOf.get(avatarDid) ?? new Set()
    const isSame = shared.size === commonChats.length && commonChats.every((it) => shared.has(it))
    return isSame ? [] : [{ key: id, changes: { commonChats: [...shared] } }]
  })
  if (changes.length) await db.contacts.bulkUpdate(changes)
}
