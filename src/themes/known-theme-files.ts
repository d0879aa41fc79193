import { db } from '@/storage/database'
import { firstLocalUser } from '@/storage/user/local-user'

// The files in the storage chat that this device has sent, or has looked into. Otherwise a deleted
// theme would come back with the next sync, and an own theme would be installed a second time.

export async function knownThemeFiles(): Promise<ReadonlySet<unknown>> {
  const known = (await firstLocalUser(db))?.settings['knownThemeFiles']
  return new Set(Array.isArray(known) ? known : [])
}

export const rememberThemeFile = (fileId: string): Promise<void> =>
  db.transaction('rw', db.localUsers, async () => {
    const user = await firstLocalUser(db)
    const known = await knownThemeFiles()
    if (user && !known.has(fileId))
      await db.updateLocalUserSettings(user.id, { knownThemeFiles: [...known, fileId] })
  })
