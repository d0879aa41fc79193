import { groupBy } from '@/base/group-by'
import { nameInSeat } from '@/protocol/crypto/did'
import type { ChatDatabase } from '@/storage/database'
import { chatIsLeft } from '@/storage/log/events'
import type { ChatRow, SeatRow } from '@/storage/schema'
import { findNamedSeats, hasJoined, seatsInChats } from '@/storage/user/identities'
import type { ChatContext } from '../chat-context'

/**
 * Returns titles for those of the direct chats whose other participant has a name: the nickname that
 * the user gave them, or else their own name.
 */
export async function resolveDirectChatTitles(
  { db }: Pick<ChatContext, 'db'>,
  chats: readonly ChatRow[],
  ownDid: string | undefined,
  nicknames: ReadonlyMap<string, string>,
): Promise<Map<string, string>> {
  const ids = chats.map(({ id }) => id)
  const seats = await seatsInChats(db, ids)
  const isOther = ({ avatarDid }: SeatRow) => avatarDid !== ownDid
  const others = groupBy(seats.filter(isOther), ({ chatId }) => chatId)
  const peers = chats.flatMap((chat) => {
    if (isForeignDirectChat(chat, ownDid)) return []
    const expected = peerDidOf(chat, ownDid)
    const everybody = others.get(chat.id) ?? []
    const members = everybody.filter(({ isActive }) => isActive)
    const seat =
      members.find(({ avatarDid }) => avatarDid === expected) ??
      members.find(({ roles }) => roles?.includes('creator'))
    const did = seat?.avatarDid ?? expected
    if (!did) return []
    const held = seat ?? everybody.find(({ avatarDid }) => avatarDid === did)
    const ownName = held && nameInSeat(held)
    // A direct chat is named by its creator, after the other person. Only a name we gave is trusted.
    const givenName =
      did === chat.targetDid && nameInSeat({ avatarDid: did, avatarName: chat.name })
    const isCurrent = ownName && hasJoined(held) && !chatIsLeft(chat)
    return [{ chatId: chat.id, did, name: ownName || givenName, isCurrent }]
  })

  // Until the peer has accepted the chat, their new name reaches us only in others.
  const outdated = peers.filter(({ did, isCurrent }) => !isCurrent && !nicknames.has(did))
  const elsewhere = await findNamedSeats(
    db,
    outdated.map(({ did }) => did),
  )
  return new Map(
    peers.flatMap(({ chatId, did, name }): [string, string][] => {
      const known = elsewhere.get(did)
      const announced = known && nameInSeat(known.seat)
      const title = nicknames.get(did) || (known?.isCurrent && announced) || name || announced
      return title ? [[chatId, title]] : []
    }),
  )
}

/**
 * Copies the names of a chat's members to where they have none yet, such as a direct chat that they have not
 * accepted. Call it before the chat is erased.
 */
export async function keepNamesElsewhere(db: ChatDatabase, chatId: string): Promise<void> {
  const named = (await seatsInChats(db, [chatId])).filter(nameInSeat)
  const names = new Map(named.map(({ avatarDid, avatarName }) => [avatarDid, avatarName]))
  await db.chatIntroductions
    .where('avatarDid')
    .anyOf([...names.keys()])
    .filter((seat) => !nameInSeat(seat))
    .modify((seat) => void (seat.avatarName = names.get(seat.avatarDid)!))
}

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
