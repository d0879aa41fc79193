import { sealedRecord } from '@/keys/sealed/sealed-keys'
import { nameInSeat } from '@/protocol/crypto/did'
import type { AvatarRow, ColdKeyRow, HotKeyRow, SeatRow } from '../schema'
import { accountTimeNow } from '../messages/relay-clock'
import { nextStamp } from '../settings/stamps'
import type { ChatTables } from '../db/tables'
import { localAvatars } from './local-avatars'

/** Returns the local user's avatars, oldest first. */
export const getAvatarsForUser = (db: ChatTables, localUserId: string): Promise<AvatarRow[]> =>
  db.avatars.where({ localUserId }).sortBy('createdAt')

export async function updateAvatarLastUsed(db: ChatTables, id: string): Promise<void> {
  await db.avatars.update(id, { lastUsedAt: new Date() })
}

/**
 * Updates an avatar. A changed name or image gets a new stamp, so that it wins on the user's other
 * devices.
 */
export async function updateAvatarDetails(
  db: ChatTables,
  id: string,
  patch: Partial<AvatarRow>,
): Promise<void> {
  await db.transaction('rw', db.avatars, async () => {
    const avatar = await db.avatars.get(id)
    if (!avatar) return
    const newPicture = 'image' in patch && patch.image !== avatar.image
    // The seats in chats, with which stamps are compared, follow the relays' clocks too.
    const now = accountTimeNow()
    const isRenamed = patch.name !== undefined && patch.name !== avatar.name
    await db.avatars.update(id, {
      ...patch,
      ...(newPicture && { imageStamp: nextStamp(avatar.imageStamp, Math.floor(now / 1000)) }),
      ...(isRenamed && { nameAt: nextStamp(avatar.nameAt, now) }),
    })
  })
}

/** Records which avatar the user writes as in a chat. */
export async function saveAvatarBinding(
  db: ChatTables,
  chatId: string,
  localUserId: string,
  avatarId: string,
): Promise<void> {
  await db.transaction('rw', db.chatAvatarBindings, db.avatars, async () => {
    const now = new Date()
    const binding = await bindingOf(db, chatId, localUserId)
    await db.chatAvatarBindings.put({
      id: `binding-${chatId}-${localUserId}-${now.getTime()}`,
      chatId,
      localUserId,
      createdAt: now,
      ...binding,
      avatarId,
      lastUsedAt: now,
    })
    await updateAvatarLastUsed(db, avatarId)
  })
}

export const getLastUsedAvatarForChat = async (
  db: ChatTables,
  chatId: string,
  localUserId: string,
): Promise<string | undefined> => (await bindingOf(db, chatId, localUserId))?.avatarId

const bindingOf = (db: ChatTables, chatId: string, localUserId: string) =>
  db.chatAvatarBindings.where('[chatId+localUserId]').equals([chatId, localUserId]).first()

/**
 * Returns the chat's active seats. Filters in memory, because a query filter would fetch rows one
 * by one.
 */
export const getActiveIntroductions = async (db: ChatTables, chatId: string): Promise<SeatRow[]> =>
  (await db.chatIntroductions.where({ chatId }).toArray()).filter((seat) => seat.isActive)

/** Returns the chat's active seat with this avatar id, falling back to the one with this DID. */
export async function getIntroductionByAvatarId(
  db: ChatTables,
  chatId: string,
  avatarId: string,
  did?: string,
): Promise<SeatRow | undefined> {
  const named = db.chatIntroductions.where('[chatId+avatarId]').equals([chatId, avatarId])
  const seat = await named.filter((each) => each.isActive).first()
  if (seat || !did) return seat
  const other = await getIntroductionByDid(db, chatId, did)
  return other?.isActive ? other : undefined
}

const seatIdPrefix = (chatId: string, did: string): string => `intro-${chatId}-${did}-`

/** Returns the id of a seat that is first created at `atMs`. It never changes afterwards. */
export const seatIdOf = (chatId: string, did: string, atMs: number): string =>
  seatIdPrefix(chatId, did) + atMs

/** Returns the DID that a seat of the chat is for, or undefined if the id is that of another chat's seat. */
export function seatHolderIn(chatId: string, seatId: string): string | undefined {
  const prefix = seatIdPrefix(chatId, '').slice(0, -1)
  return seatId.startsWith(prefix)
    ? seatId.slice(prefix.length, seatId.lastIndexOf('-'))
    : undefined
}

/**
 * Returns a DID's seats in one chat, in any order. Finds them by their ids, because the index of DIDs
 * would also yield the DID's seats in all other chats.
 */
export async function seatsOf(db: ChatTables, chatId: string, did: string): Promise<SeatRow[]> {
  const near = await db.chatIntroductions
    .where('id')
    .startsWith(seatIdPrefix(chatId, did))
    .toArray()
  // An inviter chooses the invitee's DID, which may start with another member's.
  return near.filter((seat) => seat.avatarDid === did && seat.chatId === chatId)
}

