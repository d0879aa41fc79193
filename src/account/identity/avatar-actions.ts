// The avatar store's changes to identities, bound to the page's database and messaging engine.

import { secureId } from '@/protocol/encoding'
import { db } from '@/storage/database'
import type { AvatarImageRow } from '@/storage/schema'
import * as deletion from './delete-avatar'
import * as profile from './profile-changes'
import { profilePorts, type SeatAnnouncer } from './profile-ports'

const loadSeats = (): Promise<SeatAnnouncer> => profilePorts.get().loadAnnouncer()

/** Loads the engine only once a chat has to be told, so that a change is stored before that. */
const pageDeps: profile.ProfileDeps = {
  db,
  seats: {
    update: async (...asked) => (await loadSeats()).update(...asked),
    leave: async (...asked) => (await loadSeats()).leave(...asked),
  },
}

export const updateAvatar = (avatarId: string, changes: profile.ProfileChanges) =>
  profile.changeProfile(pageDeps, avatarId, changes)

/** Rejects if the engine does not load: without its keys, the identity could never leave its chats. */
export const deleteAvatar = async (avatarId: string) =>
  deletion.deleteAvatar({ db, seats: await loadSeats() }, avatarId)

export const setDefaultAvatar = (avatarId: string) => deletion.setDefaultAvatar(db, avatarId)

export const setAvatarLanguage = async (avatarId: string, language: string) =>
  updateAvatar(avatarId, profile.languageChange(language))

export const setAvatarImage = (avatarId: string, image: string) => updateAvatar(avatarId, { image })

export const removeAvatarImage = (avatarId: string) => setAvatarImage(avatarId, '')

// ── The gallery of pictures chosen earlier ──

export async function rememberAvatarImage(avatarId: string, data: string): Promise<void> {
  if (!data) return
  await db.avatarImages.add({ id: secureId('avimg'), avatarId, data, createdAt: new Date() })
}

/** Returns the identity's gallery, newest first. */
export const getAvatarImageGallery = async (avatarId: string): Promise<AvatarImageRow[]> =>
  (await db.avatarImages.where({ avatarId }).sortBy('createdAt')).reverse()

export async function setAvatarImageFromGallery(avatarId: string, imageId: string): Promise<void> {
  const row = await db.avatarImages.get(imageId)
  if (row) await setAvatarImage(avatarId, row.data)
}

export const deleteGalleryImage = (imageId: string): Promise<void> =>
  db.avatarImages.delete(imageId)
