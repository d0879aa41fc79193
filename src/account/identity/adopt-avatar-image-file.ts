import type { StorageTarget } from '@/collections/personal/record-store'
import type { ChatDatabase } from '@/storage/database'
import { adoptAvatarImage } from './profile-changes'

export interface AdoptionDeps {
  db: ChatDatabase
  /** Returns a picture file as base64, or undefined if it is unreadable or no picture. */
  readPicture: (chatId: string, fileId: string) => Promise<string | undefined>
}

/**
 * Gives an identity the picture that another device published at `ts` (µs). An empty
 * `fileId` removes the picture. Returns false if the record has to be tried again.
 */
export async function adoptAvatarImageFile(
  { db, readPicture }: AdoptionDeps,
  fileId: string,
  ts: number,
  { chat, owner }: StorageTarget,
): Promise<boolean> {
  const avatar = await db.avatars.where({ did: owner }).first()
  if (!avatar) return false
  const image = fileId ? await readPicture(chat, fileId) : undefined
  if (fileId && !image) return false
  await adoptAvatarImage(db, avatar.id, image, Math.floor(ts / 1000))
  return true
}

/**
 * Gives identities the picture that they last announced, unless this device knows when theirs was chosen.
 * An older account file lacks that picture, or brings back an earlier one. A picture that another device
 * of the account published replaces it.
 */
export async function adoptAnnouncedPictures({ db, readPicture }: AdoptionDeps): Promise<void> {
  for (const { id, did, imageStamp } of await db.avatars.toArray()) {
    if (imageStamp || !did) continue
    const seats = await db.chatIntroductions.where({ avatarDid: did }).toArray()
    const [latest] = seats
      .filter(({ pictureAt }) => pictureAt)
      .sort((one, other) => Number(other.pictureAt) - Number(one.pictureAt))
    if (!latest) continue
    const { chatId, avatarImage = '', avatarImageFile } = latest
    // An identity whose picture was removed has announced neither.
    const picture = avatarImageFile ? await readPicture(chatId, avatarImageFile) : avatarImage
    if (picture !== undefined) await adoptAvatarImage(db, id, picture, 0)
  }
}
