import { db } from '@/storage/database'
import type { AvatarRow } from '@/storage/schema'
import {
  currentIdentity,
  localUser,
  ownIdentities,
  setCurrentIdentity,
  setOwnIdentities,
} from '../current-user'

/** Makes an identity the current one. If `chatId` is given, also remembers it for that chat. */
export async function switchToAvatar(avatarId: string, chatId?: string): Promise<void> {
  const avatar = ownIdentities().find(({ id }) => id === avatarId)
  if (!avatar) throw new Error('Avatar not found')
  const used = { ...avatar, lastUsedAt: new Date() }
  setOwnIdentities(ownIdentities().map((each) => (each === avatar ? used : each)))
  setCurrentIdentity(used)
  await db.updateAvatarLastUsed(avatarId)
  const user = localUser()
  if (chatId && user) await db.saveAvatarBinding(chatId, user.id, avatarId)
}

/**
 * Returns the identity last used in the chat, falling back to the one that takes part in it, then to
 * the default or current identity.
 */
export async function getAvatarForChat(chatId: string): Promise<AvatarRow | null> {
  const user = localUser()
  if (!user) return null
  try {
    const [lastUsed, chat] = await Promise.all([
      db.getLastUsedAvatarForChat(chatId, user.id),
      db.chats.get(chatId),
    ])
    const identities = ownIdentities()
    const find = (wanted: string | undefined) => identities.find(({ id }) => id === wanted)
    const [used, member] = [find(lastUsed), find(chat?.participantAvatarId)]
    // A chat that was opened before it was listed here is remembered with the default identity.
    const isGuess = used && member && used !== member && !(await hasSeat(chatId, used))
    const avatar = (isGuess ? member : used) ?? member ?? defaultIdentity()
    return avatar ?? currentIdentity() ?? identities[0] ?? null
  } catch (error) {
    console.error(`[Avatars] The identity of chat ${chatId} was not read:`, error)
    return currentIdentity() ?? defaultIdentity() ?? null
  }
}

const hasSeat = async (chatId: string, { id, did }: AvatarRow): Promise<boolean> =>
  Boolean(await db.getIntroductionByAvatarId(chatId, id, did))

export async function bindAvatarToChat(avatarId: string, chatId: string): Promise<void> {
  const user = localUser()
  if (!user) return
  try {
    await db.saveAvatarBinding(chatId, user.id, avatarId)
  } catch (error) {
    console.error(`[Avatars] The identity of chat ${chatId} is not remembered:`, error)
  }
}

export const defaultIdentity = (): AvatarRow | undefined =>
  ownIdentities().find(({ isDefault }) => isDefault)
