import { logError } from '@/base/errors'
import { KeyedQueue } from '@/base/keyed-queue'
import { ConcurrencyLimiter } from '@/base/limiter'
import { isLanguageTag } from '@/protocol/codes'
import { microsToDate } from '@/protocol/time'
import type { ChatDatabase } from '@/storage/database'
import { chatIsLeft } from '@/storage/log/events'
import { accountTimeNow } from '@/storage/messages/relay-clock'
import type { AvatarRow } from '@/storage/schema'
import { currentIdentity } from '../current-user'
import { replaceIdentity } from './identities'
import type { SeatAnnouncer } from './profile-ports'
import { saveVaultLater } from '../save-vault-later'
import { publishAvatarImage } from './shared-picture'

const CHATS_AT_ONCE = 4

export interface ProfileDeps {
  db: ChatDatabase
  seats: SeatAnnouncer
}

/** An empty `image` removes the picture. */
export type ProfileChanges = Partial<
  Pick<AvatarRow, 'name' | 'description' | 'image' | 'language' | 'languageAt'>
>

/** The chats that could not be told of a change. */
export interface UnannouncedChats {
  unannounced: string[]
}

/** Resolves once the changes to an identity are stored. Its chats are told in the background. */
export async function changeProfile(
  deps: ProfileDeps,
  avatarId: string,
  changes: ProfileChanges,
): Promise<AvatarRow | undefined> {
  const avatar = await storeProfile(deps.db, avatarId, changes)
  if (isVisible(changes))
    announceProfile(deps, avatarId).catch(logError('[Avatars] The change was not announced:'))
  return avatar
}

const isVisible = (changes: ProfileChanges): boolean =>
  Boolean(changes.name || changes.language || 'image' in changes)

/** Stores changes to an identity, and hands a new picture to the account's other devices. */
export async function storeProfile(
  db: ChatDatabase,
  avatarId: string,
  changes: ProfileChanges,
): Promise<AvatarRow | undefined> {
  if (isVisible(changes)) await markUnannounced(db, avatarId)
  await db.updateAvatarDetails(avatarId, changes)
  const avatar = await reloadIdentity(db, avatarId)
  if (!avatar || !('image' in changes)) return avatar
  // The other devices adopt a published picture for their current identity.
  if (avatarId === currentIdentity()?.id) publishAvatarImage(changes.image ?? '')
  saveVaultLater()
  return avatar
}

export function languageChange(language: string): ProfileChanges {
  if (!isLanguageTag(language)) throw new Error('Not a BCP 47 language tag')
  // The last choice wins among the account's devices, whose own clocks may differ.
  return { language, languageAt: microsToDate(accountTimeNow()) }
}

/** One round at a time, so that a slow announcement cannot overtake and undo a later one. */
export const profileRounds = new KeyedQueue()

/** Announces the identity, as it is stored now, in every chat where it has a seat. */
export function announceProfile({ db, seats }: ProfileDeps, id: string): Promise<UnannouncedChats> {
  async function announce(): Promise<UnannouncedChats> {
    const avatar = await db.avatars.get(id)
    if (!avatar) return { unannounced: [] }
    return announceInChats(await seatedChats(db, avatar), async (chatId) => {
      await seats.update(avatar, chatId)
      await db.chats.update(chatId, { isProfileUnannounced: undefined })
    })
  }
  return profileRounds.run('profile', announce, db)
}

/**
 * Marks the identity's chats until they are told of a change. Those where its join is still pending, or
 * that the page has no time left to tell, are told later.
 */
async function markUnannounced(db: ChatDatabase, avatarId: string): Promise<void> {
  await db.chats
    .filter((chat) => chat.participantAvatarId === avatarId && !chatIsLeft(chat))
    .filter(({ encryptionMode }) => encryptionMode !== 'none')
    .modify({ isProfileUnannounced: true })
}

/** Returns the ids of the chats in which the identity has an active seat. */
export async function seatedChats(db: ChatDatabase, { id, did }: AvatarRow): Promise<string[]> {
  const seats = await Promise.all([
    db.chatIntroductions.where({ avatarDid: did }).toArray(),
    db.chatIntroductions.where({ avatarId: id }).toArray(),
  ])
  return [...new Set(seats.flat().flatMap(({ isActive, chatId }) => (isActive ? chatId : [])))]
}

