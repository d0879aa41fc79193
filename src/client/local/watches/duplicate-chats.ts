import { compareStrings } from '@/base/values'
import { groupBy } from '@/base/group-by'
import type { ChatDatabase } from '@/storage/database'
import { isContentRow } from '@/storage/messages/chat-preview'
import { findNewestMessages } from '@/storage/messages/message-queries'
import { hasJoined, seatsInChats } from '@/storage/user/identities'
import type { ChatRow } from '../../contract/types'

/**
 * Finds the unused ones of several direct chats with the same person. Two people who ask each other at the same time
 * have two, in which both are. Neither can leave one, since the other may just be writing there. Returns the id of
 * the chat to use instead, by chat id. Both people's devices come to the same result.
 *
 * @param changed the ids of the chats whose record or seats may have changed since the rows were last marked. The
 *   others are not read again.
 */
export async function findDuplicateChats(
  db: ChatDatabase,
  rows: Iterable<ChatRow>,
  ownDidOf: (chatId: string) => string | undefined,
  changed: ReadonlySet<string>,
): Promise<ReadonlyMap<string, string>> {
  const direct = [...rows].filter((row) => row.peer && !row.leftAt && !row.isRemoved)
  // In the chat of another identity, the person would learn that both belong to the same user.
  const byPeople = groupBy(direct, ({ id, peer }) => `${ownDidOf(id)} ${peer}`)
  const several = [...byPeople.values()].filter(({ length }) => length > 1)
  const isCurrent = (chats: readonly ChatRow[]) =>
    chats.every(
      ({ id, duplicateOf }) =>
        !changed.has(id) && (!duplicateOf || chats.some((other) => other.id === duplicateOf)),
    )
  const duplicates = new Map<string, string>()
  for (const { id, duplicateOf } of several.filter(isCurrent).flat())
    if (duplicateOf) duplicates.set(id, duplicateOf)
  const outdated = several.filter((chats) => !isCurrent(chats))
  if (!outdated.length) return duplicates

  const seats = await seatsInChats(
    db,
    outdated.flat().map(({ id }) => id),
  )
  const joined = new Set(seats.filter(hasJoined).map((seat) => `${seat.chatId} ${seat.avatarDid}`))
  for (const chats of outdated) {
    const facts = chats.map(async (chat) => ({
      id: chat.id,
      hasPeer: joined.has(`${chat.id} ${chat.peer}`),
      isUsed: await isUsed(db, chat),
    }))
    const [best, ...others] = (await Promise.all(facts)).sort(
      (a, b) =>
        Number(b.hasPeer) - Number(a.hasPeer) ||
        Number(b.isUsed) - Number(a.isUsed) ||
        compareStrings(a.id, b.id),
    )
    for (const chat of others) if (best && !chat.isUsed) duplicates.set(chat.id, best.id)
  }
  return duplicates
}

/** Whether the chat has messages, or came from a copy of the account without them. */
async function isUsed(
  db: ChatDatabase,
  { id, lastMessageId, lastMessage, isRestoring, isPinned }: ChatRow,
): Promise<boolean> {
  if (isRestoring || isPinned) return true
  if (lastMessageId && lastMessage?.kind !== 'system') return true
  // The last event may be that the person has left, and a message that is dated ahead is no preview yet.
  return (await findNewestMessages(db, id, 1, isContentRow)).length > 0
}
