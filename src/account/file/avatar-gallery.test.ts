/*
 * Takes one picture through an account file and back, using the real gallery functions on the
 * test's database.
 */
import { expect, test } from 'vitest'
import type { AccountFile } from '@/keys/account-file/account-file'
import { packAccountFile } from '@/keys/account-file/account-file-text'
import { db } from '@/storage/database'
import { makeIdentity } from '@test/support/identity'
import { setOwnIdentities } from '../current-user'
import { attachAvatarGallery, restoreAvatarGallery } from './avatar-gallery'

test('carries the gallery of an identity in an account file, and adds each picture once', async () => {
  const anna = await makeIdentity(db, 'Anna')
  // Restoring waits up to 15 seconds for a first identity, so one must be set before.
  setOwnIdentities([anna])
  await db.avatarImages.add({ id: '1', avatarId: anna.id, data: 'beach', createdAt: new Date(1) })
  const file = packAccountFile({ v: 2, avatars: [{ did: anna.did }] } as AccountFile)
  const withPictures = await attachAvatarGallery(file)
  // `toBe` shows that a file with pictures comes back as it was, not packed again.
  expect(await attachAvatarGallery(withPictures)).toBe(withPictures)

  // The picture is still stored here, so nothing is added until the table is cleared.
  expect(await restoreAvatarGallery(withPictures)).toBe(0)
  await db.avatarImages.clear()
  expect(await restoreAvatarGallery(withPictures)).toBe(1)
  expect(await db.avatarImages.toArray()).toMatchObject([
    { avatarId: anna.id, data: 'beach', createdAt: new Date(1) },
  ])
})
