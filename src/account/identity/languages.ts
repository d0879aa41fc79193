import { isLanguageTag } from '@/protocol/codes'
import type { AvatarRow, SeatRow } from '@/storage/schema'
import { adoptAvatarLanguage, announceInChats, type ProfileDeps } from './profile-changes'

interface LanguageChoice {
  language: string
  languageAt: Date
}

type LanguageSeat = Pick<SeatRow, 'chatId' | 'isActive' | 'language' | 'languageAt'>

/** The later choice wins. Equal times are decided by the tag, so that all devices agree. */
export function languageIsNewer(
  candidate: LanguageChoice,
  current: Partial<LanguageChoice>,
): boolean {
  const lead = Number(candidate.languageAt) - Number(current.languageAt ?? 0)
  return lead > 0 || (lead === 0 && candidate.language > (current.language ?? ''))
}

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
  for (const { language, languageAt } of active) {
    if (!language || !languageAt) continue
    const choice = { language, languageAt: new Date(languageAt) }
    if (languageIsNewer(choice, adopt ?? avatar)) adopt = choice
  }
  const { language } = adopt ?? avatar
  const behind = isLanguageTag(language) ? active.filter((seat) => seat.language !== language) : []
  return { adopt, behind: [...new Set(behind.map(({ chatId }) => chatId))] }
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
    const held = await db.chatIntroductions.where({ avatarDid: avatar.did }).toArray()
    const { adopt, behind } = seatLanguagePlan(avatar, held)
    if (adopt) await adoptAvatarLanguage(db, avatar.id, adopt.language, adopt.languageAt)
    const due = behind.filter((chatId) => wanted.has(chatId))
    const { unannounced } = await announceInChats(due, (chatId) =>
      seats.update({ ...avatar, ...adopt }, chatId),
    )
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
