import { perOwner } from '@/base/per-owner'
import { fileRootHash } from '@/files/chunks/hashes'
import { base64ToUint8Array } from '@/protocol/encoding'
import type { AvatarRow, SeatRow } from '@/storage/schema'
import { hasJoined, seatsInAllChats } from '@/storage/user/identities'
import { ChatTimers } from '@/sync/exchange/pacing'
import type { ChatContext } from '../../chat-context'
import { announcePendingProfile } from './announce-pending-profile'

// A device that changes the user's name or picture announces it in the chats that it knows. It may hear of others
// only later, from the user's other devices, and may never come back. So every device of the user checks the seats
// that it learns of. It waits first, because the announcement may be on its way, and the devices draw the time, so
// that one of them announces the change and the others see that.

// The least time to wait. The most is three times as long.
const WAIT_MS = 3000
/** After a connection, the history of all chats arrives at once. */
const START_WAIT_MS = 60_000

const timersOf = perOwner<ChatContext, ChatTimers>(
  () => new ChatTimers('[ChatService] The changed profile was not announced in'),
)

/**
 * Which name and picture this page has announced last, by chat. Each is announced only once: if two devices dated
 * their changes ahead, each would take the other's announcement for an earlier one, and they would never stop.
 */
const announcedOf = perOwner<ChatContext, Map<string, string>>(() => new Map())

/** Announces the user's name and picture in a chat whose members still see earlier ones. */
export async function announceMissedProfile(context: ChatContext, chatId: string): Promise<void> {
  if (await findMissedProfile(context, chatId)) announceLater(context, chatId, WAIT_MS)
}

/** Does so in those of the chats in which somebody answers. Call when they are connected. */
export async function announceMissedProfiles(
  context: ChatContext,
  chatIds: readonly string[],
): Promise<void> {
  const { db, state } = context
  const avatars = new Map((await db.avatars.toArray()).map((avatar) => [avatar.did, avatar]))
  const connected = new Set(chatIds)
  for (const seat of await seatsInAllChats(db, [...avatars.keys()].filter(Boolean))) {
    const { avatarDid, chatId } = seat
    const avatar = avatars.get(avatarDid)!
    if (!connected.has(chatId) || !isOlder(avatar, seat)) continue
    if ((await db.chats.get(chatId))?.soundForProfile === timesOf(avatar, seat)) continue
    announceLater(context, chatId, START_WAIT_MS, () => state.heardAt.has(chatId))
  }
}

const announceLater = (
  context: ChatContext,
  chatId: string,
  waitMs: number,
  isDue = () => true,
): void =>
  timersOf(context).arm(chatId, waitMs * (1 + 2 * Math.random()), async () => {
    const { db } = context
    const missed = db.isOpen() && (await findMissedProfile(context, chatId))
    if (!missed || !isDue()) return
    announcedOf(context).set(chatId, missed)
    await db.chats.update(chatId, { isProfileUnannounced: true })
    const chat = await db.chats.get(chatId)
    if (chat) await announcePendingProfile(context, chat)
  })

/**
 * Returns the stamps of the user's name and picture if the members see earlier ones. If these only seem earlier by
 * their times, notes that in the chat, so that the next connection need not check again.
 */
async function findMissedProfile(
  context: ChatContext,
  chatId: string,
): Promise<string | undefined> {
  const { db, identities } = context
  const avatar = await identities.seatIdentityOf(chatId)
  const seat = avatar && (await db.getJoinedIntroduction(chatId, avatar.id, avatar.did))
  if (!seat || !isOlder(avatar, seat)) return undefined
  const stamps = `${avatar.nameAt} ${avatar.imageStamp}`
  if (announcedOf(context).get(chatId) === stamps) return undefined
  const isShown = !hasOlderName(avatar, seat) && (await showsPicture(context, avatar, seat))
  if (isShown) await db.chats.update(chatId, { soundForProfile: timesOf(avatar, seat) })
  return isShown === false ? stamps : undefined
}

const timesOf = ({ nameAt, imageStamp }: AvatarRow, { profileAt, pictureAt }: SeatRow): string =>
  [nameAt, imageStamp, Number(profileAt), Number(pictureAt)].join(' ')

const isOlder = (avatar: AvatarRow, seat: SeatRow): boolean =>
  hasJoined(seat) && (hasOlderName(avatar, seat) || hasOlderPicture(avatar, seat))

const hasOlderName = ({ name, nameAt = 0 }: AvatarRow, seat: SeatRow): boolean =>
  seat.avatarName !== name && Number(seat.profileAt ?? 0) * 1000 < nameAt

const hasOlderPicture = ({ imageStamp = 0 }: AvatarRow, { pictureAt }: SeatRow): boolean =>
  Number(pictureAt ?? 0) < imageStamp

/**
 * Whether the seat has the identity's picture, or undefined if the seat's has not arrived. On a device that has
 * adopted the picture, its time is when it was shared, which may be after it was announced.
 */
async function showsPicture(
  { db }: ChatContext,
  { image }: AvatarRow,
  { avatarImage, avatarImageFile }: SeatRow,
): Promise<boolean | undefined> {
  if (!image || !avatarImageFile) return (avatarImage ?? '') === (image ?? '') && !avatarImageFile
  const file = await db.fileMetadata.get(avatarImageFile)
  return file && file.hash === (await fileRootHash(new Blob([base64ToUint8Array(image)])))
}