/** Runs `announce` for a few chats at a time. One failure does not stop the others. */
export async function announceInChats(
  chatIds: readonly string[],
  announce: (chatId: string) => Promise<void>,
): Promise<UnannouncedChats> {
  const limiter = new ConcurrencyLimiter(CHATS_AT_ONCE)
  const unannounced: string[] = []
  const tryChat = (chatId: string) =>
    limiter
      .run(() => announce(chatId))
      .catch((error: unknown) => {
        console.error(`[Avatars] Chat ${chatId} was not told of the change:`, error)
        unannounced.push(chatId)
      })
  await Promise.all(chatIds.map(tryChat))
  return { unannounced }
}

/** Takes a picture from another device unless ours is newer. Neither publishes nor announces it. */
export async function adoptAvatarImage(
  db: ChatDatabase,
  avatarId: string,
  image: string | undefined,
  stamp: number,
): Promise<void> {
  await db.transaction('rw', db.avatars, async () => {
    const avatar = await db.avatars.get(avatarId)
    if (!avatar || (avatar.image ?? '') === (image ?? '') || (avatar.imageStamp ?? 0) > stamp)
      return
    await db.avatars.update(avatarId, { image: image ?? '', imageStamp: stamp })
  })
  await reloadIdentity(db, avatarId)
}

/**
 * Takes the name that another device chose at `nameAt` (µs), unless ours is newer. Announces it again
 * where this device has repeated the old name since.
 */
export async function adoptAvatarName(
  { db, seats }: ProfileDeps,
  did: string,
  name: string,
  nameAt: number,
): Promise<void> {
  const old = await db.transaction('rw', db.avatars, async () => {
    const avatar = await db.avatars.where({ did }).first()
    if (!avatar || (avatar.nameAt ?? 0) >= nameAt) return undefined
    await db.avatars.update(avatar.id, { name, nameAt })
    return avatar
  })
  if (!old || old.name === name) return
  const avatar = await reloadIdentity(db, old.id)
  const repeated = (await db.chatIntroductions.where({ avatarDid: did }).toArray()).filter(
    ({ isActive, avatarName, profileAt }) =>
      isActive && avatarName === old.name && Number(profileAt) * 1000 > nameAt,
  )
  if (avatar)
    await announceInChats(
      repeated.map(({ chatId }) => chatId),
      (chatId) => seats.update(avatar, chatId),
    )
}

/**
 * Gives identities the name that they last announced, unless this device knows when theirs was chosen.
 * An older account file brings back an old name, which others do not see, and there may be no other
 * device to correct it.
 */
export async function adoptAnnouncedNames(db: ChatDatabase): Promise<void> {
  for (const { id, did, name, nameAt } of await db.avatars.toArray()) {
    if (nameAt || !did) continue
    const seats = await db.chatIntroductions.where({ avatarDid: did }).toArray()
    // An invited person's seat has a name that the inviter chose.
    const announced = seats
      .filter(({ profileAt, avatarName }) => profileAt && avatarName)
      .sort((one, other) => Number(other.profileAt) - Number(one.profileAt))[0]?.avatarName
    if (!announced || announced === name) continue
    await db.avatars
      .where({ id })
      .filter((avatar) => !avatar.nameAt)
      .modify({ name: announced })
    await reloadIdentity(db, id)
  }
}

/** Takes a language that another device has announced. Does not announce it again. */
export async function adoptAvatarLanguage(
  db: ChatDatabase,
  avatarId: string,
  language: string,
  languageAt: Date,
): Promise<void> {
  await db.avatars.update(avatarId, { language, languageAt })
  await reloadIdentity(db, avatarId)
}

async function reloadIdentity(db: ChatDatabase, avatarId: string): Promise<AvatarRow | undefined> {
  const avatar = await db.avatars.get(avatarId)
  if (avatar) replaceIdentity(avatar)
  return avatar
}
