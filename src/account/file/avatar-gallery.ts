import { sleep } from '@/base/sleep'
import type { AccountFile, AccountFileImage } from '@/keys/account-file/account-file'
import { packAccountFile, unpackAccountFile } from '@/keys/account-file/account-file-text'
import { db } from '@/storage/database'
import { omitNullish } from '@/base/values'
import { ownIdentities } from '../current-user'
import { readImages } from './account-file-entries'
import { addGalleryImages } from './commit-import'
import { listAccountFileDids } from './account-file-names'

// A local node does not keep the galleries of its identities' pictures, so the page adds them to the
// account files that the node writes, and takes them from those that it imports.

/** Adds this device's galleries to an account file, unless it has pictures already. */
export async function attachAvatarGallery(text: string): Promise<string> {
  const file = unpackAccountFile(text)
  if (!Array.isArray(file.avatars) || readImages(file.avatarImages).length) return text
  const avatarImages: AccountFileImage[] = []
  for (const avatarDid of new Set(listAccountFileDids(text)))
    for (const { data, label, createdAt } of await galleryOf(avatarDid))
      avatarImages.push({
        avatarDid,
        data,
        ...omitNullish({ label }),
        createdAt: createdAt.toISOString(),
      })
  if (!avatarImages.length) return text
  // The cast is safe: only the pictures are new, and nothing else is read here.
  return packAccountFile({ ...file, avatarImages } as object as AccountFile)
}

async function galleryOf(did: string) {
  const stored = await db.avatars.where({ did }).first()
  const avatar = stored ?? ownIdentities().find((own) => own.did === did || own.id === did)
  return avatar ? db.avatarImages.where({ avatarId: avatar.id }).toArray() : []
}

const WAIT_MS = 15_000
const CHECK_MS = 200

/** Adds the pictures that are new here, and returns their number. Waits for the first identity. */
export async function restoreAvatarGallery(text: string): Promise<number> {
  const images = readImages(unpackAccountFile(text).avatarImages)
  if (!images.length) return 0
  for (let waited = 0; waited < WAIT_MS && !ownIdentities().length; waited += CHECK_MS)
    await sleep(CHECK_MS)
  return addGalleryImages(db, images)
}