type Seats = Pick<ChatTables, 'chatIntroductions'>

/** Returns the seats that any of these DIDs has in any chat. */
export const seatsInAllChats = (db: Seats, dids: readonly string[]): Promise<SeatRow[]> =>
  seatsBy('avatarDid', db, dids)

/** Returns the seats that anybody has in any of these chats. */
export const seatsInChats = (db: Seats, chatIds: readonly string[]): Promise<SeatRow[]> =>
  seatsBy('chatId', db, chatIds)

export interface NamedSeat {
  seat: SeatRow
  /** Whether a new name would reach the user there. */
  isCurrent: boolean
}

/**
 * Returns the seats that tell best what these people are called, by DID. Members announce a new name in all of their
 * chats, but it does not reach the user in those that either of them has left.
 */
export async function findNamedSeats(
  db: ChatTables,
  dids: readonly string[],
): Promise<Map<string, NamedSeat>> {
  if (!dids.length) return new Map()
  const ownDids = Array.from((await localAvatars(db)).values(), ({ did }) => did).filter(Boolean)
  const [seats, own] = await Promise.all([seatsInAllChats(db, dids), seatsInAllChats(db, ownDids)])
  const joined = new Set(own.flatMap(({ isActive, chatId }) => (isActive ? chatId : [])))
  const left = new Set(own.flatMap(({ chatId }) => (joined.has(chatId) ? [] : chatId)))
  // Older rows do not tell when the name was announced.
  const namedAt = ({ profileAt, introducedAt }: SeatRow) => Number(profileAt ?? introducedAt)
  const named = seats
    // Without a key, the person has not joined yet, and any member may have invited them under any name.
    .filter((seat) => seat.hotPublicKey && nameInSeat(seat))
    .map((seat) => ({ seat, isCurrent: hasJoined(seat) && !left.has(seat.chatId) }))
    .sort((a, b) => Number(a.isCurrent) - Number(b.isCurrent) || namedAt(a.seat) - namedAt(b.seat))
  // Of several seats, the last one stays.
  return new Map(named.map((each) => [each.seat.avatarDid, each]))
}

/** Requests each value's seats at once. `anyOf` would fetch hundreds of seats one after another. */
async function seatsBy(
  index: 'avatarDid' | 'chatId',
  { chatIntroductions }: Seats,
  values: readonly string[],
): Promise<SeatRow[]> {
  const seats = await chatIntroductions.db.transaction('r', chatIntroductions, () =>
    Promise.all(
      [...new Set(values)].map((value) => chatIntroductions.where(index).equals(value).toArray()),
    ),
  )
  return seats.flat()
}

/** Returns the DID's active seat in the chat, or else its newest closed one. */
export async function getIntroductionByDid(
  db: ChatTables,
  chatId: string,
  avatarDid: string,
): Promise<SeatRow | undefined> {
  const seats = await seatsOf(db, chatId, avatarDid)
  seats.sort((a, b) => Number(a.introducedAt) - Number(b.introducedAt))
  return seats.find(({ isActive }) => isActive) ?? seats.at(-1)
}

/**
 * Whether the seat's owner has joined. An invited person's seat has no key until then, unless they have
 * been a member before.
 */
export const hasJoined = ({ isActive, hotPublicKey, awaitedSince }: SeatRow): boolean =>
  isActive && Boolean(hotPublicKey) && !awaitedSince

/**
 * Returns when a former member left or was removed, or undefined if they are in the chat. A new invite
 * reopens their seat before they have joined again.
 */
export const goneSince = ({
  isActive,
  awaitedSince,
  leftAt,
}: Pick<SeatRow, 'isActive' | 'awaitedSince' | 'leftAt'>): Date | undefined =>
  isActive ? awaitedSince : leftAt

/** Returns the member's active seat, but only if they have joined. */
export const getJoinedIntroduction = async (
  db: ChatTables,
  chatId: string,
  avatarId: string,
  did?: string,
): Promise<SeatRow | undefined> =>
  (await (did ? seatsOf(db, chatId, did) : getActiveIntroductions(db, chatId))).find(
    (seat) => hasJoined(seat) && (did || seat.avatarId === avatarId),
  )

/**
 * Stores a new cold key with its private part sealed. Rejects if the id exists or sealing fails.
 */
export async function saveColdKey(db: ChatTables, key: ColdKeyRow): Promise<void> {
  await db.coldKeys.add(await sealedRecord(db, key))
}

export async function saveHotKey(db: ChatTables, key: HotKeyRow): Promise<void> {
  await db.hotKeys.add(await sealedRecord(db, key))
}

export async function getCurrentHotKeyForAvatar(
  db: ChatTables,
  avatarId: string,
): Promise<HotKeyRow | undefined> {
  const avatar = await db.avatars.get(avatarId)
  return avatar?.currentHotKeyId ? db.hotKeys.get(avatar.currentHotKeyId) : undefined
}
