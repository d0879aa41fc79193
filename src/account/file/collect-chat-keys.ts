import { type ChatKeyPair, exportCurrentRows } from '@/keys/epochs/chat-key-records'
import { abbreviateDid, nameInSeat } from '@/protocol/crypto/did'
import type { ChatDatabase } from '@/storage/database'
import { chatIsLeft } from '@/storage/log/events'
import type { ChatKeyRow, ChatRow } from '@/storage/schema'

export interface CollectedChat extends ChatKeyPair<string> {
  chat: ChatRow
  /** The name to pass on. A direct chat's own name can be the user's. */
  chatName: string
}

export interface CollectOptions {
  includeLeft?: boolean
  /** Called with each chat whose keys are stored but cannot be read. */
  onUnexportable?: (chatId: string, error: unknown) => void
}

/**
 * Exports the current keys of all chats for the user's own use. Chats without a current pair are
 * left out. All rows are read at once, because a read for each chat is slow on a large account.
 */
export async function collectChatKeys(
  db: Pick<ChatDatabase, 'chats' | 'chatKeys' | 'chatIntroductions' | 'avatars'>,
  { includeLeft = false, onUnexportable }: CollectOptions = {},
): Promise<{ exported: CollectedChat[]; unexportable: string[] }> {
  const [chats, keys] = await Promise.all([db.chats.toArray(), db.chatKeys.toArray()])
  const keysOf = new Map<string, ChatKeyRow[]>()
  for (const key of keys) {
    const known = keysOf.get(key.chatId)
    if (known) known.push(key)
    else keysOf.set(key.chatId, [key])
  }

  const peerNames = await directPeerNames(db, chats)
  const exported: CollectedChat[] = []
  const unexportable: string[] = []
  for (const chat of chats) {
    if (!includeLeft && chatIsLeft(chat)) continue
    try {
      const pair = exportCurrentRows(keysOf.get(chat.id) ?? [])
      if (pair) exported.push({ chat, chatName: peerNames.get(chat.id) || chat.name, ...pair })
    } catch (error) {
      unexportable.push(chat.id)
      onUnexportable?.(chat.id, error)
    }
  }
  return { exported, unexportable }
}

/**
 * Returns the other person's name for each direct chat, as far as it is known. A direct chat is named
 * after the invited person. If that is the user, a device that the chat is passed on to would show it
 * under the user's own name until its members are known there.
 */
async function directPeerNames(
  { avatars, chatIntroductions }: Pick<ChatDatabase, 'avatars' | 'chatIntroductions'>,
  chats: readonly ChatRow[],
): Promise<Map<string, string>> {
  const ownDids = new Set((await avatars.toArray()).map(({ did }) => did))
  const peers = new Map<string, string>()
  const names = new Map<string, string>()
  for (const { id, type, creatorDid, targetDid } of chats) {
    if (type !== 'direct') continue
    const peer = [targetDid, creatorDid].find((did) => did && !ownDids.has(did))
    if (!peer) continue
    peers.set(id, peer)
    if (peer === creatorDid) names.set(id, abbreviateDid(peer))
  }
  const seats = await chatIntroductions
    .where('chatId')
    .anyOf([...peers.keys()])
    .toArray()
  for (const seat of seats) {
    const name = peers.get(seat.chatId) === seat.avatarDid && nameInSeat(seat)
    if (name) names.set(seat.chatId, name)
  }
  return names
}
