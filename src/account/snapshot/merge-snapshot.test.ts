/*
 * Merges one snapshot twice into a fresh database, first without a stamp for its language and then
 * with one, and reads the stored language after each merge.
 */
import { expect, it, onTestFinished } from 'vitest'
import { randomUuid } from '@/base/uuid'
import { ChatDatabase } from '@/storage/database'
import { createDefaultLocalUser } from '@/storage/user/local-user'
import { mergeSnapshot } from './merge-snapshot'
import { readVaultSnapshot } from './vault-snapshot'

it('takes the language of another device only if the user has chosen it', async () => {
  const db = new ChatDatabase(randomUuid())
  onTestFinished(() => db.close())
  const { id } = await createDefaultLocalUser(db)
  const merge = async (settingsStamps?: object) => {
    const snapshot = JSON.stringify({ v: 1, settings: { language: 'ru' }, settingsStamps })
    await mergeSnapshot(db, readVaultSnapshot(snapshot), 'me', true)
    return (await db.localUsers.get(id))?.settings['language']
  }
  // Without a stamp, 'ru' is taken out before the settings are compared, so the default user's
  // 'en' stays.
  expect(await merge()).toBe('en')
  expect(await merge({ language: 1 })).toBe('ru')
})
