import { logError } from '@/base/errors'
import { isVaultChatId } from '@/protocol/crypto/vault-keys'
import type { ChatDatabase } from '@/storage/database'
import type { SeatRow } from '@/storage/schema'
import type { Contact } from './contact'

/** The account's storage chat is never shown, so it does not count as shared with anybody. */
const isCounted = (chatId: string): boolean => !isVaultChatId(chatId)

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
    return [...new Set(ofB)].filter((chatId) => shared.has(chatId) && isCounted(chatId))
  } catch (error) {
    logError('Failed to calculate common chats:')(error)
    return []
  }
}

/**
 * Updates the common chats and the last known names of all contacts from the seats in the user's chats. With
 * `changedChats`, only reads those, and all seats of the contacts who have a new name there.
 */
export async function syncContactsWithSeats(
  db: Pick<ChatDatabase, 'contacts' | 'chatIntroductions'>,
  localUserId: string,
  ownDid: string,
  changedChats?: readonly string[],
): Promise<void> {
  const contacts = await db.contacts.where({ localUserId }).toArray()
  if (!contacts.length) return
  const activeIn = (seats: readonly SeatRow[], did: string) =>
    seats.flatMap(({ isActive, avatarDid, chatId }) =>
      isActive && avatarDid === did ? chatId : [],
    )
  const { chatIntroductions } = db
  const chatIds =
    changedChats ?? activeIn(await chatIntroductions.where({ avatarDid: ownDid }).toArray(), ownDid)
  const seats = await chatIntroductions.where('chatId').anyOf(chatIds).toArray()
  const ownChats = new Set(activeIn(seats, ownDid))
  const seatsOf = new Map(contacts.map(({ avatarDid }) => [avatarDid, [] as SeatRow[]]))
  for (const seat of seats)
    if (seat.isActive && ownChats.has(seat.chatId)) seatsOf.get(seat.avatarDid)?.push(seat)
  // A single chat may still show an old name, so the person's other seats are needed to learn the new one.
  const renamed = contacts.flatMap((contact) => {
    const { avatarDid } = contact
    return changedName(contact, seatsOf.get(avatarDid) ?? []).lastKnownName ? avatarDid : []
  })
  const elsewhere = changedChats
    ? await chatIntroductions.where('avatarDid').anyOf(renamed).toArray()
    : []

  const changes = contacts.flatMap((contact) => {
    const shared = seatsOf.get(contact.avatarDid) ?? []
    const others = contact.commonChats.filter((chatId) => changedChats?.includes(chatId) === false)
    const isInOther = ({ avatarDid, chatId, isActive }: SeatRow) =>
      isActive && avatarDid === contact.avatarDid && others.includes(chatId)
    const changed = {
      ...newCommonChats(contact, [...others, ...shared.map(({ chatId }) => chatId)]),
      ...changedName(contact, [...shared, ...elsewhere.filter(isInOther)]),
    }
    return Object.keys(changed).length ? [{ key: contact.id, changes: changed }] : []
  })
  if (changes.length) await db.contacts.bulkUpdate(changes)
}

function newCommonChats({ commonChats }: Contact, chatIds: readonly string[]): Partial<Contact> {
  const shared = new Set(chatIds.filter(isCounted))
  const isSame = shared.size === commonChats.length && commonChats.every((it) => shared.has(it))
  return isSame ? {} : { commonChats: [...shared] }
}

/** People announce a new name in all their chats, so one that no chat shows any more is outdated. */
function changedName({ lastKnownName }: Contact, seats: readonly SeatRow[]): Partial<Contact> {
  // An invitee's seat has a name that somebody else gave.
  const joined = seats.filter(({ avatarName, hotPublicKey }) => avatarName && hotPublicKey)
  if (joined.some(({ avatarName }) => avatarName === lastKnownName)) return {}
  const [newest] = joined.sort((a, b) => Number(b.introducedAt) - Number(a.introducedAt))
  return newest?.avatarName ? { lastKnownName: newest.avatarName } : {}
}
