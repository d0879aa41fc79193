/*
 * Generates a cold and a hot key, stores both, and then stores the avatar row that refers to them
 * by id.
 */
import { generateAvatarKeysV2 } from '../src/keys/did-crypto'
import type { KeyStore } from '../src/keys/key-store'
import type { AvatarRow, KeyDatabase } from '../src/keys/ports'
import { putColdKey, putHotKey } from '../src/keys/sealed-keys'

/** Makes an identity with both keys and stores it as the app does. */
export async function makeIdentity(
  db: KeyDatabase,
  name: string,
  store?: KeyStore,
): Promise<AvatarRow> {
  const id = `avatar-${name}`
  const { did, coldKey, hotKey } = await generateAvatarKeysV2(id, name)
  await putColdKey(db, coldKey, store)
  await putHotKey(db, hotKey, store)
  // Only an identity made while the table is empty becomes the default, so the first is and a
  // second is not.
  const avatar: AvatarRow = {
    id,
    localUserId: 'local-test',
    name,
    did,
    coldKeyId: coldKey.id,
    currentHotKeyId: hotKey.id,
    createdAt: new Date(),
    isDefault: (await db.avatars.count()) === 0,
  }
  await db.avatars.put(avatar)
  return avatar
}
