/*
 * Removes an identity from its chats, the database, the key caches and the shared list of own
 * identities, and moves the default mark. Chats are told first, while the keys still exist; the
 * rows go next, and the state in memory follows.
 */
import { ChatKeyManager } from '@/keys/epochs/chat-key-manager'
import { avatarKeyCache } from '@/keys/identity/avatar-key-cache'
import type { ChatDatabase } from '@/storage/database'
import type { AvatarRow } from '@/storage/schema'
import { ownIdentities } from '../current-user'
import { applyIdentityChange } from './identities'
import {
  announceInChats,
  type ProfileDeps,
  seatedChats,
  type UnannouncedChats,
} from './profile-changes'

/** Leaves the identity's chats in its own name, then deletes it with its keys. */
export async function deleteAvatar(
  { db, seats }: ProfileDeps,
  id: string,
): Promise<UnannouncedChats> {
  const avatar = ownIdentities().find((each) => each.id === id)
  if (!avatar) throw new Error('Avatar not found')
  if (ownIdentities().length === 1)
    throw new Error('The last identity goes only with a device reset, which removes the account')

  // Leaving the storage chat would end the personal state of the remaining identities.
  const storageChat = (await db.localUsers.get(avatar.localUserId))?.syncChatId
  const chatIds = (await seatedChats(db, avatar)).filter((chatId) => chatId !== storageChat)
  // A chat that could not be told does not stop the deletion: it is reported in the result.
  const outcome = await announceInChats(chatIds, (chatId) => seats.leave(avatar, chatId))

  await eraseAvatar(db, avatar)
  avatarKeyCache.remove(id)
  for (const kind of ['cold', 'hot']) globalThis.localStorage?.removeItem(`${kind}-privkey-${id}`)
  ChatKeyManager.getInstance().invalidateAll()
  const others = ownIdentities().filter((each) => each.id !== id)
  applyIdentityChange(others)
  // This has to follow the change of the shared list, which setDefaultAvatar reads and writes
  // back: before it, the deleted identity would return to the list.
  if (avatar.isDefault && others[0]) await setDefaultAvatar(db, others[0].id)
  return outcome
}

/** Makes this identity the only default one. */
export async function setDefaultAvatar(db: ChatDatabase, avatarId: string): Promise<void> {
  if (!ownIdentities().some(({ id }) => id === avatarId)) throw new Error('Avatar not found')
  // One transaction for all rows, so that no failure leaves two defaults or none.
  await db.transaction('rw', db.avatars, async () => {
    for (const { id } of ownIdentities())
      await db.avatars.update(id, { isDefault: id === avatarId })
  })
  applyIdentityChange(ownIdentities().map((row) => ({ ...row, isDefault: row.id === avatarId })))
}

function eraseAvatar(db: ChatDatabase, { id, did, coldKeyId }: AvatarRow): Promise<void> {
  const { avatars, coldKeys, hotKeys, avatarImages, contacts } = db
  const { chatAvatarBindings, chatIntroductions } = db
  const keys = [coldKeys, hotKeys]
  const tables = [avatars, ...keys, avatarImages, contacts, chatAvatarBindings, chatIntroductions]
  // The deletions succeed or fail together, so no identity row remains without its keys.
  return db.transaction('rw', tables, async () => {
    await avatars.delete(id)
    if (coldKeyId) await coldKeys.delete(coldKeyId)
    await hotKeys.where({ avatarId: id }).delete()
    await avatarImages.where({ avatarId: id }).delete()
    // For contacts, this field holds the id of the identity, not that of the local user.
    await contacts.where({ localUserId: id }).delete()
    await chatAvatarBindings.filter(({ avatarId }) => avatarId === id).delete()
    // Introductions are kept and only marked inactive.
    await chatIntroductions.where({ avatarDid: did }).modify({ isActive: false })
  })
}
