/*
 * Decides which of the account's identities speaks in a chat, and remembers the choice. Switching
 * changes the page's state first and then the database, so a failed write rejects after the page
 * has already switched. Looking up starts from the stored binding and falls back on the page's
 * state.
 */
import { db } from '@/storage/database'
import type { AvatarRow } from '@/storage/schema'
import {
  currentIdentity,
  localUser,
  ownIdentities,
  setCurrentIdentity,
  setOwnIdentities,
} from './current'

/** Makes an identity the current one; with a chat, it is also remembered for that chat. */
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

/** The identity used last in a chat, else the one that is most likely meant. */
export async function getAvatarForChat(chatId: string): Promise<AvatarRow | null> {
  const user = localUser()
  if (!user) return null
  try {
    const bound = await db.getLastUsedAvatarForChat(chatId, user.id)
    const identities = ownIdentities()
    // A binding to an identity that is no longer in the list counts as none. The default then goes
    // before the current identity; after a failed read it is the other way round.
    const avatar = identities.find(({ id }) => id === bound) ?? defaultIdentity()
    return avatar ?? currentIdentity() ?? identities[0] ?? null
  } catch (error) {
    console.error(`[Avatars] The identity of chat ${chatId} was not read:`, error)
    return currentIdentity() ?? defaultIdentity() ?? null
  }
}

/**
 * Does not switch the identity. A failure is only logged, so callers can't tell from the promise
 * that nothing was stored.
 */
export async function bindAvatarToChat(avatarId: string, chatId: string): Promise<void> {
  const user = localUser()
  if (!user) return
  try {
    await db.saveAvatarBinding(chatId, user.id, avatarId)
  } catch (error) {
    console.error(`[Avatars] The identity of chat ${chatId} is not remembered:`, error)
  }
}

const defaultIdentity = (): AvatarRow | undefined =>
  ownIdentities().find(({ isDefault }) => isDefault)
