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
