import { abbreviateDid } from '@/protocol/crypto/did'
import type { ChatRow, SeatRow } from '@/storage/schema'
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
  const peers = new Map(
    chats.flatMap((chat) =>
      chat && !isForeignDirectChat(chat, ownDid) ? [[chat.id, peerDidOf(chat, ownDid)]] : [],
    ),
  )
  for (const seat of seats) {
    const { chatId, avatarDid, roles, isActive } = seat
    if (!isActive || avatarDid === ownDid || titles.has(chatId) || !peers.has(chatId)) continue
    const title = nicknames.get(avatarDid) || nameInSeat(seat)
    if (title && (avatarDid === peers.get(chatId) || roles?.includes('creator')))
      titles.set(chatId, title)
  }

  // A peer who has not joined yet may have a name in another chat.
  const untitled = [...peers].flatMap(([chatId, did]) =>
    did && !titles.has(chatId) ? [{ chatId, did }] : [],
  )
  const elsewhere = await db.chatIntroductions
    .where('avatarDid')
    .anyOf(untitled.map(({ did }) => did))
    .filter((seat) => seat.isActive && Boolean(nameInSeat(seat)))
    .toArray()
  const names = new Map(elsewhere.map(({ avatarDid, avatarName }) => [avatarDid, avatarName]))
  for (const { chatId, did } of untitled) {
    const title = nicknames.get(did) || names.get(did)
    if (title) titles.set(chatId, title)
  }
  return titles
}

/** Returns a member's name, or an empty string for somebody who was invited by their DID alone. */
export const nameInSeat = ({
  avatarDid,
  avatarName = '',
}: Pick<SeatRow, 'avatarDid' | 'avatarName'>): string =>
  avatarName === abbreviateDid(avatarDid) ? '' : avatarName

type Founders = Pick<ChatRow, 'targetDid' | 'creatorDid'>

/** Returns the DID of the other participant, or undefined in a direct chat between two others. */
export const peerDidOf = (chat: Founders, ownDid: string | undefined): string | undefined =>
  isForeignDirectChat(chat, ownDid)
    ? undefined
    : [chat.targetDid, chat.creatorDid].find((did) => did && did !== ownDid)

/**
 * Whether a direct chat was founded by and for other people. Anybody can name a person as the target
 * of a chat and let us in, so such a chat must not pass for our chat with that person.
 */
export const isForeignDirectChat = (
  { targetDid, creatorDid }: Founders,
  ownDid: string | undefined,
): boolean =>
  Boolean(ownDid && targetDid && creatorDid) && ownDid !== targetDid && ownDid !== creatorDid
