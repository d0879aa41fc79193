import { isLanguageTag } from '@/protocol/codes'
import type { ChatDatabase } from '@/storage/database'
import type { AvatarRow, SeatRow } from '@/storage/schema'
import {
  adoptAvatarLanguage,
  announceInChats,
  type ProfileDeps,
  profileRounds,
} from './profile-changes'

interface LanguageChoice {
  language: string
  languageAt: Date
}

type LanguageSeat = Pick<SeatRow, 'chatId' | 'isActive' | 'language' | 'languageAt'> &
  Partial<Pick<SeatRow, 'introducedAt'>>

/** The later choice wins. Equal times are decided by the tag, so that all devices agree. */
export function languageIsNewer(
  candidate: LanguageChoice,
  current: Partial<LanguageChoice>,
): boolean {
  const lead = Number(candidate.languageAt) - Number(current.languageAt ?? 0)
  return lead > 0 || (lead === 0 && candidate.language > (current.language ?? ''))
}

/** Whether a seat has this language, or a later one, which an update of the seat must not replace. */
export const hasLanguageOf = (
  choice: Partial<LanguageChoice>,
  { language = '', languageAt = new Date(0) }: Pick<SeatRow, 'language' | 'languageAt'>,
): boolean => language === choice.language || languageIsNewer({ language, languageAt }, choice)

/**
 * Returns `adopt`, the newest language choice in the active seats if it is newer than the
 * identity's, and `behind`, the chats whose seat does not have the up-to-date language.
 */
export function seatLanguagePlan(
  avatar: Pick<AvatarRow, 'language' | 'languageAt'>,
  seats: readonly LanguageSeat[],
): { adopt: LanguageChoice | undefined; behind: string[] } {
  const active = seats.filter(({ isActive }) => isActive)
  let adopt: LanguageChoice | undefined
  for (const { language, languageAt, introducedAt } of active) {
    if (!language || !languageAt) continue
    // The first join of a chat carries the language stored on that device, so it is not a new choice.
    if (Number(avatar.languageAt) && Number(languageAt) === Number(introducedAt)) continue
    const choice = { language, languageAt: new Date(languageAt) }
    if (languageIsNewer(choice, adopt ?? avatar)) adopt = choice
  }
  const current = adopt ?? avatar
  const behind = isLanguageTag(current.language)
    ? active.filter((seat) => !hasLanguageOf(current, seat))
    : []
  return { adopt, behind: [...new Set(behind.map(({ chatId }) => chatId))] }
}

/** Adopts the language that another device has chosen for the identity. */
export const followLanguage = (db: ChatDatabase, did: string): Promise<void> =>
  // Wait until this device has announced its own choice: a seat may still show an earlier one, with a
  // later time.
  profileRounds.run(
    'profile',
    async () => {
      const avatar = await db.avatars.where({ did }).first()
      if (avatar) await adoptNewestLanguage(db, avatar)
    },
    db,
  )

/** Returns the identity with its newest language, and the chats that lack it. */
async function adoptNewestLanguage(
  db: ChatDatabase,
  avatar: AvatarRow,
): Promise<{ current: AvatarRow; behind: string[] }> {
  const held = await db.chatIntroductions.where({ avatarDid: avatar.did }).toArray()
  const { adopt, behind } = seatLanguagePlan(avatar, held)
  if (adopt) await adoptAvatarLanguage(db, avatar.id, adopt.language, adopt.languageAt)
  return { current: { ...avatar, ...adopt }, behind }
}

/** Adopts each identity's newest language, and announces it in those of the chats that lack it. */
export async function reissueLanguageJoins(
  { db, seats }: ProfileDeps,
  chatIds: readonly string[],
): Promise<{ sent: number; failed: number }> {
  const counts = { sent: 0, failed: 0 }
  if (!chatIds.length) return counts
  const wanted = new Set(chatIds)
  for (const avatar of await db.avatars.toArray()) {
    if (!avatar.did) continue
    const { current, behind } = await adoptNewestLanguage(db, avatar)
    const due = behind.filter((chatId) => wanted.has(chatId))
    const { unannounced } = await announceInChats(due, (chatId) => seats.update(current, chatId))
    counts.sent += due.length - unannounced.length
    counts.failed += unannounced.length
  }
  return counts
}

/** Like `reissueLanguageJoins`, but logs the outcome and never rejects. */
export async function announceAvatarLanguage(
  deps: ProfileDeps,
  chatIds: readonly string[],
): Promise<void> {
  try {
    const counts = await reissueLanguageJoins(deps, chatIds)
    if (counts.sent || counts.failed) console.log('[Avatars] Language announced:', counts)
  } catch (error) {
    console.error('[Avatars] The language was not announced:', error)
  }
}
