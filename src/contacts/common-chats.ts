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

/** Updates the common chats and the last known names of all contacts from the seats in the user's chats. */
export async function syncContactsWithSeats(
  db: Pick<ChatDatabase, 'contacts' | 'chatIntroductions'>,
  localUserId: string,
  ownDid: string,
): Promise<void> {
  const contacts = await db.contacts.where({ localUserId }).toArray()
  if (!contacts.length) return
  const own = await db.chatIntroductions.where({ avatarDid: ownDid }).toArray()
  const chatIds = own.flatMap(({ isActive, chatId }) => (isActive ? chatId : []))
  const seats = await db.chatIntroductions.where('chatId').anyOf(chatIds).toArray()
  const seatsOf = new Map(contacts.map(({ avatarDid }) => [avatarDid, [] as SeatRow[]]))
  for (const seat of seats) if (seat.isActive) seatsOf.get(seat.avatarDid)?.push(seat)

  const changes = contacts.flatMap((contact) => {
    const shared = seatsOf.get(contact.avatarDid) ?? []
    const changed = { ...changedChats(contact, shared), ...changedName(contact, shared) }
    return Object.keys(changed).length ? [{ key: contact.id, changes: changed }] : []
  })
  if (changes.length) await db.contacts.bulkUpdate(changes)
}

function changedChats({ commonChats }: Contact, seats: readonly SeatRow[]): Partial<Contact> {
  const shared = new Set(seats.map(({ chatId }) => chatId).filter(isCounted))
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
