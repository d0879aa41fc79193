import type { ChatRow } from '@/storage/schema'
import type { ChatContext } from '../chat-context'

/** Returns a title for each direct chat: the peer's nickname, or else their name. */
export async function resolveDirectChatTitles(
  { db }: ChatContext,
  chatIds: readonly string[],
  ownDid: string,
  nicknames: ReadonlyMap<string, string> = new Map(),
): Promise<Map<string, string>> {
  const titles = new Map<string, string>()
  if (!chatIds.length) return titles
  const [seats, chats] = await Promise.all([
    db.chatIntroductions.where('chatId').anyOf(chatIds).toArray(),
    db.chats.bulkGet([...chatIds]),
  ])
  const peers = new Map(chats.flatMap((chat) => (chat ? [[chat.id, peerIn(chat, ownDid)]] : [])))
  for (const { chatId, avatarDid, avatarName = '', roles, isActive } of seats) {
    if (!isActive || avatarDid === ownDid || titles.has(chatId)) continue
    if (avatarDid === peers.get(chatId) || roles?.includes('creator'))
      titles.set(chatId, nicknames.get(avatarDid) || avatarName)
  }

  // A peer who has not joined yet may have a name in another chat.
  const untitled = [...peers].flatMap(([chatId, did]) =>
    did && !titles.has(chatId) ? [{ chatId, did }] : [],
  )
  const elsewhere = await db.chatIntroductions
    .where('avatarDid')
    .anyOf(untitled.map(({ did }) => did))
    .filter(({ isActive, avatarName }) => isActive && Boolean(avatarName))
    .toArray()
  const names = new Map(elsewhere.map(({ avatarDid, avatarName }) => [avatarDid, avatarName]))
  for (const { chatId, did } of untitled) {
    const title = nicknames.get(did) || names.get(did)
    if (title) titles.set(chatId, title)
  }
  return titles
}

const peerIn = ({ targetDid, creatorDid }: ChatRow, ownDid: string): string | undefined =>
  [targetDid, creatorDid].find((did) => did && did !== ownDid)
